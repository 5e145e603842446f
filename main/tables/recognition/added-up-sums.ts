// 午饭 | 零食 | 交通 | 合计: whoever reads what a masked total is made of adds it up again, whatever the words over those columns say.
import type { SheetRegion } from '#shared/tables/workbook.ts';
import { fieldOfColumn, isSilent, NAME_FIELDS } from './header-fields.ts';
import type { Amounts } from './related-sums.ts';
import { countsOrMeasures, isTitleOfCosts, rowKind } from './sums-by-rows.ts';

const FEWEST_ROWS = 3;
const ROWS_TO_FAIL = 8;
/** Of the rows that have a total. */
const SHARE = 0.7;
/** The marks, hours and votes of a row have a total too. */
export const TOTAL_OF_ANYTHING = /^(?:[合总小共]计|总[和数额]|汇总|全部)$/;
/** 1, 7.5 and 80 may be hours or marks, 36.28 hardly. */
const hasCents = (amount: number): boolean => amount % 50 !== 0;

/** A cent. The 0.003 of a rate makes nothing up. */
const ROUNDED = 1;

/** The different totals that the numbers from each column up to the one beside them make up. */
function totalsFrom(
  rows: readonly Amounts[],
  total: number,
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
    for (let col = total + step; col !== end + step; col += step) {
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

/** Gives the columns that make up a column of sums that field. `table` lies below the header. */
export function addAddedUpSums(
  { headers, fields, range }: SheetRegion,
  table: readonly Amounts[],
  titles: readonly string[],
): void {
  const totals = Object.keys(fields)
    .map(Number)
    .filter((col) => fields[col] === '金额');
  if (totals.length === 0) return;
  const headerOf = (col: number) => headers[col]?.at(-1)?.replace(/\s/g, '') ?? '';
  // 东门店 | 西门店 | 小计: under a name that heads numbers stands what is of it.
  const isOpen = (col: number) => !fields[col] || isSilent(fields[col]) || NAME_FIELDS.includes(fields[col]);
  for (const total of totals) {
    for (const [step, end] of [
      [-1, range.c1],
      [1, range.c2],
    ] as const) {
      const found = [...totalsFrom(table, total, step, end)];
      const most = Math.max(0, ...found.map(([, { size }]) => size));
      if (most < FEWEST_ROWS) continue;
      const last = found.findLast(([, { size }]) => size === most)?.[0] ?? total;
      const parts = Array.from({ length: Math.abs(last - total) }, (_, index) => total + step * (index + 1));
      const filled = table.filter((amounts) => parts.filter((col) => amounts.get(col)).length > 1);
      const different = new Set(filled.flatMap((amounts) => amounts.get(total) || []));
      // 课时费 is paid, 课时 are not.
      const isOther = (col: number) => fields[col] !== '金额' && countsOrMeasures(headerOf(col));
      if (most < SHARE * different.size || parts.some(isOther)) continue;
      const isMoney =
        !TOTAL_OF_ANYTHING.test(headerOf(total)) ||
        titles.some(isTitleOfCosts) ||
        headers[total]?.slice(0, -1).some((group) => fieldOfColumn(group) === '金额') ||
        parts.some((col) => fields[col] === '金额' || rowKind(headerOf(col)) === 'sums') ||
        table.some((amounts) => hasCents(amounts.get(total) ?? 0));
      if (!isMoney) continue;
      const addsSomething = (col: number) => {
        const adding = filled.filter((amounts) => Math.abs(amounts.get(col) ?? 0) > ROUNDED).length;
        // 人数 | 4 at the foot of a column of names makes no sums of them.
        return NAME_FIELDS.includes(fields[col]) ? 2 * adding >= filled.length : adding > 0;
      };
      for (const col of parts) if (isOpen(col) && addsSomething(col)) fields[col] = '金额';
    }
  }
}
