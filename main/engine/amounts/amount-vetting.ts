// Whether a number that looks like an amount is money, and where the amount then begins and ends. Contracts are full
// of numbers that are shares, areas, rates, periods and clauses.

import { withoutSpace } from '#shared/without-space.ts';

export interface AmountCandidate {
  text: string;
  start: number;
}

const CONTEXT_LENGTH = 20;
const UNIT_REACH = 12;

const NUMBER_END = '[零一二三四五六七八九十两半\\d]';
/** 5%, 百分之五, 三成, 八折, 三分之一, 50bp, 3:2 */
const PERCENT_OR_RATIO_PATTERN = new RegExp(
  `[%％‰‱]|[百千万]分之|${NUMBER_END}(?:成|折|倍|个百分点|千分点|万分点|基点|bps?|[：:/／]\\d|比\\d)|` +
    '[零一二三四五六七八九十两百千万\\d]分之[零一二三四五六七八九十两百千万\\d]',
  'i',
);

const AREA_UNIT =
  '(?:平方米|平方公尺|平方英尺|平方呎|平米|㎡|亩|公顷|m²|m2|m|ft²|ft2|ft|sq\\.m|sqm|sq\\.ft|sqft)';
const COUNTED_THINGS = [
  /^\s*(?:[千万亿]?股|份)/, // 1,000股
  /^\s*[万亿]?(?:立方|m³|吨|公斤|千克|毫克|克|斤|公里|千米|米|千瓦|毫升|人次|[件台辆箱株棵])/, // 12,460立方米
  new RegExp(`^\\s*[万亿]?${AREA_UNIT}`, 'i'), // 3,500平方米
];
const ENDS_WITH_UNIT = /[元圆万亿角分][整正]?$/;
const UNIT_BEHIND = /^\s*(?:亿元|万元|元整|元正|亿|万|元)/;
const CURRENCY_BEFORE =
  /(?:人民币|美元|港币|港元|欧元|日元|(?<![a-z])(?:RMB|CNY|USD|HKD|EUR|JPY)|[¥￥$€£])[ \t]*$/i;
const TRAILING_REMARK = /[ \t]*[（(]([^（()）\n]{0,60})[）)]$/;

/** The amount with its unit and currency, or nothing when it isn't money. */
export function isMoney(
  text: string,
  candidate: AmountCandidate,
  source: string,
): AmountCandidate | undefined {
  // 12345.67， in a sentence
  let amount = candidate.text.trim().replace(/[,，.]{1,80}$/, '');
  let start = candidate.start + candidate.text.length - candidate.text.trimStart().length;
  const remark = TRAILING_REMARK.exec(amount);
  if (remark && PERCENT_OR_RATIO_PATTERN.test(remark[1].replace(/\s/g, ''))) {
    amount = amount.slice(0, remark.index).trimEnd();
  }
  if (amount === '') return undefined;
  if (!ENDS_WITH_UNIT.test(amount)) {
    const end = start + amount.length;
    const behind = text.slice(end, end + UNIT_REACH);
    if (COUNTED_THINGS.some((thing) => thing.test(behind))) return undefined;
    amount += UNIT_BEHIND.exec(behind)?.[0] ?? '';
  }
  if (/^[+\-\d]/.test(amount)) {
    const currency = CURRENCY_BEFORE.exec(text.slice(Math.max(0, start - CONTEXT_LENGTH), start))?.[0] ?? '';
    start -= currency.length;
    amount = currency + amount;
  }
  const surroundings = describe(text, { text: amount, start }, source);
  return REFUSALS.some((refuses) => refuses(surroundings)) ? undefined : { text: amount, start };
}

interface Surroundings {
  source: string;
  /** Without blanks. */
  amount: string;
  hasCurrency: boolean;
  /** As they stand in the text. */
  before: string;
  after: string;
  /** Without blanks, but with the line ends that separate the cells of a table. */
  beforeOnLine: string;
  afterOnLine: string;
  /** All of it without blanks. */
  context: string;
  beforeTight: string;
  afterTight: string;
}

function describe(text: string, { text: found, start }: AmountCandidate, source: string): Surroundings {
  const end = start + found.length;
  const before = text.slice(Math.max(0, start - CONTEXT_LENGTH), start);
  const after = text.slice(end, end + CONTEXT_LENGTH);
  const tight = (part: string) => withoutSpace(part);
  const onLine = (part: string) => part.replace(/[ \t\u00a0\u3000]/g, '');
  const amount = tight(found);
  return {
    source,
    amount,
    hasCurrency: /[¥￥元圆万萬亿億]|人民币|RMB|CNY/i.test(amount),
    before,
    after,
    beforeOnLine: onLine(before),
    afterOnLine: onLine(after),
    context: tight(before) + amount + tight(after),
    beforeTight: tight(before),
    afterTight: tight(after),
  };
}

