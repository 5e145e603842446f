// Pieces of regular expressions that the rules share. CJK and DIGIT_LIKE go inside a character class.

export const CJK = '\\u4e00-\\u9fff';
export const HAN = `[${CJK}]`;

/** Digits, and what optical recognition reads in place of 0 and 1. */
export const DIGIT_LIKE = '0-9OoＯｏ〇○Ilｌ１丨|￨';

const ZERO_LIKE = /[OoＯｏ〇○]/g;
const ONE_LIKE = /[Ilｌ１丨|￨]/g;

/** Undoes what recognition makes of 0 and 1. */
export function normalizeOcrDigits(text?: string | null): string {
  return (text ?? '').replace(ZERO_LIKE, '0').replace(ONE_LIKE, '1');
}

/** All but the check character of a citizen's identity number: 11010119900307123 */
export const ID_NUMBER_BODY = '[1-9]\\d{5}(?:18|19|20)\\d{2}(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\\d|3[01])\\d{3}';

const ID_NUMBER = new RegExp(`^${ID_NUMBER_BODY}[\\dX]$`);

export function isIdNumberLayout(value: string): boolean {
  return ID_NUMBER.test(value);
}

/** One alternation that takes the first fitting word of a list written with 、 between the words. */
export function anyOf(list: string): string {
  return `(?:${list.split('、').join('|')})`;
}
