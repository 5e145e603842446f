// 税金及附加 | 253.62: in a statement, and where friends share their costs, the first word of each row tells what its numbers are,
// whatever stands over them.
import { groupBy, pushToMultimap } from '#shared/group-by.ts';
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { fieldOfColumn, isCountHeader, isSilent } from './header-fields.ts';
import { isMeasured } from './measured-columns.ts';
import { isDate, isNumber } from './related-sums.ts';

const FEWEST_ROWS = 3;
const SHARE_DIFFERENT = 0.8;
/** 三、营业利润, 其中：房租, 减：折旧, 1.工资 */
const NUMBERING =
  /^\s*(?:[（(]?[一二三四五六七八九十\d]{1,3}[、.．）)]\s*)?(?:(?:其中|[加减][项去]?|[扣抵]减)[：:、]\s*)?/;
/** What everybody pays for, though its word says nothing of money: 机票, 打车, 午饭 */
const EVERYDAY_COST =
  /^(?:(?:往返|来回)?(?:[机车船门]票|高铁|火车|打车|停车|加油|过路|过桥|租车|洗车|保养|违章|维修|外卖|门票|地铁|公交)|交通|出行|酒店|住宿|宾馆|民宿|餐饮|吃饭|伙食|[早中午晚]饭|[早中午晚]餐|聚餐|买菜|零食|水果|水电煤?|[水电]表|燃气|煤气|宽带|话费|差旅|招待|办公(?:用品)?|场地|通讯|培训|物业|家政|装修|快递|礼物|红包|房贷|车贷|学费|保险)$/;
/** 存货 and 现金: what a balance sheet lists */
const BALANCE =
  /^(?:库存)?现金$|^存货$|[应预][收付](?:账款|票据|款项)$|(?:固定|无形|流动)资产(?:净[值额])?$|附加$|影响$|商誉$/;

/** 车票+住宿 */
const JOINED = /[+＋]/;

/** 市内交通汇总：, 张伟合计 */
const SUMMED_UP = /(?:汇总|[合总小共]计|总[共额])\s*[：:]?$/;

/** 2023.1.5, 3月8日 */
const DAY = /^\s*(?:(?:19|20)?\d\d[-./年])?\d{1,2}[-./月]\d{1,2}日?\s*$/;

/** 2023.1.5 | 买菜 | 56.8: a day says nothing of what was paid for. */
const behindDay = (cells: readonly SheetCell[]): readonly SheetCell[] =>
  cells.length > 2 && (isDate(cells[0]) || DAY.test(cells[0].text)) ? cells.slice(1) : cells;

/** What a row says of its numbers; nothing if its word may say anything. */
export function rowKind(word: string): 'sums' | 'other' | undefined {
  const label = word.replace(NUMBERING, '').trim();
  if (isCountHeader(label)) return 'other';
  if (EVERYDAY_COST.test(label) || BALANCE.test(label)) return 'sums';
  if (JOINED.test(label))
    return label.split(JOINED).some((part) => rowKind(part) === 'sums') ? 'sums' : undefined;
  const field = fieldOfColumn(label);
  const matter = label.replace(SUMMED_UP, '');
  if (matter && matter !== label && countsOrMeasures(matter)) return 'other';
  if (field === '金额') return 'sums';
  if (matter !== label)
    return matter && (countsOrMeasures(matter) || isSilent(fieldOfColumn(matter))) ? 'other' : 'sums';
  return field && !isSilent(field) ? 'other' : undefined;
}

/** 7, 65: of 交通 and 餐饮 in a survey they count answers. Whoever shares costs has paid a hundred for one of them. */
export const mayBeCount = ({ text }: SheetCell): boolean => /^\s*\d{1,2}\s*$/.test(text);

/**
 * Whether the first words of these rows say so, as far as they have numbers behind them. Without a header they are somebody's own
 * notes, where 水果 | 13 is what he has paid.
 */
export function areRowsOfSums(rows: readonly (readonly SheetCell[])[], hasHeader: boolean): boolean {
  const withNumbers = rows.filter(([first, ...others]) => first && !isNumber(first) && others.some(isNumber));
  // 差旅费 | 1450.5 beside a table
  if (withNumbers.length < FEWEST_ROWS)
    return (
      !hasHeader &&
      withNumbers.length > 0 &&
      withNumbers.every(
        ([first, ...others]) => rowKind(first.text) === 'sums' && !others.filter(isNumber).every(mayBeCount),
      )
    );
  const behindFirst = ([, ...behind]: readonly SheetCell[]) => behind.filter(isNumber);
  // 共计 | 12 below a list of days
  const speaksOfMoney = ([{ text }]: readonly SheetCell[]) =>
    !SUMMED_UP.test(text) && rowKind(text) === 'sums';
  if (
    !hasHeader &&
    withNumbers.every((cells) => behindFirst(cells).every(mayBeCount)) &&
    !withNumbers.some(speaksOfMoney)
  )
    return false;
  // 到岸价 beside the day's price of each row is a value.
  if (new Set(withNumbers.map(([first]) => first.text.trim())).size < SHARE_DIFFERENT * withNumbers.length)
    return false;
  const mayCount =
    hasHeader && withNumbers.every(([, ...others]) => others.filter(isNumber).every(mayBeCount));
  if (mayCount && withNumbers.some(([{ text }]) => EVERYDAY_COST.test(text.trim()))) return false;
  let [sums, others] = [0, 0];
  for (const [index, [first]] of withNumbers.entries()) {
    const kind = rowKind(first.text);
    if (kind === 'sums') sums += 1;
    else if (kind === 'other') others += 1;
    // Asked of every piece of a long list, where the first rows tell.
    if (2 * (index + 1 - sums) > withNumbers.length) return false;
  }
  return sums > 2 * others;
}

