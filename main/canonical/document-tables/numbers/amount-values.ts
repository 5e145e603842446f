// What the text of a cell or of a label says about money, read from that text alone. Everything here takes the compact
// form of a text (`compactCellText`), in which parentheses are ASCII and every dash is "-".

import { fieldNamed } from '#main/entities/fields/field-vocabulary.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import { words } from '#main/entities/word-matching.ts';
import { toSimplified } from '#shared/entities/traditional-script.ts';

// ---- labels ----

interface LabelCategory {
  name: string;
  score: number;
  pattern: RegExp;
}

/** One pattern reads a label once, however many words it knows. */
function anyWord(list: string): RegExp {
  return new RegExp(words(list).join('|'));
}

function category(name: string, score: number, list: string): LabelCategory {
  return { name, score, pattern: anyWord(list) };
}

const PER_SHARE = /每股收益|每股净资产|元\s*[/／]\s*股/;

const FINANCIAL_LABEL_CATEGORIES: readonly LabelCategory[] = [
  category(
    'generic_amount',
    4,
    '金额 余额 价款 价格 单价 总价 原值 原价 账面价值 账面净值 公允价值 评估价值 市值 净值',
  ),
  category(
    'asset',
    3,
    '资产 应收 货币资金 预付款项 存货 债权投资 长期股权投资 权益工具投资 投资性房地产 在建工程 商誉 待摊费用',
  ),
  category('debt', 4, '本金 利息 罚息 复利 滞纳金 违约金 租金 货款 欠款 工程款'),
  category('liability', 3, '负债 应付 借款 贷款 预收款项 应交税费 递延收益 应付债券'),
  category('equity', 3, '资本 权益 库存股 综合收益 专项储备 盈余公积 未分配利润 资本公积'),
  category('profit_loss', 3, '收入 收益 利润 成本 费用 支出 开支 税金 税额 税费 损失 利得 工资 薪酬 报酬'),
  category(
    'pay',
    3,
    '绩效 奖金 提成 津贴 补贴 补助 扣款 代扣 实发 应发 加班费 个税 社保(?!.*号) 公积金(?!.*号)',
  ),
  category('cash_flow', 3, '现金 存款 流入 流出 净增加额 收到 支付 偿还债务 分配股利'),
  category(
    'note_movement',
    2,
    `坏账准备 减值准备 跌价准备 累计折旧 累计摊销 本期增加 本期减少 本期计提 本期转回 本期核销 本期转销
    未确认融资费用`,
  ),
  category(
    'valuation_transaction',
    3,
    '交易对价 营业额 投资额 融资额 出资额 保证金 押金 定金 补偿 赔偿 评估值 估值结果',
  ),
  { name: 'per_share', score: 4, pattern: PER_SHARE },
];

const NON_AMOUNT_LABEL_WORDS = anyWord(`
  比例 比率 占比 增幅 增减 变动率 同比 环比 增长率 收益率 利率 税率 毛利率 持股 换股 折股 数量 股数 股份数 股价 股票价格 收盘价 开盘价
  最高价 最低价 指数 点位 涨跌幅 人数 户数 家数 件数 次数 序号 代码 编号 日期 期限 年龄 账龄(?!/?\\d) 附注 行次 行号
  页码 页数 工号 期数 期次 天数 月数 批次 得分 评分 分数 绩点 学分(?!学?费) (?:成绩|名次|排名)(?!奖) 等级 Quantity Qty
  (?<![^|/])(?:名额|赞成|反对|弃权)(?![^|/(]) (?:(?<!取)得|赞成|反对|弃权|[有无]效)票(?![款面价据]) (?<![开收付退])票数
  (?:[选投]|同意)票(?![^|/(]) (?:评选|年级|全校|班级?)前[二三四五六七八九十\\d]{1,3}名(?![^|/(])
`);
/** Two words of which the second stands somewhere behind the first: 发行在外的普通股 */
const NON_AMOUNT_LABEL_PAIRS = [
  ['发行在外', '股'],
  ['股', '加权平均数'],
] as const;
const SHARE_COUNT_UNITS = /[万亿千]股/;
/** 工期(天) right above the numbers; beside them 工期延误 may say what was paid for, and 完成工程量 for how much work was done. */
const MEASURED_COLUMN =
  /^(?:[^|]*\/)?(?:(?:清单|合同|设计)?工程量|计算公?式|[^|/]{0,4}工期)(?:\([^()|元]*\))?(?:\||$)/;

