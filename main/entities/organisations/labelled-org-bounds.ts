import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import { normalizeEntityIdentityText } from '#shared/entities/identity-text.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { mergeFormattingMatches } from '../formatting-scan.ts';

/** 公司名称： 青禾（上海）科技有限公司 */
const LABELLED_VALUE =
  /(?:公司名称|企业名称|机构名称|单位名称|工作单位|所属单位|开户银行|开户行|律师事务所|甲方名称|甲方|乙方名称|乙方)[：:][ \u3000]*([^\r\n\t\f；;，,。]{4,100})/g;

const ORGANISATION_VALUE =
  /^[\u3400-\u9fffA-Za-z0-9()·&-]{4,80}(?:公司|银行|事务所|中心|研究院|研究所|医院|学校|大学|学院|合作社|合伙企业)$/;

const MIN_CONFIDENCE = 0.8;

interface LabelledValue extends TextSpan {
  text: string;
}

function findLabelledOrganisations(text: string): LabelledValue[] {
  const values: LabelledValue[] = [];
  for (const hit of text.matchAll(LABELLED_VALUE)) {
    const captured = hit[1];
    const value = captured.trim();
    if (!ORGANISATION_VALUE.test(normalizeEntityIdentityText(value))) continue;
    const start = hit.index + hit[0].length - captured.length + captured.indexOf(value);
    values.push({ text: value, start, end: start + value.length });
  }
  return values;
}

/** 青禾科技有限公司和海川贸易有限公司: of two parties behind one label each keeps its own name, but 青禾和海川公司 is one. */
export function joinsKnownNames({ text, start }: LabelledValue, names: readonly TextSpan[]): boolean {
  const isBeside = (_: string, index: number) =>
    !names.some((name) => name.start <= start + index && start + index < name.end);
  const characters = text.split('');
  const beside = characters.filter(isBeside).join('').trim();
  return (
    names.length > 1 &&
    /^(?:[和与及]|以及)$/.test(beside) &&
    hasOrgSuffix(text.slice(0, characters.findIndex(isBeside)))
  );
}

/**
 * A detector often reports only the part of a name that it is sure of. Where a label such as 公司名称 says how
 * far the name goes, the organisation found inside it grows to the whole value.
 */
export function repairLabeledOrganizationBounds(text: string, matches: PIIMatch[]): PIIMatch[] {
  const values = findLabelledOrganisations(text);
  if (values.length === 0) return matches;

  const organisations = matches
    .map((match, rank) => ({ match, rank }))
    .filter(
      ({ match }) => match.confidence >= MIN_CONFIDENCE && normalizeEntityType(match.type) === 'org_name',
    )
    .sort((a, b) => a.match.position.start - b.match.position.start);

  const repaired: PIIMatch[] = [];
  let next = 0;
  for (const value of values) {
    while (next < organisations.length && organisations[next].match.position.start < value.start) next += 1;
    let source: (typeof organisations)[number] | undefined;
    const inside: TextSpan[] = [];
    for (let i = next; i < organisations.length; i += 1) {
      const candidate = organisations[i];
      if (candidate.match.position.start >= value.end) break;
      if (candidate.match.position.end > value.end) continue;
      inside.push(candidate.match.position);
      if (!source || candidate.rank < source.rank) source = candidate;
    }
    if (!source || joinsKnownNames(value, inside)) continue;
    repaired.push({
      ...source.match,
      original: value.text,
      position: { start: value.start, end: value.end },
      meta: { ...source.match.meta, formattingFieldBounds: true },
    });
  }
  return mergeFormattingMatches(matches, repaired);
}
