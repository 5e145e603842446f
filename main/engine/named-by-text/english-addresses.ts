// 9/F STAR PLAZA No. 12 East Road: the name model begins an English address at its first plain number, and reads on into the
// label below it.
import type { TextSpan } from '#shared/entities/pii-match.ts';

const FLOOR =
  '(?:\\d{1,3}/F|\\d{1,3}(?:st|nd|rd|th) Floor|(?:Room|Rm\\.?|Unit|Suite|Flat|Floor|Level|Building|Block|Tower) ?[A-Z\\d][\\w-]{0,8})';
/** Up to the place where it was found to begin: 9/F STAR PLAZA No. */
const BEGINNING = new RegExp(
  `(?:(?<![\\w/])|(?<=\\d)(?=[A-Z][a-z]))(?:${FLOOR}[, ]{1,2}(?:[A-Z\\d][\\w'&./-]{0,20}[, ]{1,2}){0,8}(?:No\\. ?)?|No\\. ?)$`,
);
const LONGEST_BEGINNING = 90;
/** Nanjing + ,\nChina 210008 */
const COUNTRY = /^,\s{0,3}(?:P\. ?R\. ?|PR )?China(?:[, ]{1,2}\d{6}(?!\d))?(?![A-Za-z])/;
const NEXT_LABEL =
  /\s*\n\s*(?:Zip|Post(?:al|code)?|Tel|Phone|Telephone|Mobile|Fax|E-?mail|Contact|Attn|Website)\b[^\n]*$/i;

export const isEnglishAddress = (text: string): boolean =>
  /^[\x20-\x7e\s]+$/.test(text) && /[A-Za-z]{3}/.test(text);

export function settleEnglishAddress(text: string, { start, end }: TextSpan): TextSpan {
  const before = text.slice(Math.max(0, start - LONGEST_BEGINNING), start);
  const label = NEXT_LABEL.exec(text.slice(start, end))?.[0].length ?? 0;
  const country = label > 0 ? 0 : (COUNTRY.exec(text.slice(end, end + 30))?.[0].length ?? 0);
  return { start: start - (BEGINNING.exec(before)?.[0].length ?? 0), end: end - label + country };
}