/** 需要(m), 需要(扇), 损耗(kg), but neither 运输(吨) nor Revenue (m), which are sums where the table says 单位：元 */
const WITH_MEASURE =
  /(?:^|\/)[^|/(]{0,6}(?:需[要求]|[损消]耗|(?<![最增新])[长宽高厚深]度?|[量重距径]|里程|尺寸|[用下余布面]料|钢[筋材管]|水泥|砂石|电[缆线]|用水|剩余|实测|完成)\((?:[mck]?m|k?g|[毫厘分千]?米|公里|[公千]?[斤克]|吨|升|平方米?|平米|㎡|[个件只支片张条根桶卷套台箱盒瓶包袋扇樘组副把])\)(?:\||$)/i;

/** 是否付定金 right above the numbers, where 1 says yes, 2 perhaps no, and 2000 how much was paid */
const ASKS_WHETHER = /^(?:[^|]*\/)?(?:是否|有无|能否|可否)[^|/]*$/;
export const isAnswer = (label: string, value: string): boolean =>
  /^\d$/.test(value) && ASKS_WHETHER.test(label);

function holdsPair(label: string, [first, second]: readonly [string, string]): boolean {
  const start = label.indexOf(first);
  return start >= 0 && label.includes(second, start + first.length);
}

/** Whether a label announces a quantity that is no money: 持股比例 */
export function isNonAmountLabel(label: string): boolean {
  const plain = toSimplified(label);
  return NON_AMOUNT_LABEL_WORDS.test(plain) || NON_AMOUNT_LABEL_PAIRS.some((pair) => holdsPair(plain, pair));
}

export const withoutNonAmountWords = (label: string): string =>
  toSimplified(label).replace(new RegExp(NON_AMOUNT_LABEL_WORDS, 'g'), '');

/** The same for the label of a column, which may also count shares: 期末（万股） */
export function isNonAmountColumnLabel(label: string): boolean {
  return (
    isNonAmountLabel(label) ||
    SHARE_COUNT_UNITS.test(label) ||
    MEASURED_COLUMN.test(label) ||
    (WITH_MEASURE.test(label) && !hasFinancialWord(label))
  );
}

export function financialCategoriesOf(labels: readonly string[]): string[] {
  const held = labels.flatMap((label) =>
    FINANCIAL_LABEL_CATEGORIES.filter(({ pattern }) => pattern.test(label)),
  );
  return [...new Set(held.map(({ name }) => name))];
}

export function hasFinancialWord(label: string): boolean {
  return FINANCIAL_LABEL_CATEGORIES.some(({ pattern }) => pattern.test(label));
}

/** How strongly a label announces money, from 0 to 4. */
export function financialScoreOf(label: string): number {
  if (!label || isNonAmountLabel(label)) return 0;
  return Math.max(
    0,
    ...FINANCIAL_LABEL_CATEGORIES.filter(({ pattern }) => pattern.test(label)).map(({ score }) => score),
  );
}

export function isPerShareLabel(label: string): boolean {
  return PER_SHARE.test(label);
}

// ---- units ----

const CURRENCY = '亿元|万元|千元|百元|元|美元|港元|欧元|英镑|日元';
const CURRENCY_UNIT = new RegExp(CURRENCY);
const CURRENCY_TOKEN = /人民币|RMB|CNY|[￥¥]|USD|HKD|EUR|GBP|JPY|元|英镑/i;
/** 单位：万元, 单位均为百万元 */
const UNIT_CAPTION = new RegExp(
  `(?:单位|币种)\\s*(?:均?[为是])?\\s*[：:]?\\s*[（(]?(?:人民币)?\\s*([百千]万元|${CURRENCY})`,
);
const UNIT_OF_COUNTS =
  /单位\s*[：:]\s*[百千万]?(?:人次?|[名户家件个台套辆吨亩次天]|公斤|千克|平方米|㎡|小时|[%％])(?=$|[\s，,；;、。）)])/m;