/** 花销 above 订房, 烧烤 and 包车 */
const COSTS = /^\s*(?:花[销费]|开[销支]|支出|费用)(?:项目|明细|名称)?\s*$/;

/** 露营花费, over a list that has no headings of its own */
const TITLE_OF_COSTS =
  /支出|收支|开[支销]|花[费销]|费用|消费|账单|[记对]账|报销|工资|薪[资酬]|奖金|提成|佣金|分红|[收付还欠借货]款|[租押]金|房租/;

export const isTitleOfCosts = (title: string): boolean => TITLE_OF_COSTS.test(title);

/** 车票+住宿 | 312.5, but not 12 | 茶 | 3 */
function areTextsWithSums(rows: readonly (readonly SheetCell[])[]): boolean {
  const filled = rows.filter(({ length }) => length > 1);
  const fitting = filled.filter(([first, ...others]) => !isNumber(first) && others.some(isNumber));
  return (
    fitting.length >= FEWEST_ROWS &&
    fitting.length >= SHARE_DIFFERENT * filled.length &&
    2 * fitting.filter((cells) => cells.some((cell) => isNumber(cell) && !mayBeCount(cell))).length >
      fitting.length
  );
}

/** 1, 2, 3 count the rows, 2019 and 2020 are years. */
export function areSerialOrYears(numbers: readonly number[]): boolean {
  const steps = numbers.filter((number, index) => index > 0 && number - numbers[index - 1] === 1).length;
  return (
    2 * steps >= numbers.length ||
    numbers.every((number) => Number.isInteger(number) && number > 1990 && number < 2050)
  );
}

/** Of a survey or a timetable */
const OF_ANSWERS = /满意|[选票步]数|投票|得票|人次|[学课]时|学分|[得评]分/;
export const countsOrMeasures = (header = '') => OF_ANSWERS.test(header) || isMeasured(header);

/** 选项 | 小计, which no list knows as a header */
const areWords = (row: readonly SheetCell[] = []): boolean => row.length > 1 && !row.some(isNumber);

/**
 * Gives the columns of numbers that no heading explains that field. `rows` lie below the header, if there is one, and `titles`
 * somewhere above.
 */
export function addSumsOfRows(
  { headers, fields }: SheetRegion,
  ownRows: readonly (readonly SheetCell[])[],
  titles: readonly string[],
): void {
  const rows = ownRows.map(behindDay);
  const isUnexplained = (cell: SheetCell) => !fields[cell.col] && isNumber(cell);
  if (!rows.some(([, ...others]) => others.some(isUnexplained))) return;
  const [ofFirstColumn = []] = Object.values(headers);
  const isListOfCosts =
    COSTS.test(ofFirstColumn.at(-1) ?? '') ||
    (Object.keys(headers).length === 0 && titles.some(isTitleOfCosts) && areTextsWithSums(rows));
  if (!(isListOfCosts || areRowsOfSums(rows, ofFirstColumn.length > 0 || areWords(rows[0])))) return;
  const columns = new Map<number, number[]>();
  const counts = new Set<number>();
  for (const cell of rows.flatMap((cells) => cells.slice(1))) {
    if (isUnexplained(cell)) pushToMultimap(columns, cell.col, Number(cell.text.replace(/[,%％]/g, '')));
    else if (isCountHeader(cell.text)) counts.add(cell.col);
  }
  for (const [col, numbers] of columns)
    if (!counts.has(col) && !countsOrMeasures(headers[col]?.at(-1)) && !areSerialOrYears(numbers))
      fields[col] = '金额';
}

/** 总价, 总花费, 费用合计, but neither 合计 nor 总人数 */
const TOTAL_OF_MONEY =
  /^\s*(?:总(?![计和数额])\p{Script=Han}{1,4}|\p{Script=Han}{2,6}[合总小共]计)\s*[：:]?\s*$/u;

