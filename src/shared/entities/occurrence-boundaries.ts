// Whether a place at which the text of a number, an address or an amount stands is an occurrence of it, or a
// piece of something longer. Detection and the review pages must agree on it.

import { ENTITY_TYPE_IDS, entityTypeRecord } from './entity-type.ts';
import type { TextSpan } from './pii-match.ts';

/** Read character by character, so that one more beside them makes another. */
export const CODE_LIKE_ENTITY_TYPES: ReadonlySet<string> = new Set(
  ENTITY_TYPE_IDS.filter((type) => entityTypeRecord(type).kind === 'code'),
);

/**
 * The title of an agreement, a bid, a letter or a resolution names its parties, as 《某某公司股权转让协议》 does. Any other title only
 * quotes an organisation: 《某某银行法》
 */
export const NAMES_PARTIES =
  /(?:协议书?|合同书?|契约|备忘录|意向书|章程|约定|任务书|计划书|标书|[招投]标文件|报价[单书表]|授权书|委托书|承诺书|确认[函书单]|催款函|律师函|对账单|议案|[东事]大?会决议|(?:年度|季度|审计|验资|评估)报告|(?:招股|募集)说明书)$/;

const CODE_CHARACTER = /[\w@-]/;
/** So many characters never follow each other by chance, whatever is glued to their end. */
const UNMISTAKABLE = /^[A-Z\d]{15,}$/i;
/** "/page", ".cn": the address goes on. */
const ADDRESS_GOES_ON = /[./?=#%+]/;
const ADDRESS_BEGAN = /[./]/;

/** "1," before "200" */
const FIGURE_BEFORE = /\d[.,，]?$/;
/** ".5", " %" or the "\%" of a formula after "200" */
const FIGURE_AFTER = /^(?:[.,，]?\d|\s*\\?[%％])/;
const CURRENCY_WITHIN = /[元圆圓块角分￥¥$€£]|人民币|港币/;
/** "金额：" */
const CURRENCY_BEFORE =
  /(?:人民币|金额|价款|费用|总价|单价|合计|报酬|租金|保证金|赔偿金|[￥¥$€£])\s*[：:]?\s*$/;
const CURRENCY_AFTER = /^\s*(?:万元|亿元|元|美元|人民币)/;
const CUE_REACH = 18;

/** The last digits of a card, as in 储蓄卡(2023). Behind any other word they are a year: (2023)京0105民初1号. */
const CARD_LIKE_YEAR = /^[（(]\s?(?:19|20)\d\d\s?[）)]$/;
const CARD_BEFORE = /(?:卡|(?<!执)行)\s?$/;

export function isWholeCode(text: string, { start, end }: TextSpan, type: string): boolean {
  if (type === 'bank_card' && CARD_LIKE_YEAR.test(text.slice(start, end)))
    return CARD_BEFORE.test(text.slice(Math.max(0, start - 3), start));
  const isAddress = type === 'email' || type === 'website_url';
  const before = text.charAt(start - 1);
  const after = text.charAt(end);
  const isUnmistakable = !isAddress && UNMISTAKABLE.test(text.slice(start, end));
  if (CODE_CHARACTER.test(isUnmistakable ? before : before + after)) return false;
  return !isAddress || !(ADDRESS_GOES_ON.test(after) || ADDRESS_BEGAN.test(before));
}

/** @param amount The amount's own text, without blanks. */
export function isAmountOccurrence(text: string, { start, end }: TextSpan, amount: string): boolean {
  const before = text.slice(Math.max(0, start - CUE_REACH), start);
  const after = text.slice(end, end + CUE_REACH);
  if (FIGURE_BEFORE.test(before) || FIGURE_AFTER.test(after)) return false;
  return CURRENCY_WITHIN.test(amount) || CURRENCY_BEFORE.test(before) || CURRENCY_AFTER.test(after);
}

/** "7", "A", "2017": within a longer word or figure such a text means something else, and in a mask nothing. */
export const isShortCode = (text: string): boolean => /^[a-z\d]{1,4}$/i.test(text);

const WORD_BEFORE = /[a-z\d]$/i;
const WORD_AFTER = /^[a-z\d]/i;
// 1,700 or 1.7
const FIGURE = /\d[.,]\d/;

export function standsAlone(text: string, { start, end }: TextSpan): boolean {
  const [before, own, after] = [
    text.slice(Math.max(0, start - 2), start),
    text.slice(start, end),
    text.slice(end, end + 2),
  ].map((part) => part.normalize('NFKC'));
  if (WORD_BEFORE.test(before) || WORD_AFTER.test(after)) return false;
  return !FIGURE.test(before + own.charAt(0)) && !FIGURE.test(own.slice(-1) + after);
}

const LETTERS = /[a-z]{2}/i;
const PARTED_LETTERS = /[a-z]\s+[a-z]/i;

/** Texts are sought without their blanks, and so Landom stands in "Holland omits". But these are the ends of other words. */
export function joinsOtherWords(text: string, { start, end }: TextSpan, original: string): boolean {
  if (!PARTED_LETTERS.test(text.slice(start, end)) || PARTED_LETTERS.test(original)) return false;
  return (
    LETTERS.test(text.slice(Math.max(0, start - 1), start + 1)) || LETTERS.test(text.slice(end - 1, end + 1))
  );
}
