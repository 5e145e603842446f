// In the journal of a cashier 付青帆运费 stands below 收云舟运费, and 郑重收 beside 转郑重. The engine takes the verb for a part
// of the name, which so gets a pseudonym of its own.
import { spansOverlap } from '#main/engine/text/span-index.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { pushToMultimap } from '#shared/group-by.ts';
import { columnOf, type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const VERBS = ['付', '收'];
/** So many cells begin with each of the verbs: fewer may be people called 付. */
const FEWEST_CELLS = 3;
/** Of 付伟 too little would be left. */
const SHORTEST = 3;

/** Here 付 is a verb: in the first place, in +付云舟 and in 980元付云舟 */
const BEFORE_VERB = '(?<=^|[^\\p{L}]|[元的记])';
const ENDS_BEFORE_VERB = new RegExp(`${BEFORE_VERB}$`, 'u');
/** 报销（付伟达） says who has got it. */
const IN_BRACKETS = /^[（(][^（）()]*[）)]$/;
/** 付云河达QH20310042运费, 收KELVORA QH20310042, 收谢云（顺云）QH20310042: whoever stands before the number of a job has paid. */
const PARTY_OF_JOB = new RegExp(
  `${BEFORE_VERB}[付收]到?(?![入回])([^\\d（）()，,。；;：:\\n]{2,30}?)\\s*(?:[（(][^（）()\\d]{2,12}[）)]\\s*)?(?:(?<![A-Z])[A-Z]{3}|[A-Z]{2})\\d{6,}`,
  'gu',
);
/** 付押金, 收合同 */
const WHAT_FOR = /(?:[费款税资单号]|[押定订租保]金|合同|发票|凭证|项目)$/;

export function withoutVerbs(chunk: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const journals = journalsIn(chunk);
  const names = new Set(findings.map(({ original }) => original));
  const parties = partiesOfJobs(chunk, journals);
  return findings.map((match) => {
    const { type, original, position } = match;
    if (type !== 'name_cn' && type !== 'org_name') return match;
    const span = spanAround(chunk.spans, position);
    const party = span && parties.get(span)?.find((match) => spansOverlap(match.position, position));
    if (party) return { ...party, type };
    if (original.length < SHORTEST) return match;
    const isBehindVerb =
      VERBS.includes(original[0]) &&
      span !== undefined &&
      journals.has(columnOf(span.cellRef)) &&
      ENDS_BEFORE_VERB.test(chunk.text.slice(span.start, position.start)) &&
      !IN_BRACKETS.test(chunk.text.slice(position.start - 1, position.end + 1));
    const isBeforeVerb = VERBS.includes(original.slice(-1)) && names.has(original.slice(0, -1));
    if (!isBehindVerb && !isBeforeVerb) return match;
    const start = position.start + (isBehindVerb ? 1 : 0);
    const end = position.end - (isBeforeVerb ? 1 : 0);
    return { ...match, original: chunk.text.slice(start, end), position: { start, end } };
  });
}

/** Also where the engine sees nothing: 星空 and 春风 are words, but here they have paid. */
export function partiesInJournals(chunk: RecognitionChunk): PIIMatch[] {
  return [...partiesOfJobs(chunk, journalsIn(chunk)).values()].flat();
}

function partiesOfJobs({ spans }: RecognitionChunk, journals: ReadonlySet<string>) {
  const parties = new Map<RecognitionSpan, PIIMatch[]>();
  if (journals.size === 0) return parties;
  for (const span of spans) {
    if (!journals.has(columnOf(span.cellRef))) continue;
    for (const { 1: party, index } of span.value.matchAll(PARTY_OF_JOB)) {
      if (WHAT_FOR.test(party)) continue;
      const start = span.start + span.value.indexOf(party, index + 1);
      pushToMultimap(parties, span, tableMatch('org_name', party, { start, end: start + party.length }));
    }
  }
  return parties;
}

/** The columns of which many cells begin with either verb. */
function journalsIn({ spans }: RecognitionChunk): ReadonlySet<string> {
  const cells = new Map<string, number>();
  for (const { value, cellRef } of spans) {
    if (!VERBS.includes(value[0]) || value.length <= SHORTEST) continue;
    const key = value[0] + columnOf(cellRef);
    cells.set(key, (cells.get(key) ?? 0) + 1);
  }
  const columns = [...cells.keys()].map((key) => key.slice(1));
  return new Set(
    columns.filter((column) => VERBS.every((verb) => (cells.get(verb + column) ?? 0) >= FEWEST_CELLS)),
  );
}
