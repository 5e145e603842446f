// Whoever reads the balance beside masked payments works the payments out again. Arithmetic shows which columns do that,
// whatever stands over them.
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { isSilent, TABLE_NUMERIC_TEXT_PATTERN } from './header-fields.ts';
import { isMeasured } from './measured-columns.ts';

/** So many rows are tried, and so many sums in each. */
export const ROWS_TO_TRY = 40;
const MAX_SUMS = 12;
/** A single one may be chance. */
const FEWEST_HITS = 2;
/** 215,382.00 twice in a row is none. */
const isSurelySame = (amount: number): boolean => Math.abs(amount) >= 1_000_000 && amount % 10_000 !== 0;
/** 2025-11-03, 08:58 */
const DATE_DISPLAY = /^\d{4}-\d\d-\d\d|^\d+:\d\d/;

export const isDate = ({ text, display }: SheetCell): boolean =>
  display !== text && DATE_DISPLAY.test(display);

export const isNumber = (cell: SheetCell): boolean =>
  TABLE_NUMERIC_TEXT_PATTERN.test(cell.text) && !isDate(cell);

/** In cents, by the column. */
export type Amounts = ReadonlyMap<number, number>;

/** Three pieces of an order meet one of the sums by chance, as does the difference between 101 and 102. */
const mayBeChance = (amount: number): boolean => amount % 100 === 0 && Math.abs(amount) < 1000;

export function amountsIn(cells: readonly SheetCell[]): Amounts {
  const amounts = new Map<number, number>();
  for (const cell of cells) {
    const text = cell.text.replaceAll(',', '');
    if (isNumber(cell)) amounts.set(cell.col, Math.round(Number(text) * 100));
  }
  return amounts;
}

/** Whether it is one of the sums, or what two of them make together. */
function isMadeOf(amount: number, sums: readonly number[]): boolean {
  if (mayBeChance(amount)) return false;
  const isWanted = (sum: number) => Math.abs(sum) === Math.abs(amount);
  return sums.some(
    (one, index) =>
      isWanted(one) || sums.slice(index + 1).some((other) => isWanted(one + other) || isWanted(one - other)),
  );
}

/** Gives the columns that repeat, add up or carry on the sums of a table the same field. `table` lies below its header. */
export function addRelatedSums({ headers, fields }: SheetRegion, table: readonly Amounts[]): void {
  const sumColumns = Object.keys(fields)
    .filter((col) => fields[Number(col)].endsWith('金额'))
    .map(Number);
  if (sumColumns.length === 0) return;
  const sumsOf = table.map((amounts) =>
    sumColumns
      .map((col) => amounts.get(col) ?? 0)
      .filter((sum) => sum !== 0)
      .slice(0, MAX_SUMS),
  );
  // Of the numbers of orders, 101, 102 and 103, each differs from the last by what some sum is.
  const mayHoldSums = (col: number) =>
    (!fields[col] || isSilent(fields[col])) && !isMeasured(headers[col]?.at(-1));
  const others = new Set(table.flatMap((amounts) => [...amounts.keys()]).filter(mayHoldSums));
  for (const col of others) {
    let [tried, carriedOn, repeated] = [0, 0, 0];
    let above: number | undefined;
    let isRepeated = false;
    for (const [row, amounts] of table.entries()) {
      const amount = amounts.get(col);
      if (!amount || mayBeChance(amount)) continue;
      tried += 1;
      isRepeated ||= isSurelySame(amount) && sumsOf[row].includes(amount);
      if (isMadeOf(amount, sumsOf[row])) repeated += 1;
      const change = above === undefined ? 0 : amount - (table[above].get(col) ?? 0);
      // The latest payment stands at the top of some statements.
      if (above !== undefined && change !== 0 && [row, above].some((one) => isMadeOf(change, sumsOf[one])))
        carriedOn += 1;
      above = row;
    }
    const hits = Math.max(carriedOn, repeated);
    if ((hits >= FEWEST_HITS && 2 * hits >= tried - 1) || (isRepeated && tried === 1)) fields[col] = '金额';
  }
}
