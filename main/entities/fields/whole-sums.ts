// Recognition may put a blank behind a decimal point: 8. 1234002. What stays readable beside the mask would tell most of the sum.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isForcedFinding } from '../matches/sure-finding.ts';

const REACH = 12;
/** But neither the next item of 8. 2. nor the date in 8. 3月 */
const DECIMALS = /^[.．] ?\d{1,8}(?![\d.．、:：年月日号])/;

/** `text` was read in a picture. */
export function withWholeSum(text: string, match: PIIMatch): PIIMatch {
  const { type, position } = match;
  const { start, end } = position;
  if (type !== 'contract_amount' || isForcedFinding(match) || !/\d/.test(text.charAt(end - 1))) return match;
  const rest = DECIMALS.exec(text.slice(end, end + REACH))?.[0];
  if (!rest || !text.startsWith(match.original, start) || /[.．]/.test(match.original)) return match;
  const original = match.original + rest;
  return { ...match, original, position: { ...position, end: end + rest.length } };
}