/** 全校合计, 本月合计 and 学生合计 add up anything; but 工程合计 and 超市合计 are what was paid. */
const OF_ANYTHING =
  /^[全本各上当每]|^(?:其[他它中]|产品|[积得]?分数?|得票|票数?|课[时程]|人次|男|女|入住|就诊|植树|借阅|故障|床位|[在到]岗|参[会赛训]|报[名到])$|(?<![超过驾住医])[\d年月季周级组校科系院区县市省镇乡村队部]$|[\d一二三四五六七八九十][日天号班栋楼层]$|(?:[学男女考新]生|[人学党队成职会]员)$/;
/** 12.5 may be hours, 1280.36 is a sum. */
const WITH_CENTS = /\.\d[1-9]\s*$/;

/** What a total adds up is money all the way up: 总价 | 969 | 1170.15. `rows` lie below the header, and it in the `last` one. */
export function addSumsAboveTotal(
  { headers, fields }: SheetRegion,
  rows: readonly (readonly SheetCell[])[],
  last: readonly SheetCell[],
): void {
  const [label, ...totals] = last;
  if (!label || !TOTAL_OF_MONEY.test(label.text) || rowKind(label.text) !== 'sums') return;
  const matter = label.text.trim().replace(SUMMED_UP, '');
  const isVague = SUMMED_UP.test(label.text) && rowKind(matter) !== 'sums' && OF_ANYTHING.test(matter);
  if (isVague && !totals.some(({ text }) => WITH_CENTS.test(text))) return;
  const columns = groupBy(rows.flat(), (cell) => cell.col);
  for (const { col } of totals.filter(isNumber)) {
    if (fields[col] || countsOrMeasures(headers[col]?.at(-1)) || isCountHeader(headers[col]?.at(-1)))
      continue;
    const below = columns.get(col) ?? [];
    if (below.length > 1 && below.slice(1).every(isNumber)) fields[col] = '金额';
  }
}

/** 支出 above 烟 | 网络 | 通勤: behind the first column it heads them all. `above` lies over the header. */
export function addSumsUnderCosts(
  { headers, fields, range }: SheetRegion,
  rows: readonly (readonly SheetCell[])[],
  above: readonly SheetCell[],
): void {
  const [first] = above;
  if (!first || first.col === range.c1 || !above.every(({ text }) => COSTS.test(text))) return;
  const columns = groupBy(rows.flat(), (cell) => cell.col);
  for (const col of Object.keys(headers).map(Number)) {
    if (col < first.col || fields[col] || countsOrMeasures(headers[col].at(-1))) continue;
    const below = columns.get(col) ?? [];
    if (below.some((cell) => !mayBeCount(cell)) && below.every(isNumber)) fields[col] = '金额';
  }
}

/** 共计, 已结, 2021年账单: what stands alone among somebody's expenses */
const OF_NOTEBOOK =
  /^\s*(?:已[结算付]清?|[共合总小]计|(?:(?:19|20)\d\d年)?(?:\d{1,2}月份?)?(?:账单|[记对]账|开[支销]|花销))\s*$/;
const FEWEST_EXPENSES = 10;
const FEWEST_EVERYDAY = 3;

/** 12.4 | 租车 | 14.32 | 午饭 | 9: a notebook without headings, of whose words the lists know a few. Gives the numbers behind them that field. */
export function addSumsOfNotebook(
  regions: readonly SheetRegion[],
  rows: ReadonlyMap<number, readonly SheetCell[]>,
): void {
  if (regions.some(({ headerRows }) => headerRows.length > 0)) return;
  if (![...rows.values()].some((cells) => cells.some(({ text }) => OF_NOTEBOOK.test(text)))) return;
  const columns = new Map<number, { behindWords: number; others: number }>();
  const everyday = new Set<string>();
  let [expenses, withCents] = [0, 0];
  for (const cells of rows.values())
    for (const [index, cell] of cells.entries()) {
      if (!isNumber(cell)) continue;
      const before = cells[index - 1];
      const column = columns.get(cell.col) ?? { behindWords: 0, others: 0 };
      columns.set(cell.col, column);
      if (before?.col !== cell.col - 1 || isNumber(before) || countsOrMeasures(before.text)) {
        column.others += 1;
        continue;
      }
      column.behindWords += 1;
      expenses += 1;
      if (/\.\d/.test(cell.text)) withCents += 1;
      if (!SUMMED_UP.test(before.text) && rowKind(before.text) === 'sums') everyday.add(before.text);
    }
  if (expenses < FEWEST_EXPENSES || withCents === 0 || everyday.size < FEWEST_EVERYDAY) return;
  for (const region of regions) {
    const { fields, range } = region;
    region.isNotebook = true;
    const filled = new Set<number>();
    for (let row = range.r1; row <= range.r2; row++)
      for (const cell of rows.get(row) ?? []) if (isNumber(cell)) filled.add(cell.col);
    for (const [col, { behindWords, others }] of columns)
      if (range.c1 <= col && col <= range.c2 && filled.has(col) && !fields[col] && behindWords > 4 * others)
        fields[col] = '金额';
  }
}
