// What speaks for or against what a column holds. Each piece of evidence answers with its signs; how much a sign weighs for each
// kind stands in column-weights.json, which tools/fit-columns.mjs fits to marked tables.
import { oncePer } from '#main/base/lazily.ts';
import { isDate } from '#main/entities/fields/field-values.ts';
import { isPrize } from '#main/entities/fields/prizes.ts';
import { toSimplified } from '#shared/entities/traditional-script.ts';
import { asksWhether, classifyHeaderField, fieldOfColumn, isCountHeader, NOTHING } from '../header-fields.ts';
import type { Column, Topic } from './column.ts';
import { formOf, formOfValue, formsOfNumber, numberIn } from './value-forms.ts';

type Evidence = (column: Column) => readonly string[];

/** 2031年, 3月, 本期, 3/30-4/30 */
const PERIOD =
  /^(?:\d{2,4}\s*年度?)?(?:\d{1,2}|[一二三四五六七八九十]{1,2})\s*[月日号]份?$|^(?:19|20)\d\d年?度?$|^\d{1,2}[./-]\d{1,2}(?:$|\D)|季度|^[上下]半年|^全年|[本上下][期季]/;
const TELLING_FORMS = /^(?:name|firm|shop|number|code|foreign word|day)$/;

/** 甘 and Ines Ortega are called by their names as 王建国 is. */
const kindOfForm = (form: string): string => (/^(?:sur|foreign |Latin )name$/.test(form) ? 'name' : form);

/** 合计, 期初, 本期结存: days off, pieces in store and sums have them alike. */
const TOTAL_OF_ANYTHING =
  /^(?:[本上][年月日周期])?(?:[合总小共累]\s*计|总[数和]|期[初末]数?|(?:期[初末])?(?:结存|结余))$/;

/** 金额, or what is to be seen of a heading that no list knows. */
export function matterOf(heading = ''): string {
  const text = heading.trim();
  if (!text) return 'missing';
  if (isCountHeader(text)) return 'count';
  if (isPrize(text)) return 'prize';
  if (asksWhether(text)) return 'question';
  const field = fieldOfColumn(text);
  if ((!field || field === NOTHING) && (PERIOD.test(text) || isDate(text))) return 'period';
  if (field === '金额' && TOTAL_OF_ANYTHING.test(text)) return 'total';
  if (field) return field;
  const form = kindOfForm(formOfValue(text));
  return TELLING_FORMS.test(form) ? form : 'unknown';
}

