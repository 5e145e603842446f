// Whether a number that looks like an amount is money, and where the amount then begins and ends. Contracts are full
// of numbers that are shares, areas, rates, periods and clauses.

import { withoutSpace } from '#shared/without-space.ts';
import { FOREIGN_CURRENCY, PLAIN_YUAN, YUAN } from './amount-forms.ts';

export interface AmountCandidate {
  text: string;
  start: number;
}

const CONTEXT_LENGTH = 20;
const UNIT_REACH = 12;

const AREA_UNIT =
  '(?:平方米|平方公尺|平方英尺|平方呎|平米|㎡|亩|公顷|m²|m2|m|ft²|ft2|ft|sq\\.m|sqm|sq\\.ft|sqft)';
/** On the same line: below a sum may stand 张三. */
const COUNTED_THINGS = [
  /^\s*(?:[千万亿]?股|份)/, // 1,000股
  /^[^\S\n]*[万亿]?(?:立方|m³|吨|公斤|千克|毫克|克|斤|公里|千米|米|英?[寸尺]|千瓦|毫升|人次|[件台辆箱株棵根只片套条张册袋桶瓶盒])/, // 12,460立方米
  new RegExp(`^\\s*[万亿]?${AREA_UNIT}`, 'i'), // 3,500平方米
];
const ENDS_WITH_UNIT = /[元圆圓万亿角分][整正]?$/;
/** On the next line or behind a blank 万 may begin a name. */
const UNIT_BEHIND = new RegExp(
  `^(?:[余多来]?[万亿]|[kKwW](?![A-Za-z\\d])|\\s*(?:[万亿]元|${PLAIN_YUAN}[整正]?)|[ \\t]+[万亿](?![\\u4e00-\\u9fff]))`,
);
/** Also the whole of US$, HK$ and NT$: half of such a word is no place of its own. */
const CURRENCY_BEFORE =
  /(?:人民币|美元|港币|港元|欧元|日元|(?<![a-z])(?:RMB|CNY|USD|HKD|EUR|JPY)|(?:(?<![a-z])(?:US|HK|NT|MOP|[ACS]))?\$|[¥￥€£])[ \t]*$/i;

/** ￥125 份, US$3.5 million */
const BEGINS_WITH_CURRENCY = /^(?:[A-Z]{0,3}[¥￥$€£]|人民币|RMB|CNY|USD|HKD|EUR|GBP|JPY)/i;

/** An empty line ends a cell or a paragraph: behind a price stands its unit in the next column. */
const inSameCell = (behind: string): string => behind.split(/\n[^\S\n]*\n/, 1)[0];

/** 利润￥⏎12 3月5日: the sign ends the heading of the last column, and below it stands the number of the first row. */
const isSignOfHeading = (text: string, { text: sum, start }: AmountCandidate): boolean =>
  /^[¥￥]\s*\n\s*\d{1,3}$/.test(sum) &&
  /^[ \t]+\d{1,2}(?:月|[-/.]\d)/.test(text.slice(start + sum.length, start + sum.length + UNIT_REACH));

