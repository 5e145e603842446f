// 金额 | 合计 |  | 王 | 李: an empty column may stand between the costs and what each has paid of them. And where the names in front of
// the rows are those over the columns, the table tells who owes whom.
import type { SheetCell } from '#shared/tables/workbook.ts';
import { fieldOfColumn } from './header-fields.ts';
import { isNumber } from './related-sums.ts';
import { isTitleOfCosts, mayBeCount } from './sums-by-rows.ts';

const FEWEST_SHARES = 2;
const FEWEST_DEBTORS = 3;
const OF_DEBTS = /收取|应[收付还给]|欠|借|[转付还]给|转账|AA/;

/** `cells` stand apart in their row. */
export function headsSharesBeside(
  cells: readonly SheetCell[],
  wholeRow: readonly SheetCell[],
  isName: (cell: SheetCell) => boolean,
  below: () => readonly SheetCell[],
): boolean {
  // Nearly every row ends here.
  if (cells.length < FEWEST_SHARES || cells.length === wholeRow.length || !cells.every(isName)) return false;
  if (!wholeRow.some(({ text }) => fieldOfColumn(text) === '金额')) return false;
  const columns = new Set(below().flatMap((cell) => (isNumber(cell) ? cell.col : [])));
  return cells.every(({ col }) => columns.has(col));
}

/** `above`: what the rows above and the titles say. */
export function headsDebts(
  cells: readonly SheetCell[],
  rowsBelow: () => readonly (readonly SheetCell[])[],
  above: () => readonly string[],
): boolean {
  if (cells.length < FEWEST_DEBTORS || cells.some(({ text }) => /\d/.test(text))) return false;
  const names = new Set(cells.map(({ text }) => text.trim()));
  const rows = rowsBelow().slice(0, names.size);
  return (
    names.size === cells.length &&
    rows.filter(([first, ...others]) => first && names.has(first.text.trim()) && others.every(isNumber))
      .length >= FEWEST_DEBTORS &&
    above().some((text) => OF_DEBTS.test(text) || isTitleOfCosts(text))
  );
}

/** 日期 | 二哥 | 林晓舟 | 周青 on a sheet called 工资明细. `titles`: what the rows above and the titles say. */
export function headsPay(
  cells: readonly SheetCell[],
  isName: (cell: SheetCell) => boolean,
  below: () => readonly SheetCell[],
  titles: () => readonly string[],
): boolean {
  const people = new Set(cells.filter(isName).map(({ col }) => col));
  if (people.size < FEWEST_SHARES || 2 * people.size < cells.length) return false;
  const paid = below().filter(({ col }) => people.has(col));
  return (
    new Set(paid.map(({ col }) => col)).size >= FEWEST_SHARES &&
    paid.every(isNumber) &&
    2 * paid.filter(mayBeCount).length < paid.length &&
    titles().some(isTitleOfCosts)
  );
}
