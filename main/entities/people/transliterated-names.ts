// Uyghur, Mongolian, Tibetan, Yi and other names are written by sound: they have no surname from the list, may be longer
// than four characters, and use a small set of characters over and over.
import type { TextSpan } from '#shared/entities/pii-match.ts';

const SOUNDS = new Set(
  '阿艾巴白贝比布策次达丹德迪杜多额俄尔洱尕嘎呷格古哈合吉嘉江杰卡克肯库拉朗勒丽娜里龙洛鲁玛买麦美米木穆姆纳尼努诺帕皮普其琪恰切曲热仁日茹萨赛桑莎色沙苏孙索塔台特提土吐图托瓦旺维乌西席雅亚娅央耶依伊益尤扎则泽增孜芝珠卓宗措错金江汗罕斯什别拜宝根高娃花兰若莫作牛子',
);
const LEAST_SHARE = 0.75;
const SHAPE = /^[\u4e00-\u9fa5]{3,9}$/;

/** 额尔德木图, 阿依古丽 */
export function isTransliteratedName(text: string): boolean {
  if (!SHAPE.test(text)) return false;
  return [...text].filter((character) => SOUNDS.has(character)).length >= text.length * LEAST_SHARE;
}

// 古丽娜尔·某某: no other word is written with this dot, but many are typed with a full stop
const DOTTED =
  /^[\u4e00-\u9fa5]{1,10}(?:\s?(?:[·•‧・･∙]|[．.](?=[\u4e00-\u9fa5]{2}))\s?[\u4e00-\u9fa5]{1,10}){1,4}$/;
const LATIN = /^\p{Lu}[\p{L}'’-]{1,20}(?: \p{Lu}[\p{L}'’.-]{0,20}){1,3}$/u; // Klaus Müller

const CITED_AUTHOR = /^\p{Lu}[\p{L}'’-]+,\s?(?:\p{Lu}\.[\s-]?){1,3}$/u;
/** Moss-Rey, S. E., as lists of literature write their authors */
export const isCitedAuthor = (text: string): boolean => CITED_AUTHOR.test(text);

/** A person's name that doesn't have the shape of a Chinese one. */
export function isForeignName(text: string): boolean {
  return DOTTED.test(text) || LATIN.test(text) || isTransliteratedName(text);
}

// Robert + J. Hastings
const FIRST_NAME = /^\p{Lu}\p{Ll}{1,20}$/u;
const REST_OF_NAME = /^(?: \p{Lu}\.){0,2} \p{Lu}\p{Ll}{1,20}(?!\p{L})/u;

const CUT_NAME = /^\p{Lu}[\p{Script=Latin}'’-]{1,20},? [\p{Script=Latin}'’., -]{0,40}\p{Script=Latin}$/u;
const REST_OF_WORD = /^\p{Script=Latin}+/u;

/** Where the name ends of which only the first word was found: hidden alone, it would leave the surname readable. */
export function latinNameEnd(text: string, { start, end }: TextSpan): number {
  const name = text.slice(start, end);
  // ZHUANG, XIAOLE + I
  if (CUT_NAME.test(name)) return end + (REST_OF_WORD.exec(text.slice(end, end + 20))?.[0].length ?? 0);
  if (!FIRST_NAME.test(name)) return end;
  return end + (REST_OF_NAME.exec(text.slice(end, end + 32))?.[0].length ?? 0);
}
