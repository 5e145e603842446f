// 4800 | 元/月 and 租金 | 万元 | 12.5: a unit in a cell of its own says what stands beside it.
import type { SheetCell } from '#shared/tables/workbook.ts';
import { TABLE_NUMERIC_TEXT_PATTERN } from './header-fields.ts';
import { isDate } from './related-sums.ts';
import { isUnitOfSums } from './sums-by-heading.ts';

/** Asked first of every cell */
const MAY_BE_UNIT = /^\s*(?:人民币)?[百千万亿]{0,2}(?:元|[/／每])/;
/** 万/月 */
const WITHOUT_CURRENCY = /^\s*[百千]?[万亿][/／每](?:年|月|日|天|季度?)\s*$/;
/** 1 | 万/月 */
const IN_THOUSANDS = /^\s*(?:人民币)?[百千万亿]/;
const LONGEST = 10;

const isUnit = ({ text }: SheetCell): boolean =>
  text.length <= LONGEST && MAY_BE_UNIT.test(text) && (isUnitOfSums(text) || WITHOUT_CURRENCY.test(text));

const isFigure = (cell: SheetCell | undefined): cell is SheetCell =>
  cell !== undefined &&
  TABLE_NUMERIC_TEXT_PATTERN.test(cell.text) &&
  !/[%％]/.test(cell.display) &&
  !isDate(cell);

/** By the cell whether its unit counts thousands, so that a 1 is a sum too. `cells` come row by row. */
export function sumsWithUnits(cells: readonly SheetCell[]): Map<SheetCell, boolean> {
  const found = new Map<SheetCell, boolean>();
  for (const [index, cell] of cells.entries()) {
    if (!isUnit(cell)) continue;
    const beside = (step: 1 | -1) => {
      const other = cells[index + step];
      return other?.row === cell.row && other.col === cell.col + step ? other : undefined;
    };
    const [left, right] = [beside(-1), beside(1)];
    // 3 | 元 | 15: one of them counts something.
    if (isFigure(left) === isFigure(right)) continue;
    const areLarge = IN_THOUSANDS.test(cell.text);
    if (isFigure(left)) found.set(left, areLarge);
    // 营业收入 | 万元 | 1250 | 1310
    else
      for (let at = index + 1; cells[at]?.row === cell.row && isFigure(cells[at]); at++)
        found.set(cells[at], areLarge);
  }
  return found;
}

/** 13.4 | % */
export function percentagesIn(cells: readonly SheetCell[]): ReadonlySet<SheetCell> {
  const signs = cells.flatMap(({ text }, index) => (/^\s*[%％]\s*$/.test(text) ? index : []));
  const isBefore = (index: number) => {
    const [number, sign] = [cells[index - 1], cells[index]];
    return (
      isFigure(number) &&
      number.row === sign.row &&
      number.col === sign.col - 1 &&
      // 出资额 500000 | 出资比例 %, which nobody has filled in
      Math.abs(Number(number.text.replaceAll(',', ''))) <= 100
    );
  };
  return new Set(signs.filter(isBefore).map((index) => cells[index - 1]));
}