const LABEL_BEFORE =
  /(?:合同价款|金额|价款|总价|单价|售价|交易对价|补偿款|赔偿款|租金|费用|余额|本金|借款)[：:为]?$/;
const CURRENCY_AFTER = /^(?:[元圆¥￥]|人民币|RMB|CNY)/i;
const AREA_BEFORE =
  /(?:房屋建筑|房屋|建筑物|建筑|宗地|土地|占地|用地|使用|套内|产权|规划|计容|实测|预测|租赁|出租|总)?面积(?:合计|总计)?[：:为]?$/;
const AREA_AFTER = new RegExp(`^${AREA_UNIT}`, 'i');
const FULL_MONTH =
  '(?:January|February|March|April|May|June|July|August|September|October|November|December)';
const MONTH_BEFORE = new RegExp(
  `\\b(?:${FULL_MONTH}|Jan|Feb|Mar|Apr|Jun|Jul|Aug|Sept?|Oct|Nov|Dec)\\.?[,\\s]*$`,
  'i',
);
const DATE_LANGUAGE = new RegExp(
  `${FULL_MONTH}|Dated|day\\s+of|effective\\s+(?:date|from)|expires?|expiry`,
  'i',
);
const ANY_CURRENCY = /[$€£¥￥]|人民币|美元|港币|港元|欧元|日元|RMB|CNY|USD|HKD|EUR|JPY|GBP|yuan/i;
const RATE_WORDS = /利率|LPR|罚息|利息/;
/** 3.2 or 第3.2条, not 12345.67 */
const CLAUSE_NUMBER = /^第?\d{1,2}(?:\.\d{1,2})+[条款]?$/;
const LABELLED_SOURCE = /:(?:label|labeled_bare_number|post_yuan_bare_number|table_summary)$/;

function isRate({ amount, beforeOnLine, afterOnLine }: Surroundings): boolean {
  if (/[¥￥元圆]|人民币|RMB|CNY/i.test(amount)) return false;
  return (
    /[百千万十]分之$|\d[：:/／比]$/.test(beforeOnLine) ||
    /^(?:[%％‰‱]|个百分点|百分点|千分点|万分点|基点|bps?\b|成|折|倍|[：:/／比]\d)/i.test(afterOnLine)
  );
}

function isGroupedNumberOfSomethingElse(around: Surroundings): boolean {
  if (around.source !== 'contract_amount:thousand_sep' || around.hasCurrency) return false;
  if (LABEL_BEFORE.test(around.beforeTight) || CURRENCY_AFTER.test(around.afterTight)) return false;
  const sentence = `${around.before}${around.amount}${around.after}`;
  const isEnglish = /[a-z]{2}/i.test(sentence) && !/[\u4e00-\u9fff]/.test(sentence);
  return (
    AREA_BEFORE.test(around.beforeTight) ||
    AREA_AFTER.test(around.afterTight) ||
    MONTH_BEFORE.test(around.before) ||
    DATE_LANGUAGE.test(sentence) ||
    (isEnglish && !ANY_CURRENCY.test(sentence))
  );
}

function isVersionNumber({ amount, hasCurrency }: Surroundings): boolean {
  return !hasCurrency && /^\d+(?:\.\d+){2,}$/.test(amount);
}

/** 回单编号：20240206143308001 below a fee */
function isSerialNumber({ amount, hasCurrency }: Surroundings): boolean {
  return !hasCurrency && /^\d{13,}$/.test(amount);
}

function isPeriodOrClause({ amount, hasCurrency, context }: Surroundings): boolean {
  if (hasCurrency || !/^(?:\d+\.\d+|\d{1,3})$/.test(amount)) return false;
  return (
    /\d(?:天|日|个月|月|年|期|条|款)/.test(context) || RATE_WORDS.test(context) || CLAUSE_NUMBER.test(amount)
  );
}

function isYear({ amount, hasCurrency, context, afterTight }: Surroundings): boolean {
  if (hasCurrency || !/^\d{4}$/.test(amount)) return false;
  return /[年月日自至]|期限|期间|届满|到期|截止/.test(context) || /^[HQfq]/.test(afterTight);
}

function isTermOfLoan({ source, hasCurrency, context }: Surroundings): boolean {
  return !hasCurrency && LABELLED_SOURCE.test(source) && /期限|期间|利率|LPR|本合同所称|系指/.test(context);
}

const REFUSALS: readonly ((around: Surroundings) => boolean)[] = [
  isRate,
  isGroupedNumberOfSomethingElse,
  isVersionNumber,
  isSerialNumber,
  isPeriodOrClause,
  isYear,
  isTermOfLoan,
];
