// 4203550000 and 135810240000 in one column: whose figures reach from nine digits to twelve, it holds no numbers of accounts or telephones.
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';

/** 135810240000 */
const LONG = /^\s*\d{11,14}\s*$/;
/** 4203550000, but also -135810240000 and 135810240000.5, since no number of an account is written so */
const NEARLY_AS_LONG = /^\s*(?:-?[1-9]\d{8,9}(?:\.\d+)?|-\d{11,14}(?:\.\d+)?|\d{11,14}\.\d*[1-9]\d*)\s*$/;
/** Under these stand accounts too, some of ten digits and some of twelve. */
const HAS_ACCOUNTS = /公积金|社保|医保|[养医失工生]\p{Script=Han}{0,2}险/u;
const FEWEST_IN_TABLE = 2;

/** Asked of the long numbers in columns of sums, which few sheets have: only then its cells are looked through, once. */
export function longSumTest(
  cells: readonly SheetCell[],
  regionFinder: () => (cell: SheetCell) => SheetRegion | undefined,
): (cell: SheetCell, region: SheetRegion) => boolean {
  let tables: Map<SheetRegion, number[]> | undefined;
  const columnsWithSums = () => {
    const regionOf = regionFinder();
    const found = new Map<SheetRegion, number[]>();
    for (const cell of cells) {
      const region = regionOf(cell);
      if (region?.fields[cell.col] !== '金额' || !NEARLY_AS_LONG.test(cell.text)) continue;
      const columns = found.get(region) ?? [];
      found.set(region, columns);
      columns.push(cell.col);
    }
    return found;
  };
  return ({ col, text }, region) => {
    if (!LONG.test(text) || HAS_ACCOUNTS.test(region.headers[col]?.at(-1) ?? '')) return false;
    tables ??= columnsWithSums();
    const columns = tables.get(region) ?? [];
    return columns.length >= FEWEST_IN_TABLE || columns.includes(col);
  };
}
