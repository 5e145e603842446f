// 班级 | 图书量 | 人数 over three columns: too few of these words are known for a header. That their numbers are counted they tell all the same.
import { countBefore } from '#shared/count-before.ts';
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { isNumber } from './related-sums.ts';

/** So many rows of titles may stand above them. */
const TITLE_ROWS = 3;

/** By column the words of the first row with several cells. `cells` come row by row. */
export function topWordsReader(
  cells: readonly SheetCell[],
): (region: SheetRegion) => ReadonlyMap<number, string> {
  const known = new Map<SheetRegion, ReadonlyMap<number, string>>();
  const read = ({ range: { r1, c1, c2 } }: SheetRegion) => {
    let row: SheetCell[] = [];
    for (let at = countBefore(cells, r1, (cell) => cell.row); cells[at]?.row <= r1 + TITLE_ROWS; at++) {
      const cell = cells[at];
      if (cell.col < c1 || cell.col > c2 || !cell.text.trim()) continue;
      if (cell.row !== row[0]?.row) {
        if (row.length > 1) break;
        row = [];
      }
      row.push(cell);
    }
    return new Map(row.some(isNumber) ? [] : row.map(({ col, text }) => [col, text]));
  };
  return (region) => {
    const words = known.get(region) ?? read(region);
    known.set(region, words);
    return words;
  };
}