/** 李开元 and 沈元礼: what stands beside a person is no sum for his name. But 金额元, 万元整 and 韩元 are no names. */
const isPersonsName = (text: string): boolean =>
  /^(?!.*(?:[百千万亿拾佰仟美港欧日]元|元[整正])|[韩加澳新台银]元$)(?=.?.元|元.)[\u4e00-\u9fa5]{2,3}$/.test(
    text,
  ) &&
  isPlausibleShortName(text) &&
  fieldNamed(text.replace(/元$/, '')) === undefined;

export function currencyUnitOf(text: string): string | undefined {
  const unit = CURRENCY_UNIT.exec(text)?.[0];
  return unit === '元' && isPersonsName(text) ? undefined : unit;
}

export function hasCurrencyToken(text: string): boolean {
  return CURRENCY_TOKEN.test(text) && !isPersonsName(text);
}

/** 万元, 元/月, 人民币元/平方米, 元/平方米·月, 元/m2/天. Beside 人民币, CNY and RMB alone stand exchange rates and account numbers, too. */
const MONEY_UNIT =
  /^\(?(?:人民币)?[十百千万亿萬億]{0,2}(?:[美港欧日韩澳加]?元|英镑)整?(?:[/／每](?:[^\d元]|(?<=m)[23]){1,9})?\)?$/i;
export const isMoneyUnit = (compact: string): boolean => MONEY_UNIT.test(compact);

/** The unit that a caption gives for a whole table. */
export function captionUnitOf(text: string): string | undefined {
  return UNIT_CAPTION.exec(text)?.[1];
}

/** Of a table between two texts. What stands below it may also head the next one, so that 单位：人 above it says more. */
export function unitBetween(above: string, below: string): string | undefined {
  return captionUnitOf(above) ?? (UNIT_OF_COUNTS.test(above) ? undefined : captionUnitOf(below));
}

// ---- areas ----

const AREA_UNIT = '(?:平方米|平方公尺|平方英尺|平方呎|平米|㎡|亩|公顷|m[²2]?|ft[²2]?|sq\\.?m|sq\\.?ft)';
const IS_AREA_UNIT = new RegExp(`^${AREA_UNIT}$`, 'i');
const AREA_WORDS = '面积(?:合计|总计)?';
const AREA_KIND = `(?:${words(`
  房屋建筑 房屋 建筑 建筑物 宗地 土地 占地 用地 使用 套内 产权 规划 计容 实测 预测 租赁 出租 总
`).join('|')})`;
const AREA_CAPTION = new RegExp(
  `^(?:${AREA_KIND}?${AREA_WORDS}|(?:gross|net|floor)*area|${AREA_UNIT})(?:\\(${AREA_UNIT}\\))?$`,
  'i',
); // 建筑面积(㎡)
const ENDS_WITH_AREA_LABEL = new RegExp(`${AREA_WORDS}[：:为]?$`);
const STARTS_WITH_AREA_UNIT = new RegExp(`^${AREA_UNIT}`, 'i');
const ENDS_WITH_MONEY_LABEL =
  /(?:合同价款|合同金额|价款|金额|总价|单价|售价|交易对价|补偿款|赔偿款|租金|费用|余额|本金|借款)[：:为]?$/;
