// 申报 | 审定 | 核减 and 进 | 出 | 结存: what two columns make together is a sum only if they are sums themselves.
import type { SheetRegion } from '#shared/tables/workbook.ts';
import { TOTAL_OF_ANYTHING } from './added-up-sums.ts';
import { isSilent } from './header-fields.ts';
import { isMeasured } from './measured-columns.ts';
import type { Amounts } from './related-sums.ts';

const FEWEST_ROWS = 3;
const MOST_FAILED = 1;
const MAX_COLUMNS = 10;
/** Pieces come and go as well, and what is left of them stands under 结存 too. */
const OF_STOCK = /[出入]库|领[用取料]|发[出料货]|收[货料]|进货|退货|库存|借[出入]|归还|[人件个次天]$/;

/** Whether the amounts of each row make up its sum, or what it differs from the one above. */
function makeUp(table: readonly Amounts[], total: number, one: number, other: number): boolean {
  const found = { ofRow: new Set<number>(), ofChange: new Set<number>() };
  const failed = { ofRow: 0, ofChange: 0 };
  let above: number | undefined;
  for (const amounts of table) {
    const sum = amounts.get(total);
    if (sum === undefined) continue;
    const [first, second] = [amounts.get(one) ?? 0, amounts.get(other) ?? 0];
    const makes = (amount: number) =>
      amount !== 0 && [first - second, first + second].some((made) => Math.abs(made) === Math.abs(amount));
    if (first !== 0 && second !== 0) {
      if (makes(sum)) found.ofRow.add(sum);
      else failed.ofRow += 1;
    }
    if (above !== undefined && (first !== 0 || second !== 0)) {
      if (makes(sum - above)) found.ofChange.add(sum - above);
      else failed.ofChange += 1;
    }
    above = sum;
    if (failed.ofRow > MOST_FAILED && failed.ofChange > MOST_FAILED) return false;
  }
  return (['ofRow', 'ofChange'] as const).some(
    (kind) => found[kind].size >= FEWEST_ROWS && failed[kind] <= MOST_FAILED,
  );
}

/** Gives them that field. `table` lies below the header. */
export function addSumsByDifferences({ headers, fields }: SheetRegion, table: readonly Amounts[]): void {
  const headingOf = (col: number) => headers[col]?.at(-1)?.replace(/\s/g, '') ?? '';
  const open = [...new Set(table.flatMap((amounts) => [...amounts.keys()]))].filter((col) => {
    const heading = headingOf(col);
    return (!fields[col] || isSilent(fields[col])) && !isMeasured(heading) && !OF_STOCK.test(heading);
  });
  if (open.length < 2 || open.length > MAX_COLUMNS) return;
  const totals = Object.keys(fields)
    .map(Number)
    .filter((col) => fields[col] === '金额' && !TOTAL_OF_ANYTHING.test(headingOf(col)))
    .slice(0, MAX_COLUMNS);
  for (const [index, one] of open.entries())
    for (const other of open.slice(index + 1))
      if (totals.some((total) => makeUp(table, total, one, other))) fields[one] = fields[other] = '金额';
}
