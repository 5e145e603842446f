// Whether a pseudonym can be told from the words around it. With 甲 for the lender, whoever works on the copy and writes
// 甲乙双方 or 装甲车 there would get his name into them.

/** 秦某1, 原告张某, 被告甲, 客户001: nobody writes these by chance, as he may write 出借人. */
export const TELLS_ITSELF = /\p{L}\d+$|\p{L}某|(?:某|\p{L}{2})[甲乙丙丁戊己庚辛壬癸]$/u;
const IN_BRACKETS = /^【.+】$/s;
/** 张三, 李四: to the dictionary some of them are words. */
const STOCK_NAME = /^\p{Script=Han}[三四五六七八九]$/u;
/** 甲方, 出借人, 供应商 */
const ROLE = /^\p{Script=Han}{1,4}[方人者商员]$/u;
const CHINESE = /\p{Script=Han}/u;
/** 上海星辰贸易有限公司 is made of words too, but nobody else puts them together. */
const MOST_WORDS = 3;
const DICTIONARY = new Intl.Segmenter('zh', { granularity: 'word' });

/** Not for 甲, 原告 or 目标公司, which are words alone, as names are not: 王建国, 甲公司. */
export function isDistinctPseudonym(token: string): boolean {
  const text = token.trim();
  if (IN_BRACKETS.test(text) || TELLS_ITSELF.test(text) || STOCK_NAME.test(text)) return true;
  if (text.length < 2 || !CHINESE.test(text) || ROLE.test(text)) return false;
  const words = [...DICTIONARY.segment(text)];
  return words.length > MOST_WORDS || words.some(({ segment }) => segment.length === 1);
}

/** 公司, 北京 or 100, which stand in any document. 星辰公司 is two words. */
export const isOneWord = (text: string): boolean =>
  !/\p{Script=Latin}/u.test(text) && [...DICTIONARY.segment(text)].length === 1;
