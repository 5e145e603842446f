// In the journal of a cashier 付青帆运费 stands below 收云舟运费, and 郑重收 beside 转郑重. The engine takes the verb for a part
// of the name, which so gets a pseudonym of its own.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { columnOf, type RecognitionChunk, spanAround } from './recognition-chunks.ts';

const VERBS = ['付', '收'];
/** So many cells begin with each of the verbs: fewer may be people called 付. */
const FEWEST_CELLS = 3;
/** Of 付伟 too little would be left. */
const SHORTEST = 3;

export function withoutVerbs(chunk: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const journals = journalsIn(chunk);
  const names = new Set(findings.map(({ original }) => original));
  return findings.map((match) => {
    const { type, original, position } = match;
    if ((type !== 'name_cn' && type !== 'org_name') || original.length < SHORTEST) return match;
    const span = spanAround(chunk.spans, position);
    const isBehindVerb =
      VERBS.includes(original[0]) && span?.start === position.start && journals.has(columnOf(span.cellRef));
    const isBeforeVerb = VERBS.includes(original.slice(-1)) && names.has(original.slice(0, -1));
    if (!isBehindVerb && !isBeforeVerb) return match;
    const start = position.start + (isBehindVerb ? 1 : 0);
    const end = position.end - (isBeforeVerb ? 1 : 0);
    return { ...match, original: chunk.text.slice(start, end), position: { start, end } };
  });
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
