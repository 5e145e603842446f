// 合计 | 74 | 111 below how many boxes each client has ordered: what stays readable makes its total readable as well, and that is as
// little a sum as they are.
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';

interface Numbers {
  region: SheetRegion;
  sum: number;
}

/** What nothing explains may be money all the same, and its total says the most of it. */
const FEWEST_OF_SUMS = 1000;
/** A cent */
const ROUNDED = 0.01;
const isSame = (one: number, other: number): boolean => Math.abs(one - other) < ROUNDED;
const amountOf = ({ text }: SheetCell): number => Number(text.replaceAll(',', ''));

/** For the numbers of a sheet, which come row by row. */
export class ReadableTotals {
  readonly #columns = new Map<number, Numbers>();
  #row = -1;
  /** What stays readable in the row of a total. */
  #found: number[] = [];

  /** One that nothing has shown to be a sum. */
  add(cell: SheetCell, region: SheetRegion, isInTotal: boolean): void {
    if (isInTotal) {
      this.#inRow(cell).push(amountOf(cell));
      return;
    }
    const above = this.#columns.get(cell.col);
    if (above?.region === region) above.sum += amountOf(cell);
    else this.#columns.set(cell.col, { region, sum: amountOf(cell) });
  }

  /** Whether a number in the row of a total adds up what stands above it, or the totals before it. */
  has(cell: SheetCell, region: SheetRegion): boolean {
    const amount = amountOf(cell);
    if (!Number.isInteger(amount) || Math.abs(amount) >= FEWEST_OF_SUMS) return false;
    const above = this.#columns.get(cell.col);
    if (amount && above?.region === region && isSame(above.sum, amount)) return true;
    const before = this.#inRow(cell).filter((total) => total !== 0);
    return (
      before.length > 1 &&
      isSame(
        before.reduce((sum, total) => sum + total),
        amount,
      )
    );
  }

  #inRow({ row }: SheetCell): number[] {
    if (row !== this.#row) this.#found = [];
    this.#row = row;
    return this.#found;
  }
}
