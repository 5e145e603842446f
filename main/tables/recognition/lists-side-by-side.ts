// 日期 | 货款 | 付款 |  | 日期 |  | : a list that goes on beside itself has no headings there, or only some.
import type { SheetCell, SheetRegion } from '#shared/tables/workbook.ts';
import { isSilent } from './header-fields.ts';
import { isNumber } from './related-sums.ts';

const SAMPLE_ROWS = 8;
/** 砖墙 | 1600 beside 项目 | 金额 may be anything. */
const FEWEST_COLUMNS = 3;

/** Gives the right one the fields of the left one, if their columns are alike. `regions` are those of the same rows. */
export function addFieldsFromBeside(
  regions: readonly SheetRegion[],
  rows: ReadonlyMap<number, readonly SheetCell[]>,
): void {
  const cellsOf = new Map<number, ReadonlyMap<number, SheetCell>>();
  const cellAt = (row: number, col: number) => {
    const cells = cellsOf.get(row) ?? new Map(rows.get(row)?.map((cell) => [cell.col, cell]));
    cellsOf.set(row, cells);
    return cells.get(col);
  };
  for (const [index, right] of regions.entries()) {
    const width = right.range.c2 - right.range.c1;
    const left = regions
      .slice(0, index)
      .findLast(
        ({ range, headerRows }) =>
          headerRows.length > 0 && range.c2 < right.range.c1 && range.c2 - range.c1 === width,
      );
    if (!left || width + 1 < FEWEST_COLUMNS) continue;
    const shift = right.range.c1 - left.range.c1;
    const first = (left.headerRows.at(-1) ?? 0) + 1;
    const kinds = (from: number) =>
      Array.from({ length: width + 1 }, (_, at) => {
        const cells = Array.from({ length: SAMPLE_ROWS }, (_, row) => cellAt(first + row, from + at)).filter(
          (cell) => cell !== undefined,
        );
        if (cells.length === 0) return undefined;
        // 库房 | 12 beside 3月1日 | 540 goes on with nothing.
        return cells.every(isNumber)
          ? 'numbers'
          : cells.every(({ text }) => /\d/.test(text))
            ? 'dates'
            : 'words';
      });
    const [own, others] = [kinds(right.range.c1), kinds(left.range.c1)];
    const above = left.headerRows.flatMap((row) => own.map((_, at) => cellAt(row, right.range.c1 + at)));
    const areAlike =
      own.every((kind, at) => kind === others[at]) &&
      above.every((cell) => !cell || left.headers[cell.col - shift]?.includes(cell.text.trim()) === true);
    for (const [key, field] of areAlike ? Object.entries(left.fields) : []) {
      const col = Number(key) + shift;
      if (!right.headers[col] && !right.fields[col] && !isSilent(field)) right.fields[col] = field;
    }
  }
}
