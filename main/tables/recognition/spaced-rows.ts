// Some programs end each line of a list twice, and an empty row stands below each filled one. Nothing ends there.
import type { SheetCell, SheetRegion, TableSheet } from '#shared/tables/workbook.ts';

const FEWEST_ROWS = 4;
const SHARE_SPACED = 0.9;

type Sheet = Pick<TableSheet, 'id' | 'cells' | 'merges'>;

interface ClosedUp {
  sheet: Sheet;
  /** Of a row of the sheet. */
  rowOf(row: number): number;
  /** The region where it stands in the sheet. */
  spaced(region: SheetRegion): SheetRegion;
}

const ROWS_TO_LOOK_AT = 20;

/** Other sheets, which may be long, are told by their first rows. */
function beginsSpaced(filled: readonly SheetCell[]): boolean {
  let [rows, apart, last] = [0, 0, filled[0]?.row ?? 0];
  for (const { row } of filled) {
    if (row === last) continue;
    rows++;
    if (row - last === 2) apart++;
    last = row;
    if (rows === ROWS_TO_LOOK_AT) break;
  }
  return 2 * apart >= rows;
}

/** The same list without the empty rows, if it is one. `filled` are its cells that are not blank. */
export function closedUp(sheet: Sheet, filled: readonly SheetCell[]): ClosedUp | undefined {
  if (!beginsSpaced(filled)) return undefined;
  const rows = [...new Set(filled.map(({ row }) => row))].sort((a, b) => a - b);
  const apart = rows.filter((row, index) => row - rows[index - 1] === 2).length;
  if (rows.length < FEWEST_ROWS || apart < SHARE_SPACED * (rows.length - 1)) return undefined;
  const places = new Map(rows.map((row, index) => [row, index]));
  const rowOf = (row: number) =>
    places.get(row) ??
    Math.max(
      0,
      rows.findLastIndex((other) => other < row),
    );
  return {
    sheet: {
      id: sheet.id,
      cells: filled.map((cell) => ({ ...cell, row: rowOf(cell.row) })),
      merges: sheet.merges.map((merge) => ({ ...merge, r1: rowOf(merge.r1), r2: rowOf(merge.r2) })),
    },
    rowOf,
    spaced({ range, headerRows, ...region }) {
      const r1 = rows[range.r1];
      return {
        ...region,
        id: `${sheet.id}:${r1}:${range.c1}`,
        range: { ...range, r1, r2: rows[range.r2] },
        headerRows: headerRows.map((row) => rows[row]),
      };
    },
  };
}
