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

/** What stands between the groups of a number in one line. */
export const GAP = '[ \\t\\u3000\\-－‐-―−]';
/** 320311.19870412.473X: what stands between the groups of a number that no amount looks like. */
const GAP_OR_DOT = '[ \\t\\u3000\\-－‐-―−.．]';

/** 问：你的微信号是多少？答： stands between a label and its value in the record of a questioning. */
export const ANSWER = '[是有多少什么呢]{0,5}[？?]\\s{0,8}[\\u4e00-\\u9fa5]{1,4}[：:]\\s{0,4}是?';

const BIRTH_YEAR = '(?:18|19|20)\\d{2}';
const BIRTHDAY = '(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\\d|3[01])';
/** A citizen's identity number, also in its groups: 11010119900307123X, 110101-19900307-123X, 110101 1990 0307 123X */
export const ID_NUMBER = `[1-9]\\d{5}${GAP_OR_DOT}?${BIRTH_YEAR} ?${BIRTHDAY}${GAP_OR_DOT}?\\d{3}[\\dXx]`;

const ID_NUMBER_LAYOUT = new RegExp(`^[1-9]\\d{5}${BIRTH_YEAR}${BIRTHDAY}\\d{3}[\\dX]$`);
const ID_CHECK_CHARACTERS = '10X98765432';

export function isIdNumberLayout(value: string): boolean {
  return ID_NUMBER_LAYOUT.test(value);
}

export function hasIdCheckDigit(value: string): boolean {
  const digits = value.replace(/[^\dXx]/g, '').toUpperCase();
  // The weights are the powers of two, from the right.
  const sum = [...digits.slice(0, 17)].reduce(
    (total, digit, index) => total + Number(digit) * (2 ** (17 - index) % 11),
    0,
  );
  return digits[17] === ID_CHECK_CHARACTERS[sum % 11];
}

/** One alternation that takes the first fitting word of a list written with 、 between the words. */
export function anyOf(list: string): string {
  return `(?:${list.split('、').join('|')})`;
}
