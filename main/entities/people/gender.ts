// Whether 男 or 女 behind a blank says what somebody is, or is the last character of his name.

import type { TextSpan } from '#shared/entities/pii-match.ts';

/** 女, 男，汉族, but not 男子 */
const GENDER = /[男女](?![\u4e00-\u9fff])/y;
/** 男 41岁, 女　1985年3月5日出生. A date alone is the one on which 王 亚 男 signed. */
const WITH_AGE = /[男女][ \t\u3000]*(?:\d{1,3}周?岁|[\d年月日.\-/]{6,11}出?生)/y;

/** `isBehindWord`: as in 王浩 男, but not in 王 亚 男 */
export function isGenderAt(text: string, at: number, isBehindWord: () => boolean): boolean {
  GENDER.lastIndex = at;
  WITH_AGE.lastIndex = at;
  return GENDER.test(text) && (isBehindWord() || WITH_AGE.test(text));
}

const GENDER_BEHIND = /[ \t\u3000]+[男女]$/;

/** Where a name ends that may hold the gender behind it: 沈洁 女 */
export function endBeforeGender(text: string, { start, end }: TextSpan): number {
  const name = text.slice(start, end).replace(GENDER_BEHIND, '');
  const isApart =
    start + name.length < end && isGenderAt(text, end - 1, () => /[\u4e00-\u9fff]{2}$/.test(name));
  return isApart ? start + name.length : end;
}