const STARTS_WITH_MONEY_UNIT = /^(?:[元圆¥￥]|人民币|RMB|CNY)/i;
const GROUPED_NUMBER = /\d{1,3}(?:[,，]\d{3})+(?:\.\d{1,6})?/g; // 12,345.67
const AREA_REACH = 24;
/** 租金(元/㎡/月) */
const PER_AREA = new RegExp(`元/${AREA_UNIT}`, 'gi');

export const isAreaUnit = (text: string): boolean => IS_AREA_UNIT.test(text);

export function isAreaLabel(label: string): boolean {
  return toSimplified(label)
    .replace(PER_AREA, '元')
    .split(/[/|]/)
    .some((piece) => AREA_CAPTION.test(piece.replace(/[：:]$/, '')));
}

/** Numbers of a sentence that measure an area: 建筑面积1,234.5平方米 */
export function findAreaNumbers(compact: string): string[] {
  const found: string[] = [];
  for (const { 0: number, index } of compact.matchAll(GROUPED_NUMBER)) {
    const end = index + number.length;
    const before = compact.slice(Math.max(0, index - AREA_REACH), index);
    const after = compact.slice(end, end + AREA_REACH);
    if (ENDS_WITH_MONEY_LABEL.test(before) || STARTS_WITH_MONEY_UNIT.test(after)) continue;
    if (ENDS_WITH_AREA_LABEL.test(before) || STARTS_WITH_AREA_UNIT.test(after)) found.push(number);
  }
  return found;
}

// ---- limits ----

const LIMIT = /^[\u4e00-\u9fa5]{0,8}(\d[\d,，]*[万亿]?)[次人条个份户家台](?:及|\(?含\)?)?以[上下内]$/;

/** Up to where a price holds: 20,000次以下. But 5,000元以下 and 营业收入500万元以上 may be sums that were agreed. */
export const limitIn = (compact: string): string | undefined => LIMIT.exec(compact)?.[1];

// ---- values ----

const LONGEST_AMOUNT = 60;
const COUNT_OR_AREA = new RegExp(`(?:[股份人户家件次项笔宗套台辆吨]|公斤|千克|${AREA_UNIT})$`, 'i');
const YEAR_OR_DATE = /^(?:19|20)\d{2}(?:年?|[-/.年]\d{1,2}[-/.月]?\d{1,2}日?)$/; // 2024年, 2024-05-01
const SHARE_VALUE = /^[-(（]?\d[\d,，.]*[%％][)）]?$/; // 33.5%
const AMOUNT_NUMBER =
  /^(?:人民币|RMB|CNY|[￥¥]|USD|HKD|EUR|GBP|JPY)?\(?[-−—]?(?:\d{1,3}(?:[,，]\d{3})+|\d+)(?:\.\d{1,6})?[亿万千百]?(?:元|美元|港元|欧元|英镑|日元)?[整正]?(?:人民币)?\)?$/i;
/** 61.30/5=12.26, how a share came about */
const CALCULATION = /^\d+(?:\.\d+)?(?:[-+*×x/÷]\d+(?:\.\d+)?){1,6}=\d+(?:\.\d+)?$/i;
const PER_UNIT =
  /(?:(?:[/／]每?|每)(?:月|年|日|天|小时|工时|次|期)|[/／](?:[张个件只支块片条根桶卷套台箱盒瓶包袋斤吨米]|公斤|平方?米?|㎡|m[²2]?|kg))$/i; // 5,000元/月, 18/张
const LEADING_QUALIFIER = /^(?:合计|总计|小计|单价|报价|金额|价款|投标报价|超|约|不足|不到|高于|低于)[：:]?/;
const LEADING_CURRENCY = /^(?:人民币|RMB|CNY|USD|HKD|EUR|GBP|JPY|美元|港元|欧元|英镑|日元|[￥¥])/i;
const NUMERALS = /^(?:人民币)?[零一二三四五六七八九十百千万亿壹贰叁肆伍陆柒捌玖拾佰仟萬圆元整正角分]+$/;
const COUNTING_NUMERAL = /[一二三四五六七八九十壹贰叁肆伍陆柒捌玖拾]/;
const MAGNITUDE = /[佰仟萬亿拾百千万]/;
const RANGE = /[–—~～]|(?<=\d)[-－至](?=\d)/; // 100-200

