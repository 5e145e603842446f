// What speaks for or against what a column holds. Each piece of evidence answers with its signs; how much a sign weighs for each
// kind stands in column-weights.json, which tools/fit-columns.mjs fits to marked tables.
import { isDate } from '#main/entities/fields/field-values.ts';
import { toSimplified } from '#shared/entities/traditional-script.ts';
import { classifyHeaderField, fieldOfColumn, isCountHeader } from '../header-fields.ts';
import type { Column } from './column.ts';
import { formOf, formOfValue, formsOfNumber, numberIn } from './value-forms.ts';

type Evidence = (column: Column) => readonly string[];

/** 2031年, 3月, 本期, 3/30-4/30 */
const PERIOD =
  /^(?:\d{2,4}\s*年度?)?(?:\d{1,2}|[一二三四五六七八九十]{1,2})\s*[月日号]份?$|^(?:19|20)\d\d年?度?$|^\d{1,2}[./-]\d{1,2}(?:$|\D)|季度|[本上下]期/;
const TELLING_FORMS = /^(?:name|firm|shop|number|code|foreign word|day)$/;

/** 甘 and Ines Ortega are called by their names as 王建国 is. */
const kindOfForm = (form: string): string => (/^(?:sur|foreign |Latin )name$/.test(form) ? 'name' : form);

/** 金额, or what is to be seen of a heading that no list knows. */
export function matterOf(heading = ''): string {
  const text = heading.trim();
  if (!text) return 'missing';
  if (isCountHeader(text)) return 'count';
  const field = fieldOfColumn(text);
  if (field) return field;
  if (PERIOD.test(text) || isDate(text)) return 'period';
  const form = kindOfForm(formOfValue(text));
  return TELLING_FORMS.test(form) ? form : 'unknown';
}

/** In brackets or behind a stroke: 单价（元/件）, 重量(kg) */
const UNIT = /[（(/／]\s*([^（）()/／]{1,6})/;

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
  ['a unit of money', /单位\s*[:：]?\s*(?:人民币)?[百千万亿]{0,2}元|[（(][百千万亿]{0,2}元[）)]/],
];

/** Without the note in brackets. */
const charactersOf = (heading = ''): string[] =>
  toSimplified(heading.replace(/(?<=.)[（(].*$/s, '')).match(/\p{Script=Han}/gu) ?? [];

export function sharesOf(values: readonly string[], of = values.length): Map<string, number> {
  const shares = new Map<string, number>();
  for (const value of values) shares.set(value, (shares.get(value) ?? 0) + 1 / of);
  return shares;
}

/** "name, some", "name, many" and "name, all" add up. */
export const signsOfShares = (shares: ReadonlyMap<string, number>): string[] =>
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
const FORMATS: readonly [string, RegExp][] = [
  ['currency', /[¥￥$€£]|(?<!单)元|RMB/],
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
/** [$-804] says in which language a date is written. */
const FORMAT_LOCALE = /\[\$-[^\]]*\]/g;

const EVIDENCE: Readonly<Record<string, Evidence>> = {
  heading: ({ headings }) => [matterOf(headings.at(-1))],
  label: ({ headings }) => [classifyHeaderField(headings.at(-1) ?? '') ?? []].flat(),
  'heading holds': ({ headings }) => [...new Set(charactersOf(headings.at(-1)))],
  unit: ({ headings }) => {
    const unit = UNIT.exec(headings.at(-1) ?? '')?.[1];
    return unit ? [/[元¥￥$€]|RMB|USD|CNY/i.test(unit) ? 'money' : 'other'] : [];
  },
  title: ({ titles }) =>
    TITLES.filter(([, words]) => titles.some((title) => words.test(title))).map(([name]) => name),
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
  'heading over values': (column) => [`${matterOf(column.headings.at(-1))} over ${mainForm(column)}`],
};

/** "heading: 金额", "values: number, all" */
export const signsOf = (column: Column): string[] =>
  Object.entries(EVIDENCE).flatMap(([name, evidence]) => evidence(column).map((sign) => `${name}: ${sign}`));

/** What the engine makes of the words of a column, value by value: it reads them before anybody can judge the column for good. */
export const signsOfReadings = (types: readonly string[]): string[] =>
  signsOfShares(sharesOf(types)).map((sign) => `read as ${sign}`);