/** In brackets or behind a stroke: 单价（元/件）, 重量(kg) */
const UNIT = /[（(/／]\s*([^（）()/／]{1,6})/;

const UNIT_OF_TABLE = /单位\s*[:：]?\s*(?:人民币)?[百千万亿]{0,2}元|[（(][百千万亿]{0,2}元[）)]/;

const TITLES: readonly [string, RegExp][] = [
  ['pay', /工资|薪|绩效|奖金|津贴|补贴|社保|提成/],
  ['prices', /价|采购|货|订单|清单|销售|进销/],
  [
    'spending',
    /费|支出|[账帐]|流水|预算|报销|收支|花销|开[支销]|结算|付款|收款|收入|财务|借款|成本|资产|利润|现金/,
  ],
  ['people', /名单|花名册|通讯录|员工|人员|学生|报名|签到|会员|客户|联系/],
  ['counts', /统计|库存|考勤|出勤|成绩|得分|测试|指标|数据|参数|评分|课程/],
  ['firms', /公司|企业|供应商|厂[家商]|商户|单位|门店/],
  ['a unit of money', UNIT_OF_TABLE],
];

/** 单位：万元 above a table is the unit of each column that names none. */
const NAMES_NO_UNIT: ReadonlySet<string> = new Set(['missing', 'period', 'name', 'unknown', 'total', 'firm']);

/** 房租, 打车, 营业收入 and 水电合计 in front of their rows */
const COST =
  /[费款租税薪]|收入|支出|成本|利润|工资|奖金|押金|资产|负债|[早午晚中]饭|[早午晚]餐|打车|[车机船门]票|加油|停车|住宿|水电|采购|总[价额]/;
const COUNTED = /[人件次户]数|数量|次数|[率量]$|[（(](?:[%％个件]|人次?)[）)]/;
const MANY_ROWS = 0.4;
const LONGEST_LABEL = 10;

export const isCost = (text: string): boolean =>
  text.length <= LONGEST_LABEL && COST.test(text) && !COUNTED.test(text);

function kindOfRows(rows: readonly string[]): string | undefined {
  const shareOf = (words: RegExp) => rows.filter((row) => words.test(row)).length / rows.length;
  if (rows.length === 0 || shareOf(COUNTED) >= MANY_ROWS) return undefined;
  const ends = rows.at(-1) ?? '';
  return shareOf(COST) >= MANY_ROWS || (COST.test(ends) && /[合总共]计|总[价额]/.test(ends))
    ? 'costs'
    : undefined;
}

/** Goods and hours without a word for their number */
const MOVED = /[入出]库$|出勤|缺勤|[事病年调]假|[迟早][到退]/;

/** Of what a heading speaks to those beside it. */
export function topicOf(heading: string): Topic | undefined {
  if (MOVED.test(heading) || (isCountHeader(heading) && !/号码?\s*$/.test(heading))) return 'counts';
  const matter = matterOf(heading);
  if (/金额$/.test(matter) || isCost(heading)) return 'sums';
  return matter === 'total' ? 'totals' : undefined;
}

function kindBeside(topics: ReadonlySet<Topic>): 'sums' | 'counts' | 'both' | 'neither' {
  if (topics.has('sums')) return topics.has('counts') ? 'both' : 'sums';
  if (topics.has('counts')) return 'counts';
  return topics.has('totals') ? 'sums' : 'neither';
}

/** What the heading of a column says among the others: 合计 beside 事假 and 病假 counts days. Most evidence asks for it. */
export const matterIn = oncePer(({ headings, beside }: Column): string => {
  const matter = matterOf(headings.at(-1));
  if (matter !== 'total') return matter;
  return kindBeside(beside) === 'counts' ? 'count' : '金额';
});

const WHOSE_OR_WHEN = 'whose or when';
/** 王建国 and 3月 alike tell nothing of the numbers below them. */
function groupOf(column: Column): string {
  const matter = matterIn(column);
  return matter === 'name' || matter === 'period' ? WHOSE_OR_WHEN : matter;
}

/** Without the note in brackets. */
const charactersOf = (heading = ''): string[] =>
  toSimplified(heading.replace(/(?<=.)[（(].*$/s, '')).match(/\p{Script=Han}/gu) ?? [];

function sharesOf(values: readonly string[], of = values.length): Map<string, number> {
  const shares = new Map<string, number>();
  for (const value of values) shares.set(value, (shares.get(value) ?? 0) + 1 / of);
  return shares;
}

/** "name, some", "name, many" and "name, all" add up. */
const signsOfShares = (shares: ReadonlyMap<string, number>): string[] =>
  [...shares].flatMap(([name, share]) => [
    ...(share > 0.05 ? [`${name}, some`] : []),
    ...(share >= 0.4 ? [`${name}, many`] : []),
    ...(share >= 0.9 ? [`${name}, all`] : []),
  ]);

const numbersIn = ({ cells }: Column): string[] =>
  cells.filter((cell) => formOf(cell) === 'number').map(({ text }) => text.trim());

/** The most frequent form, and of numbers what they could count. */
function mainForm(column: Column): string {
  const forms = [...sharesOf(column.cells.map((cell) => kindOfForm(formOf(cell))))].sort(
    (a, b) => b[1] - a[1],
  );
  const form = forms[0]?.[0] ?? 'nothing';
  if (form !== 'number') return form;
  const numbers = numbersIn(column);
  const written = sharesOf(numbers.flatMap(formsOfNumber), numbers.length);
  if ((written.get('with a long fraction') ?? 0) > 0.1) return 'fractions';
  if ((written.get('with cents') ?? 0) > 0.05) return 'cents';
  const sizes = numbers
    .map((text) => Math.abs(numberIn(text)))
    .filter((size) => size > 0)
    .sort((a, b) => a - b);
  const middle = sizes[sizes.length >> 1] ?? 0;
  return middle === 0 ? 'zeros' : middle < 10 ? 'small numbers' : middle < 1000 ? 'numbers' : 'large numbers';
}

const MOSTLY = 0.5;
/** [$-804] says in which language a date is written. */
export const FORMAT_LOCALE = /\[\$-[^\]]*\]/g;
/** "¥"#,##0.00, [$$]#,##0, 0"元", but not 0"单元" */
export const CURRENCY_FORMAT = /[$￥¥€£]|(?<!单)元|RMB/;
const FORMATS: readonly [string, RegExp][] = [
  ['currency', CURRENCY_FORMAT],
  ['thousands', /#,##0/],
  ['two decimals', /0\.00(?!0)/],
];
const OPERATIONS: readonly [string, RegExp][] = [
  ['multiplies', /\*|PRODUCT/i],
  ['adds', /[+-]|SUM/i],
  ['divides', /\/|AVERAGE/i],
];
const mostly = (texts: readonly string[], patterns: readonly [string, RegExp][]): string[] =>
  patterns
    .filter(([, pattern]) => texts.filter((text) => pattern.test(text)).length > MOSTLY * texts.length)
    .map(([name]) => name);

const EVIDENCE: Readonly<Record<string, Evidence>> = {
  heading: (column) => [matterIn(column)],
  label: ({ headings }) => [classifyHeaderField(headings.at(-1) ?? '') ?? []].flat(),
  'heading holds': (column) =>
    groupOf(column) === WHOSE_OR_WHEN ? [] : [...new Set(charactersOf(column.headings.at(-1)))],
  unit: (column) => {
    const unit = UNIT.exec(column.headings.at(-1) ?? '')?.[1];
    if (unit) return [/[元¥￥$€]|RMB|USD|CNY/i.test(unit) ? 'money' : 'other'];
    const isOfTable = column.titles.some((title) => UNIT_OF_TABLE.test(title));
    return isOfTable && NAMES_NO_UNIT.has(matterIn(column)) ? ['money'] : [];
  },
  title: (column) => {
    const found = TITLES.filter(([, words]) => column.titles.some((title) => words.test(title)));
    const isOpen = NAMES_NO_UNIT.has(matterIn(column));
    return found.flatMap(([name]) => (isOpen ? [name, `${name} over ${groupOf(column)}`] : [name]));
  },
  values: ({ cells }) => signsOfShares(sharesOf(cells.map((cell) => kindOfForm(formOf(cell))))),
  numbers: (column) => {
    const numbers = numbersIn(column);
    return signsOfShares(sharesOf(numbers.flatMap(formsOfNumber), numbers.length));
  },
  'counts on': ({ cells }) => {
    const numbers = cells.map(({ text }) => Number(text));
    const steps = numbers.filter((number, index) => index > 0 && number === numbers[index - 1] + 1).length;
    return numbers.length > 2 && steps >= 0.8 * (numbers.length - 1) ? ['by one'] : [];
  },
  repeats: ({ cells }) => {
    if (cells.length < 4) return [];
    const share = new Set(cells.map(({ text }) => text.trim())).size / cells.length;
    return [share < 0.3 ? 'mostly' : share < 0.75 ? 'often' : share < 1 ? 'seldom' : 'never'];
  },
  format: ({ cells }) =>
    mostly(
      cells.map(({ numberFormat = '' }) => numberFormat.replace(FORMAT_LOCALE, '')),
      FORMATS,
    ),
  formula: ({ cells }) => {
    const formulas = cells.flatMap(({ formula }) => formula ?? []);
    return formulas.length > MOSTLY * cells.length ? ['any', ...mostly(formulas, OPERATIONS)] : [];
  },
  arithmetic: ({ roles }) => roles,
  beside: (column) =>
    NAMES_NO_UNIT.has(matterIn(column)) ? [`${groupOf(column)} beside ${kindBeside(column.beside)}`] : [],
  rows: (column) => {
    const kind = kindOfRows(column.rows);
    return kind && NAMES_NO_UNIT.has(matterIn(column)) ? [kind, `${kind} under ${groupOf(column)}`] : [];
  },
  'heading over values': (column) => [`${matterIn(column)} over ${mainForm(column)}`],
};

/** "heading: 金额", "values: number, all" */
export const signsOf = (column: Column): string[] =>
  Object.entries(EVIDENCE).flatMap(([name, evidence]) => evidence(column).map((sign) => `${name}: ${sign}`));

/** What the engine makes of the words of a column, value by value: it reads them before anybody can judge the column for good. */
export const signsOfReadings = (types: readonly string[]): string[] =>
  signsOfShares(sharesOf(types)).map((sign) => `read as ${sign}`);
