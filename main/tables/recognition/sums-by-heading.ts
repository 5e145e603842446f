// 2021price, cost今年, 总消费20231105 and 单位：万/月: private lists say what was paid in no word of their own, but with a year or as a unit.
import { fieldNamed } from '#main/entities/fields/field-vocabulary.ts';
import { headerInPlainWords } from '#main/entities/fields/header-words.ts';

const YEAR = '(?:(?:19|20)\\d\\d)';
/** 2021 in 2021price, and the 0 with which somebody has sorted his columns */
const BEFORE = new RegExp(`^(?:${YEAR}|\\d)[年度_-]{0,2}(?=\\p{L}{2})`, 'u');
/** 欠款2022, 工资22年, cost今年, pricenow */
const BEHIND = new RegExp(
  `(?<=\\p{L}{2})[_-]?(?:${YEAR}年?度?|${YEAR}[-./]?[01]?\\d[-./]?[0-3]?\\d|\\d\\d年度?|当[时年月初]|现在|目前|最初|[今去前明本上下][年月期]|now|today|prior|before|after|old|new|last|this)$`,
  'iu',
);
/** 单位：万元, （元）, 元/月; but 元/吨 is the price of goods, and 万 alone may count people. */
const UNIT_OF_SUMS =
  /^(?:(?:金额|计量)?单位[：:]?(?:人民币)?(?=[十百千万亿元￥¥])|人民币)?[(（]?(?:[十百千万亿]{0,2}(?:元|美元|港[元币])|(?<=[：:])[十百千万亿]{1,2}|[￥¥]|RMB|CNY)(?:[/／每](?:[年月日天周人次]|小时|季度)){0,2}[)）]?$/i;

const LONGEST_UNIT = 20;

/** Asked first, since the search tries every character, and hardly any cell ends so. */
const MAY_END_IN_PERIOD = /[\d年度时月初在前期wyredts]$/i;

/** The heading without the period or the number that tells it from its neighbours. */
function withoutPeriod(header: string): string {
  const matter = header.replace(BEFORE, '');
  return MAY_END_IN_PERIOD.test(matter) ? matter.replace(BEHIND, '') : matter;
}

export const isUnitOfSums = (text: string): boolean =>
  text.length <= LONGEST_UNIT && UNIT_OF_SUMS.test(text.replace(/\s/g, ''));

/** Total($), 损耗（元）, 客单价(元/人), but neither 报价单（元） nor 销量（万） */
const IN_CURRENCY =
  /(?<![表单册])[（(](?:单位[：:]?)?(?:人民币)?(?:[十百千万亿]{0,2}(?:元|美元|欧元|港[元币])|[￥¥$€£]|RMB|CNY|USD|EUR|HKD)(?:[/／每][^（）()]{1,5})?[）)]$/i;
const LONGEST_HEADING = 24;

/** 原价$, ¥运费 */
const WITH_SIGN = /^[￥¥$€£]\D+$|^\D+[￥¥$€£]$/;

/** Whatever else it says, sums stand below it. */
export function namesCurrency(heading: string): boolean {
  if (heading.length > LONGEST_HEADING || !/[）)￥¥$€£]/.test(heading)) return false;
  const text = heading.replace(/\s/g, '');
  return WITH_SIGN.test(text) || IN_CURRENCY.test(text);
}

/** Asked of what no list knows as a whole. */
export function headsSumsOfPeriod(header: string): boolean {
  const matter = withoutPeriod(header);
  return matter !== header && fieldNamed(headerInPlainWords(matter)) === '金额';
}
