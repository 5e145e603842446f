// 2 | 415 | 830: what a count times a price makes, and what makes a sum together with a count, are sums, though the price stands beside
// its heading or has none.
import type { SheetRegion } from '#shared/tables/workbook.ts';
import { isCountHeader, isSilent, NAME_FIELDS, NOTHING } from './header-fields.ts';
import type { Amounts } from './related-sums.ts';

const FEWEST_ROWS = 3;
/** In a row with 1 piece, price and sum are the same. */
const FEWEST_COUNTED = 2;
const MOST_FAILED = 2;
const SHARE = 0.7;
const MAX_SUMS = 8;

/** In cents, of which the price may have lost half of one. */
export const isProduct = (price: number, count: number, sum: number): boolean =>
  Math.abs(sum) >= 100 &&
  Math.abs(price * count - sum) <= Math.min(1 + Math.abs(count) / 2, Math.abs(sum) / 200);

/** Gives them that field. `table` lies below the header. */
export function addPricedCounts({ headers, fields }: SheetRegion, table: readonly Amounts[]): void {
  const sums = Object.keys(fields)
    .map(Number)
    .filter((col) => fields[col] === '金额')
    .slice(0, MAX_SUMS);
  const counts = Object.keys(headers)
    .map(Number)
    .filter((col) => isCountHeader(headers[col].at(-1)));
  if (sums.length === 0 || counts.length === 0) return;
  const numbers = new Set(table.flatMap((amounts) => [...amounts.keys()]));
  // 单位, over the prices that stand one column too far to the left, names firms elsewhere.
  const isOpen = (col: number) => isSilent(fields[col] ?? NOTHING) || NAME_FIELDS.includes(fields[col]);
  const open = [...numbers].filter((col) => isOpen(col) && !isCountHeader(headers[col]?.at(-1)));
  for (const col of open)
    if (counts.some((count) => sums.some((sum) => makesSums(table, col, count, sum)))) fields[col] = '金额';
}

function makesSums(table: readonly Amounts[], col: number, countCol: number, sumCol: number): boolean {
  let [fitting, counted, failed] = [0, 0, 0];
  for (const amounts of table) {
    const [own = 0, sum = 0] = [amounts.get(col), amounts.get(sumCol)];
    const count = (amounts.get(countCol) ?? 0) / 100;
    if (own === 0 || sum === 0 || count === 0) continue;
    if (isProduct(own, count, sum) || isProduct(sum, count, own)) {
      fitting += 1;
      if (count !== 1) counted += 1;
    } else if (++failed > MOST_FAILED && fitting < failed) return false;
  }
  return fitting >= FEWEST_ROWS && counted >= FEWEST_COUNTED && fitting >= SHARE * (fitting + failed);
}
