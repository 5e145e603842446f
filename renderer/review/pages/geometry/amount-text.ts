import { normalizeRegionAmount } from '#shared/pdf/region-amount-rules.ts';

const NUMERAL = /^[0-9０-９一二三四五六七八九十百千万亿壹贰叁肆伍陆柒捌玖拾佰仟萬億两兩点點]$/;
/** The comma of 1,000 and the point of 1.5 */
const DIGIT_SEPARATOR = /^[.,，．]$/;

const isNumeralChar = (character = ''): boolean => NUMERAL.test(character);

/** The same for an amount that was read with its currency, unit or brackets and without. */
export const numeralsOf = (amount: string): string =>
  [...normalizeRegionAmount(amount)].filter(isNumeralChar).join('');

/** Whether the character at `index`, just outside an amount, carries the number on. */
function isNumeralBoundary(text: string, index: number, inner: number, outer: number): boolean {
  if (isNumeralChar(text[index])) return true;
  return DIGIT_SEPARATOR.test(text[index] ?? '') && isNumeralChar(text[inner]) && isNumeralChar(text[outer]);
}

/** Whether a number goes on before `start` or from `end` on. */
export const isWithinNumber = (text: string, start: number, end: number): boolean =>
  isNumeralBoundary(text, start - 1, start, start - 2) || isNumeralBoundary(text, end, end - 1, end + 1);