/** The amount with its unit and currency, or nothing when it isn't money. */
export function isMoney(
  text: string,
  candidate: AmountCandidate,
  source: string,
): AmountCandidate | undefined {
  if (isSignOfHeading(text, candidate)) return undefined;
  // 12345.67， in a sentence
  let amount = candidate.text.trim().replace(/[,，.]{1,80}$/, '');
  let start = candidate.start + candidate.text.length - candidate.text.trimStart().length;
  if (amount === '') return undefined;
  if (!ENDS_WITH_UNIT.test(amount)) {
    const end = start + amount.length;
    const behind = text.slice(end, end + UNIT_REACH);
    const isCounted = COUNTED_THINGS.some((thing) => thing.test(inSameCell(behind)));
    if (isCounted && !BEGINS_WITH_CURRENCY.test(amount)) return undefined;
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

/** 罚款 200 */
export function followsMoneyLabel(text: string, start: number): boolean {
  return LABEL_BEFORE.test(withoutSpace(text.slice(Math.max(0, start - CONTEXT_LENGTH), start)));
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
  afterInCell: string;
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
    afterInCell: tight(inSameCell(after)),
  };
}

/** 金额：, 金额（万元）：, and 工资+ before 650补贴 */
const LABEL_BEFORE =
  /(?:[款金费价额息酬薪]|费用|工资|对价|绩效|[补津]贴|收入|成本|预算)(?:[（(](?:人民币)?[百千万亿]?元[）)](?=[：:]))?[：:为+＋]?$/;
const CURRENCY_AFTER = new RegExp(
  `^(?:${YUAN}|[¥￥]|人民币|RMB|CNY|USD|HKD|EUR|GBP|JPY|${FOREIGN_CURRENCY}(?!指数|汇率|[兑对区债]))`,
  'i',
);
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
/** 借款期限 12, 年利率为 4.35, 税率 6, but not 借款期限12个月，利息 */
const NO_MONEY_BEFORE = /(?:期限|期间|利率|LPR|税率|费率|比例|本合同所称|系指)[^，,。；;、\d\n]{0,8}$/;
/** 12个月, 3项, 14薪; what goes on with 及 or 整 says nothing. */
const COUNTED_BEHIND = /^(?:天|[年月日号期条款项份名人次章页]|个|小时|分钟|课时|薪(?![资水酬]))/;
/** 3.2 or 第3.2条, not 12345.67 */
const CLAUSE_NUMBER = /^第?\d{1,2}(?:\.\d{1,2})+[条款]?$/;
const LABELLED_SOURCE = /:(?:label|labeled_bare_number|post_yuan_bare_number|table_summary)$/;

function isRate({ amount, beforeOnLine, afterOnLine }: Surroundings): boolean {
  if (/[¥￥$€£元圆]|人民币|RMB|CNY|USD|HKD|EUR|GBP|JPY/i.test(amount)) return false;
  return (
    /[百千万十]分之$|\d[：:/／比]$/.test(beforeOnLine) ||
    /^(?:[%％‰‱]|个百分点|百分点|千分点|万分点|基点|bps?\b|成|折|倍|[：:/／比]\d)/i.test(afterOnLine)
  );
}

/** 12,500g */
const UNIT_AFTER = /^(?:[kmμ]?g|[mck]m|m?l|r|rpm)(?![A-Za-z])/;

/** 公交青禾站(101,202,303: the lines that stop there, but 公交首末站：356,000 is what it costs. */
const BUS_STOP_BEFORE = /公交[^，。；\d\n]{0,10}站台?\s?[（(：:]\s?$/;
const BUS_LINES = /^\d{3}(?:,\d{3}){2,}(?<!00)$/;

/** 2,345家企业, 3,456.78亿印张, but neither 2,345本金 nor 2,345名下 */
const COUNTED_IN_THOUSANDS =
  /^(?:家(?![庭具电属用])|种(?![植子])|户(?![名主外])|名(?![下义称])|人(?![民工员身寿])|个(?![人体])|所(?![产欠有得])|间(?!接)|[位座栋幢辆艘架头匹项例](?!目)|本(?![金息人次期月年院案])|印张|字(?!据))/;

function isGroupedNumberOfSomethingElse(around: Surroundings): boolean {
  if (around.source !== 'contract_amount:thousand_sep') return false;
  // Behind a blank or a line end stands the next column.
  if (!/[¥￥元圆]|人民币|RMB|CNY|\.\d\d$/i.test(around.amount) && COUNTED_IN_THOUSANDS.test(around.after))
    return true;
  if (around.hasCurrency) return false;
  if (BUS_LINES.test(around.amount) && BUS_STOP_BEFORE.test(around.before)) return true;
  if (LABEL_BEFORE.test(around.beforeTight) || CURRENCY_AFTER.test(around.afterTight)) return false;
  const sentence = `${around.before}${around.amount}${around.after}`;
  const isEnglish = /[a-z]{2}/i.test(sentence) && !/[\u4e00-\u9fff]/.test(sentence);
  return (
    AREA_BEFORE.test(around.beforeTight) ||
    AREA_AFTER.test(around.afterInCell) ||
    UNIT_AFTER.test(around.afterInCell) ||
    MONTH_BEFORE.test(around.before) ||
    DATE_LANGUAGE.test(sentence) ||
    (isEnglish && !ANY_CURRENCY.test(sentence))
  );
}

function isVersionNumber({ amount, hasCurrency }: Surroundings): boolean {
  return !hasCurrency && /^\d+(?:\.\d+){2,}$/.test(amount);
}

/** QS in QS2021847, but neither US in US500 nor TOTAL */
const CODE_BEFORE =
  /(?:^|[^A-Z])(?!(?:US|HK|NT|RM|AU|CA|SG|TOTAL|AMOUNT|PRICE|BALANCE|COST)$)(?:[A-Z]{2}|[A-Z]{4,})$/;

/** 回单编号：20240206143308001 below a fee, 发票号码12345678, 0012, QS2021847, but not AUD500 */
function isSerialNumber({ amount, hasCurrency, before, beforeTight }: Surroundings): boolean {
  return (
    !hasCurrency &&
    (/^(?:\d{13,}|0\d+)$/.test(amount) ||
      /(?:第|号码?|编[号码]|代码|科目)[：:]?$/.test(beforeTight) ||
      (/^\d+$/.test(amount) && CODE_BEFORE.test(before)))
  );
}

/** 合计：8214.36 月基薪, 金额 1500.00 日期: the next label; but 120.50 小时 and 350.00 个 are no sums */
const isBesideNext = ({ amount, after }: Surroundings): boolean =>
  /\d{3}\.\d{2}$/.test(amount) &&
  /^(?:\s+(?!小时|分钟|课时|个)[\u4e00-\u9fa5]{2}|月[基底薪工租供])/.test(after);

function isPeriodOrClause(around: Surroundings): boolean {
  const { amount, hasCurrency, beforeTight, afterInCell } = around;
  if (hasCurrency || !/^(?:\d+\.\d+|\d{1,3})$/.test(amount)) return false;
  if (
    NO_MONEY_BEFORE.test(around.beforeOnLine) ||
    (COUNTED_BEHIND.test(afterInCell) && !isBesideNext(around))
  )
    return true;
  return CLAUSE_NUMBER.test(amount) && !LABEL_BEFORE.test(beforeTight);
}

/** 共欠201012, 转账201012 */
const OWED_OR_PAID = /(?:[欠付还转账帐汇借贷赔罚]|[总合共小]计)了?[：:]?$/;

/** 2023-05-07, 2023/5, 2023年, 20230507, 202305 */
function isDate({ amount, hasCurrency, beforeTight, afterOnLine }: Surroundings): boolean {
  if (hasCurrency) return false;
  if (/^(?:19|20)\d{2}$/.test(amount)) return /^(?:年|[-/.]\d{1,2}(?!\d))/.test(afterOnLine);
  if (/^(?:19|20)\d{2}\.\d{1,2}$/.test(amount))
    return /^[.\d]/.test(afterOnLine) || !LABEL_BEFORE.test(beforeTight);
  if (LABEL_BEFORE.test(beforeTight)) return false;
  if (/^(?:19|20)\d{2}(?:0[1-9]|1[0-2])$/.test(amount)) return !OWED_OR_PAID.test(beforeTight);
  return /^(?:19|20)\d{2}(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\d|3[01])$/.test(amount);
}

/** 见2021版指引, 2024 Q1; 租金2000 and 2000美元 are money. */
function isYear({ source, amount, hasCurrency, beforeTight, afterTight }: Surroundings): boolean {
  // 他欠你2000, 2000（贰仟元）
  if (hasCurrency || !/^(?:19|20)\d{2}$/.test(amount) || source.endsWith(':conversation_payment'))
    return false;
  if (/^[（(](?:人民币)?[壹贰叁肆伍陆柒捌玖]/.test(afterTight) || CURRENCY_AFTER.test(afterTight))
    return false;
  return /^[HQfq]/.test(afterTight) || !LABEL_BEFORE.test(beforeTight);
}

function isTermOfLoan(around: Surroundings): boolean {
  const { source, hasCurrency, beforeOnLine, afterOnLine } = around;
  if (hasCurrency || !LABELLED_SOURCE.test(source)) return false;
  return NO_MONEY_BEFORE.test(beforeOnLine) || (/^个?月/.test(afterOnLine) && !isBesideNext(around));
}

const OF_MARKET = '(?:市场|[行产]业|全国)(?:整体|总)?(?:规模|[总产]值|容量|总量)';
const MARKET_BEFORE = new RegExp(`${OF_MARKET}[^\\d，,。；;]{0,8}$`);
const MARKET_BEHIND = new RegExp(`^的?${OF_MARKET}`);

/** 市场规模达到350亿元: what everybody has read says nothing about the parties. */
function isMarketFigure({ amount, beforeTight, afterTight }: Surroundings): boolean {
  if (!/[亿億]/.test(amount) || /公司|集团|[甲乙我本]/.test(beforeTight)) return false;
  return MARKET_BEFORE.test(beforeTight) || MARKET_BEHIND.test(afterTight);
}

/** 3200万像素, 6GB+64G: what a telephone or a computer can do */
const FIGURE_OF_GOODS = /^(?:万?像素| ?[KMGT]B(?![A-Za-z])|G(?![A-Za-z\d]))/;
const isFigureOfGoods = ({ amount, after }: Surroundings): boolean =>
  FIGURE_OF_GOODS.test(after) && !/[¥￥元圆]|人民币|RMB|CNY/i.test(amount);

type Refusal = (around: Surroundings) => boolean;

/** In a list under the heading of money, 15.00 is no clause and 2073 no year. */
const unlessListed =
  (refuses: Refusal): Refusal =>
  (around) =>
    !around.source.endsWith(':listed') && refuses(around);

/**
 * 营业收入300万元以下或资产总额300万元以下的为微型企业: which firms count as small, as every tender says. But 甲方营业收入300万元以上，且净利润50万元
 * was agreed.
 */
const isSizeOfFirms: Refusal = ({ beforeTight, afterTight }) =>
  (/(?:营业收入|资产总额)$/.test(beforeTight) && /^元?及?以[上下]的为[大中小微]/.test(afterTight)) ||
  (/(?:^|[。，；])营业收入$/.test(beforeTight) && /^元?(?:以下或|及以上，且)资产总额\d/.test(afterTight));

const REFUSALS: readonly Refusal[] = [
  isRate,
  isSizeOfFirms,
  isGroupedNumberOfSomethingElse,
  isVersionNumber,
  isSerialNumber,
  unlessListed(isPeriodOrClause),
  unlessListed(isDate),
  unlessListed(isYear),
  isTermOfLoan,
  isMarketFigure,
  isFigureOfGoods,
];