/** 占比% heads a column, 50% is what stands in it. */
export function isShareValue(text: string): boolean {
  return SHARE_VALUE.test(text);
}

export function isYearOrDate(text: string): boolean {
  return YEAR_OR_DATE.test(text);
}

export function isCountOrArea(text: string): boolean {
  return COUNT_OR_AREA.test(text);
}

/** A number that is written as an amount can be, a year included. */
export function isAmountNumber(text: string): boolean {
  return AMOUNT_NUMBER.test(text);
}

export function isNumericAmountCell(text: string): boolean {
  return AMOUNT_NUMBER.test(text) && !YEAR_OR_DATE.test(text);
}

/** 壹万元整, but not 万元, which is the unit of other cells. */
export function isNumeralAmount(text: string): boolean {
  return NUMERALS.test(text) && COUNTING_NUMERAL.test(text);
}

/** Also accepts what people write around an amount: 约5,000元/月（含税） */
export function isAmountLikeValue(compact: string): boolean {
  if (!compact || compact.length > LONGEST_AMOUNT) return false;
  if (isNumericAmountCell(compact) || CALCULATION.test(compact)) return true;
  const withoutRemarks = compact.replace(/\([^()]*\)/g, '');
  if (withoutRemarks && withoutRemarks !== compact) return isAmountLikeValue(withoutRemarks);
  const bare = compact.replace(PER_UNIT, '').replace(LEADING_QUALIFIER, '').replace(LEADING_CURRENCY, '');
  if (bare && bare !== compact) return isAmountLikeValue(bare);
  if (isNumeralAmount(compact) && MAGNITUDE.test(compact)) return true;
  const limits = compact.split(RANGE);
  return limits.length === 2 && limits.every(isNumericAmountCell);
}

/** (1,234.50) in a table of 万元 becomes -1234.50万元; a range or a text that is no number has no such form. */
export function normalizeAmountValue(compact: string, unitHint?: string): string | undefined {
  if (!compact || RANGE.test(compact)) return undefined;
  const isNegative = compact.startsWith('(') || /[-−—]/.test(compact);
  const digits = compact
    .replace(/^(?:人民币|RMB|CNY|[￥¥]|USD|HKD|EUR|GBP|JPY)/i, '')
    .replace(/人民币$/, '')
    .replace(/[(),，−—-]/g, '')
    .replace(new RegExp(`(?:${CURRENCY})[整正]?$`), '');
  if (!/^\d+(?:\.\d{1,6})?$/.test(digits)) return undefined;
  return `${isNegative ? '-' : ''}${digits}${currencyUnitOf(compact) ?? unitHint ?? ''}`;
}

const ORG_ENDING = /(?:公司|集团|证券|银行|事务所|委员会|协会|研究院|中心)$/;
/** 12号, but not 不动产权证号, which heads a column. */
const ADDRESS_WORD = /[省市区县路街道栋室]|单元|\d号/;
const PERSONAL_NUMBER = /^(?:1[3-9]\d{9}|\d{15,18}[\dX])$/;

/** Whether a cell holds data, so that the header of its table must have ended above it. */
export function looksLikeValueCell(compact: string): boolean {
  return (
    compact !== '' &&
    (isNumericAmountCell(compact) ||
      /[%％]|[：:]./.test(compact) ||
      YEAR_OR_DATE.test(compact) ||
      ORG_ENDING.test(compact) ||
      (compact.length >= 6 && ADDRESS_WORD.test(compact)) ||
      PERSONAL_NUMBER.test(compact))
  );
}
