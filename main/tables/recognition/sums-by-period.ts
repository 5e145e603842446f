// 1月 | 2月 | 合计 on a sheet called 代缴社保: such headings only say when, and the title what.
import { isPeriod } from '#main/entities/fields/periods.ts';
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { fieldOfColumn, headsOfColumns, isSilent, NAME_FIELDS } from './header-fields.ts';
import { isNumber } from './related-sums.ts';
import { countsOrMeasures, isTitleOfCosts, mayBeCount } from './sums-by-rows.ts';

const TOTAL = /^(?:[合总小共]计|总[和额])$/;
const FEWEST_PERIODS = 2;
/** 2023年度社保缴费统计表: what kind of list it is */
const KIND_OF_LIST =
  /^(?:(?:19|20)\d\d)?年?度?(?:\d{1,2}月份?)?|(?:(?:统计|明细|汇总|一览|登记|情况|记录|台账|清单)?表?)$/gu;
const OF_SUMS = /预算|营[收业]|销售额|业绩|流水|社保|公积金|保险费?/;
const OF_DAYS = /考勤|排班|人[数员次]|[天次件]数/;

function isTitleOfSums(title: string): boolean {
  const matter = title.replace(/\s/g, '').replace(KIND_OF_LIST, '');
  return (
    !OF_DAYS.test(matter) &&
    !countsOrMeasures(matter) &&
    (isTitleOfCosts(matter) || OF_SUMS.test(matter) || fieldOfColumn(matter) === '金额')
  );
}

/**
 * Gives the columns of numbers below periods, and of their total, that field, and those beside periods: 季度 | 华东 | 华南. `rows` lie
 * below the header, if there is one. `isInMoney` tells whether a unit above or below the table says so.
 */
export function addSumsOfPeriods(
  region: SheetRegion,
  rows: readonly (readonly SheetCell[])[],
  titles: readonly string[],
  isInMoney: (captions: readonly SheetCell[]) => boolean,
): void {
  const { fields } = region;
  const heads = headsOfColumns(region);
  // A list of which no word is known has no header, and its first row heads it all the same.
  const first = Math.max(
    0,
    rows.findIndex(({ length }) => length > 1),
  );
  const firstRow = (rows[first] ?? []).map(({ col, text }) => ({ col, header: text.replace(/\s/g, '') }));
  const top = heads.length > 0 ? heads : firstRow;
  const isOverColumns = top.filter(({ header }) => isPeriod(header)).length >= FEWEST_PERIODS;
  if (!isOverColumns && rows.filter(([cell]) => cell && isPeriod(cell.text)).length < FEWEST_PERIODS) return;
  const above = heads.length > 0 ? [] : rows.slice(0, first).flat();
  const hasUnit = isInMoney(above);
  if (!hasUnit && !(isOverColumns && [...titles, ...above.map(({ text }) => text)].some(isTitleOfSums)))
    return;
  // 月份 | 入库 | 金额: the unit speaks of what is called so.
  const areNamed = top.some(({ col, header }) => fields[col] === '金额' && !TOTAL.test(header));
  if (!isOverColumns && areNamed) return;
  const open = top.filter(({ col, header }, index) => {
    const field = fields[col];
    if (isOverColumns) return (isPeriod(header) || TOTAL.test(header)) && (!field || isSilent(field));
    return index > 0 && !countsOrMeasures(header) && (!field || NAME_FIELDS.includes(field));
  });
  for (const { col } of open) {
    const below = rows.flatMap((cells) => cells.find((cell) => cell.col === col) ?? []);
    const numbers = below.filter((cell) => isNumber(cell) && !isPeriod(cell.text));
    if (numbers.some((cell) => hasUnit || !mayBeCount(cell))) fields[col] = '金额';
  }
}
