// 牙刷 | 12 | 4.5 | 54: a shopping list without a heading. What a count makes with the number beside it has cost that much.
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { isProduct } from './priced-counts.ts';
import { type Amounts, amountsIn, isNumber } from './related-sums.ts';

const FEWEST_ROWS = 3;
/** In a row with 1 piece, price and sum are the same. */
const FEWEST_COUNTED = 2;
const SHARE = 0.8;
/** Three times ten lifts make thirty, in cents as all amounts here. */
const LARGE = 10_000;

/** Gives prices and sums that field. `rows` are those of a table without a heading. */
export function addPricedRows({ fields }: SheetRegion, rows: readonly (readonly SheetCell[])[]): void {
  const table = rows.filter(([first]) => first && !isNumber(first)).map(amountsIn);
  if (table.length < FEWEST_ROWS) return;
  for (const col of new Set(table.flatMap((amounts) => [...amounts.keys()]))) {
    const [one, other, sum] = [col, col + 1, col + 2];
    if (fields[one] || fields[other] || fields[sum]) continue;
    const filled = table.filter((amounts) => [one, other, sum].every((part) => amounts.get(part)));
    const fitting = filled.filter((amounts) =>
      isProduct(at(amounts, one), at(amounts, other) / 100, at(amounts, sum)),
    );
    if (fitting.length < FEWEST_ROWS || fitting.length < SHARE * filled.length) continue;
    const areWhole = (part: number) => fitting.every((amounts) => at(amounts, part) % 100 === 0);
    const total = (part: number) => fitting.reduce((all, amounts) => all + at(amounts, part), 0);
    // 3.2 | 4.1 | 13.12 is a room.
    if (!areWhole(one) && !areWhole(other)) continue;
    const isPriceFirst = areWhole(one) === areWhole(other) ? total(one) > total(other) : !areWhole(one);
    const [price, count] = isPriceFirst ? [one, other] : [other, one];
    const counted = fitting.filter((amounts) => at(amounts, count) !== 100).length;
    if (counted < FEWEST_COUNTED || !fitting.some((amounts) => at(amounts, sum) >= LARGE)) continue;
    fields[price] = fields[sum] = '金额';
  }
}

const at = (amounts: Amounts, col: number): number => amounts.get(col) ?? 0;
