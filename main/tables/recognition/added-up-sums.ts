// 午饭 | 零食 | 交通 | 合计: whoever reads what a masked total is made of adds it up again, whatever the words over those columns say.
import type { SheetRegion } from '#shared/tables/workbook.ts';
import { fieldOfColumn, isSilent, NAME_FIELDS } from './header-fields.ts';
import { isMeasured } from './measured-columns.ts';
import type { Amounts } from './related-sums.ts';
import { countsOrMeasures, isTitleOfCosts, rowKind } from './sums-by-rows.ts';

const FEWEST_ROWS = 3;
const MANY_PARTS = 3;
/** In cents, as all amounts here. */
const LARGE = 10_000;
const ROWS_TO_FAIL = 8;
/** Of the rows that have a total. */
const SHARE = 0.7;
/** The marks, hours and votes of a row have a total too. */
export const TOTAL_OF_ANYTHING = /^(?:[合总小共]计|总[和数额]|汇总|全部|(?:sub|grand)?total)$/i;
/** 1, 7.5 and 80 may be hours or marks, 36.28 hardly. */
const hasCents = (amount: number): boolean => amount % 50 !== 0;

/** A cent. The 0.003 of a rate makes nothing up. */
const ROUNDED = 1;

const MAX_COUNTS = 3;

/** The different totals that the numbers from each column up to the one beside `from` make up. */
function totalsBeside(
  rows: readonly Amounts[],
  total: number,
  from: number,
  step: 1 | -1,
  end: number,
): Map<number, Set<number>> {
  const totals = new Map<number, Set<number>>();
  let tried = 0;
  for (const amounts of rows) {
    const wanted = amounts.get(total);
    if (!wanted) continue;
    // Asked of every piece of a long list, where the first rows tell.
    if (totals.size === 0 && tried >= ROWS_TO_FAIL) break;
    let [sum, parts] = [0, 0];
    for (let col = from + step; step * (end - col) >= 0; col += step) {
      const amount = amounts.get(col) ?? 0;
      sum += amount;
      if (amount !== 0) parts += 1;
      if (parts > 1 && Math.abs(sum - wanted) <= ROUNDED)
        totals.set(col, (totals.get(col) ?? new Set()).add(wanted));
    }
    if (parts > 1) tried += 1;
  }
  return totals;
}

/** Three rows, or a single one whose total is made of many parts to the cent: 1843.05 */
const areEnough = (
  totals: ReadonlySet<number>,
  parts: readonly number[],
  rows: readonly Amounts[],
): boolean =>
  totals.size >= FEWEST_ROWS ||
  ([...totals].some((total) => hasCents(total) && Math.abs(total) >= LARGE) &&
    rows.some((amounts) => parts.filter((col) => amounts.get(col)).length >= MANY_PARTS));

/** 工程量 3 | 主材 60 | 辅材 25 | 人工 40 | 合价 375: what one piece costs is made up of the others. */
function perPiece(table: readonly Amounts[], total: number, count: number): Amounts[] {
  return table.map((amounts) => {
    const [sum = 0, pieces = 0] = [amounts.get(total), amounts.get(count)];
    return new Map(amounts).set(total, pieces > 0 ? (100 * sum) / pieces : 0);
  });
}

/** Gives the columns that make up a column of sums that field. `table` lies below the header. */
export function addAddedUpSums(
  region: SheetRegion,
  table: readonly Amounts[],
  titles: readonly string[],
): void {
  const { headers, fields } = region;
  const totals = Object.keys(fields)
    .map(Number)
    .filter((col) => fields[col] === '金额');
  if (totals.length === 0) return;
  const counts = Object.keys(headers)
    .map(Number)
    .filter((col) => isMeasured(headers[col].at(-1)))
    .slice(0, MAX_COUNTS);
  for (const total of totals)
    for (const step of [-1, 1] as const)
      if (!addPartsBeside(region, table, titles, total, step))
        counts.some((count) => addPartsBeside(region, perPiece(table, total, count), titles, total, step));
}

/** Whether there are any. */
function addPartsBeside(
  { headers, fields, range }: SheetRegion,
  table: readonly Amounts[],
  titles: readonly string[],
  total: number,
  step: 1 | -1,
): boolean {
  const headerOf = (col: number) => headers[col]?.at(-1)?.replace(/\s/g, '') ?? '';
  // 东门店 | 西门店 | 小计: under a name that heads numbers stands what is of it.
  const isOpen = (col: number) => !fields[col] || isSilent(fields[col]) || NAME_FIELDS.includes(fields[col]);
  // 总计 | 支付宝 | 现金 | 房租 | 餐饮: it may be divided in several ways, one behind the other.
  for (let from = total; ; ) {
    const found = [...totalsBeside(table, total, from, step, step < 0 ? range.c1 : range.c2)];
    const most = Math.max(0, ...found.map(([, { size }]) => size));
    const [last, made] = found.findLast(([, { size }]) => size === most) ?? [from, new Set<number>()];
    const parts = Array.from({ length: Math.abs(last - from) }, (_, index) => from + step * (index + 1));
    if (parts.length === 0 || !areEnough(made, parts, table)) return from !== total;
    const filled = table.filter((amounts) => parts.filter((col) => amounts.get(col)).length > 1);
    const different = new Set(filled.flatMap((amounts) => amounts.get(total) || []));
    // 课时费 is paid, 课时 are not.
    const isOther = (col: number) => fields[col] !== '金额' && countsOrMeasures(headerOf(col));
    if (most < SHARE * different.size || parts.some(isOther)) return from !== total;
    const isMoney =
      !TOTAL_OF_ANYTHING.test(headerOf(total)) ||
      titles.some(isTitleOfCosts) ||
      headers[total]?.slice(0, -1).some((group) => fieldOfColumn(group) === '金额') ||
      parts.some((col) => fields[col] === '金额' || rowKind(headerOf(col)) === 'sums') ||
      table.some((amounts) => hasCents(amounts.get(total) ?? 0));
    if (!isMoney) return from !== total;
    const addsSomething = (col: number) => {
      const isAll = (amounts: Amounts) => amounts.get(col) && amounts.get(col) === amounts.get(total);
      if (!NAME_FIELDS.includes(fields[col]) && table.some(isAll)) return true;
      const adding = filled.filter((amounts) => Math.abs(amounts.get(col) ?? 0) > ROUNDED).length;
      // 人数 | 4 at the foot of a column of names makes no sums of them.
      return NAME_FIELDS.includes(fields[col]) ? 2 * adding >= filled.length : adding > 0;
    };
    for (const col of parts) if (isOpen(col) && addsSomething(col)) fields[col] = '金额';
    from = last;
  }
}
