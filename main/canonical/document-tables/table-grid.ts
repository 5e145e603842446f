import { oncePer } from '#main/base/lazily.ts';
import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import { countBefore } from '#shared/count-before.ts';
import { groupBy } from '#shared/group-by.ts';
import { withoutSpace } from '#shared/without-space.ts';
import type { TableCell } from './word/docx-tables.ts';

/** A cell with the forms of its text that nearly every test needs. */
export interface GridCell {
  cell: TableCell;
  /** In comparison form, trimmed. */
  text: string;
  /** The same without white space. */
  compact: string;
}

/** The cells of one table by row and by column, so that a question about one cell never goes through all of them. */
export interface TableGrid {
  tableId: number;
  /** In the order of the cell list. */
  cells: readonly GridCell[];
  /** Those that stand in an earlier part of the table. They head its columns and rows here, too, but are no cells of this part. */
  headings: readonly GridCell[];
  /** In the order in which the rows first occur; the cells of a row are ordered by column. */
  rows: ReadonlyMap<number, readonly GridCell[]>;
  rowIndexes: readonly number[];
  /** The cells of a column are ordered by row. */
  columns: ReadonlyMap<number, readonly GridCell[]>;
}

export function compactCellText(text: string): string {
  return withoutSpace(normalizeForMatch(text));
}

function gridCell(cell: TableCell): GridCell {
  const text = normalizeForMatch(cell.text).trim();
  return { cell, text, compact: withoutSpace(text) };
}

/** Several passes read the same list of cells. Cells without text, as Markdown has them, say nothing. */
export const tableGrids = oncePer((cells: readonly TableCell[]): TableGrid[] => {
  const filled = cells.map(gridCell).filter(({ text }) => text !== '');
  return [...groupBy(filled, ({ cell }) => cell.tableId)].map(([tableId, gridCells]) => {
    const headings = gridCells[0].cell.headingsAbove?.map(gridCell) ?? [];
    const all = headings.length > 0 ? [...headings, ...gridCells] : gridCells;
    const rows = groupBy(all, ({ cell }) => cell.rowIndex);
    const columns = groupBy(all, ({ cell }) => cell.colIndex);
    for (const row of rows.values()) row.sort((a, b) => a.cell.colIndex - b.cell.colIndex);
    for (const column of columns.values()) column.sort((a, b) => a.cell.rowIndex - b.cell.rowIndex);
    const rowIndexes = [...rows.keys()].sort((a, b) => a - b);
    return { tableId, cells: gridCells, headings, rows, rowIndexes, columns };
  });
});

const rowOf = ({ cell }: GridCell) => cell.rowIndex;

/** The nearest cell above a row among cells of one column. */
export function nearestAbove(column: readonly GridCell[] = [], rowIndex: number): GridCell | undefined {
  return column[countBefore(column, rowIndex, rowOf) - 1];
}

/** The nearest cell to the left that the test accepts. */
export function nearestLeft(
  grid: TableGrid,
  { rowIndex, colIndex }: TableCell,
  accepts: (cell: GridCell) => boolean,
): GridCell | undefined {
  return grid.rows.get(rowIndex)?.findLast((other) => other.cell.colIndex < colIndex && accepts(other));
}
