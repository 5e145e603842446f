// Of 住江苏省镇江市丹徒区青河村委会下辖大桥组12号 the name model may see no more than what stands behind 下辖, above all where a
// line of a PDF ends in between.
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { REGION_NAMES } from '#shared/entities/region-names.ts';
import { SpanIndex } from '../text/span-index.ts';
import { withSpan } from './address-boundaries.ts';

const UNIT = '(?:[村居]民?委员?会|街道(?:办事处)?|[省市区县旗州盟镇乡村屯])';
const LEADS = '住在到址籍系是的';
/** 镇江市, 青河村村委会. Held by a look-ahead, it is never read in a second way. */
const PART = `(?=((?:(?![${LEADS}]|[位落]于)[\\u4e00-\\u9fa5]){1,7}?${UNIT}+ ?))\\1`;
const BELOW = '(?:[下所]辖|[下所]属)的?';
const WITHIN = `(?:${BELOW}|(?:境|范围)?内?的?) ?`;
const ENDS_AS_PLACE = new RegExp(`${UNIT}${WITHIN}$`);
const BEGINNINGS: readonly RegExp[] = [
  new RegExp(`(?:${REGION_NAMES.join('|')})${UNIT}* ?(?:${PART})*${WITHIN}$`),
  // 云岭县青河村下辖, but not 本县下辖
  new RegExp(`(?:^|(?<=[^\\u4e00-\\u9fa5]|[${LEADS}]|[位落]于))(?![本该我各全此])(?:${PART})+${BELOW}$`),
];
const LONGEST_ENDING = 12;
const LONGEST = 60;
/** Behind an empty line something else begins. */
const LINE_END = /(?<!\n)\r?\n(?!\r?\n)/g;

/** Addresses with what stands directly before them and is the beginning of the same one. */
export function withBeginnings(
  text: string,
  matches: readonly PIIMatch[],
  isInOnePlace: (match: PIIMatch) => boolean,
): PIIMatch[] {
  const isCut = ({ type, position: { start } }: PIIMatch) =>
    type === 'address' &&
    ENDS_AS_PLACE.test(text.slice(Math.max(0, start - LONGEST_ENDING), start).replace(LINE_END, ''));
  const cut = new Set(matches.filter((match) => isCut(match) && !isForcedFinding(match)));
  if (cut.size === 0) return [...matches];
  const taken = new SpanIndex<TextSpan>();
  // 青河村委会 may have been found as an organisation, and is a part of the address.
  for (const { type, position } of matches) if (type !== 'org_name') taken.add(position, position);
  return matches.map((match) => {
    if (!cut.has(match)) return match;
    const { start, end } = match.position;
    const whole = withSpan(text, match, { start: beginningOf(text, start, taken), end });
    return isInOnePlace(whole) ? whole : match;
  });
}

function beginningOf(text: string, end: number, taken: SpanIndex<TextSpan>): number {
  let from = Math.max(0, end - LONGEST);
  const firstBehind = (start: number) => taken.firstOverlapping({ start, end });
  for (let other = firstBehind(from); other; other = firstBehind(from)) from = other.end;
  const before = text.slice(from, end).replace(LINE_END, '');
  const length = BEGINNINGS.map((beginning) => beginning.exec(before)?.[0].length).find(Boolean) ?? 0;
  let start = end;
  for (let left = length; left > 0; start--) if (!/[\r\n]/.test(text[start - 1])) left--;
  return start;
}
