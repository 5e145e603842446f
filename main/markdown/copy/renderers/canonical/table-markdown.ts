// The Markdown of a table whose cells are known.

import { gfmTable, tableCellText } from '#main/markdown/copy/layout/block-texts.ts';
import type { LayoutItem } from '#main/markdown/copy/layout/layout-items.ts';
import { groupLayoutRows, type LayoutRow } from '#main/markdown/copy/layout/layout-rows.ts';
import { isClosed } from '#main/markdown/copy/layout/paragraph-lines.ts';
import {
  joinParagraphText,
  type SensitiveBoundaryIndex,
} from '#main/markdown/copy/layout/sensitive-boundary.ts';
import { startsNewBlock, withLabel } from '#main/markdown/copy/layout/text-tests.ts';
import type {
  StructureLayoutCell,
  StructureLayoutTable,
} from '#main/markdown/copy/records/structure-layout.ts';
import { escapeHtml } from '#shared/escape-html.ts';
import { rightOf } from '#shared/geometry/box-math.ts';

type TextOfCell = (cell: StructureLayoutCell) => string;

/** Shorter lines may well be entries of their own: names, numbers. Borders tell more surely that a line is full. */
const LEAST_WRAPPED_LENGTH = { aligned: 10, ruled: 5 };
const EMPTY_LINES = /\n\s*\n/g;

/**
 * Works in two passes: the right edge of each column is measured over all cells first, since the
 * text of a single cell can't show whether its lines broke off at the column's edge.
 */
export function renderTableBlock(
  { table }: { table: StructureLayoutTable },
  itemsByUnitId: ReadonlyMap<string, LayoutItem>,
  index: SensitiveBoundaryIndex,
): string {
  // Ids without an item are passed over, so a cell may end up empty.
  const itemsOf = ({ unitIds }: StructureLayoutCell) => unitIds.flatMap((id) => itemsByUnitId.get(id) ?? []);
  const columnEnds = new Map<number, number>();
  for (const cell of table.cells) {
    // A merged cell ends where its last column ends: from column 1 with a span of 2, its items
    // count towards column 2.
    const column = lastColumnOf(cell);
    const ends = itemsOf(cell).map(rightOf);
    columnEnds.set(column, Math.max(columnEnds.get(column) ?? 0, ...ends));
  }
  const textOf: TextOfCell = (cell) => {
    const rows = groupLayoutRows(itemsOf(cell), index);
    const text = joinLines(rows, columnEnds.get(lastColumnOf(cell)) ?? 0, index);
    // Runs of blank lines shrink to one line break, so "a", a blank line and "b" become two lines.
    return withLabel(cell.label, text.replace(EMPTY_LINES, '\n'));
  };
  // One merged cell is enough to turn the whole table into HTML.
  const hasSpans = table.cells.some(({ rowSpan, colSpan }) => rowSpan > 1 || colSpan > 1);
  return hasSpans ? htmlTable(table, textOf) : gfmTable(gridOf(table, textOf));
}

const lastColumnOf = ({ colIndex, colSpan }: StructureLayoutCell) => colIndex + colSpan - 1;

/** Each line on its own, except where one broke off at the edge of its column. */
function joinLines(rows: readonly LayoutRow[], columnEnd: number, index: SensitiveBoundaryIndex): string {
  let joined = '';
  for (const [position, row] of rows.entries()) {
    const previous = rows[position - 1];
    if (!previous) joined = row.text;
    else if (isWrapped(previous, row, columnEnd)) joined = joinParagraphText(joined, row.text, index);
    else joined += `\n${row.text}`;
  }
  return joined;
}

function isWrapped({ text, right, height, items }: LayoutRow, next: LayoutRow, columnEnd: number): boolean {
  const border = items[0].vectorTableCell?.bbox;
  const reaches = (edge: number, leastLength: number) => text.length >= leastLength && right >= edge;
  const isFull =
    reaches(columnEnd - 1.2 * height, LEAST_WRAPPED_LENGTH.aligned) ||
    (border !== undefined && reaches(rightOf(border) - 1.5 * height, LEAST_WRAPPED_LENGTH.ruled));
  // The right edge tells something only if every item of the line has a rectangle; otherwise the
  // line break stays.
  return isFull && items.every(({ hasRect }) => hasRect) && !isClosed(text) && !startsNewBlock(next.text);
}

function gridOf({ rowCount, colCount, cells }: StructureLayoutTable, textOf: TextOfCell): string[][] {
  // Every row gets an array of its own, already filled with empty strings, so places without a
  // cell still yield a column.
  const grid = Array.from({ length: rowCount }, () => Array<string>(colCount).fill(''));
  for (const cell of cells) {
    const { rowIndex, colIndex } = cell;
    // Cells that start outside the declared size are left out, and of two cells at the same place
    // the later one stays.
    if (rowIndex < rowCount && colIndex < colCount) grid[rowIndex][colIndex] = tableCellText(textOf(cell));
  }
  return grid;
}

/** Pipe tables know no merged cells. An empty line would end the table, so it stands on one. */
function htmlTable(table: StructureLayoutTable, textOf: TextOfCell): string {
  const rows = Array.from({ length: table.rowCount }, (): StructureLayoutCell[] => []);
  // Rows beyond the declared count don't exist here, so the optional call drops their cells.
  for (const cell of [...table.cells, ...emptyCellsOf(table)]) rows[cell.rowIndex]?.push(cell);
  const lines = rows.map((row) => {
    // The empty cells were appended after the others, and in HTML the order within a row decides
    // the column.
    const ordered = row.sort((a, b) => a.colIndex - b.colIndex);
    return `<tr>${ordered.map((cell) => htmlCell(cell, textOf(cell))).join('')}</tr>`;
  });
  return `<table><tbody>${lines.join('')}</tbody></table>`;
}

/** Texts alone make cells, but readers move a cell to the left where the one before it isn't written. */
function emptyCellsOf({ rowCount, colCount, cells }: StructureLayoutTable): StructureLayoutCell[] {
  const isTaken = Array.from({ length: rowCount }, () => Array<boolean>(colCount).fill(false));
  for (const { rowIndex, colIndex, rowSpan, colSpan } of cells) {
    // Both slice and fill stop at the end of their array, so a span that reaches past the table
    // adds neither rows nor columns.
    for (const row of isTaken.slice(rowIndex, rowIndex + rowSpan))
      row.fill(true, colIndex, colIndex + colSpan);
  }
  // In a table of 2 by 2 with a cell over both columns of row 0 and another at row 1, column 1,
  // only row 1, column 0 gets an empty cell.
  return isTaken.flatMap((row, rowIndex) =>
    row.flatMap((taken, colIndex) =>
      taken ? [] : { rowIndex, colIndex, rowSpan: 1, colSpan: 1, unitIds: [] },
    ),
  );
}

function htmlCell({ rowSpan, colSpan }: StructureLayoutCell, text: string): string {
  const rows = rowSpan > 1 ? ` rowspan="${rowSpan}"` : '';
  const columns = colSpan > 1 ? ` colspan="${colSpan}"` : '';
  // Escaping comes first, or the tags for the line breaks would be escaped as well.
  return `<td${rows}${columns}>${escapeHtml(text).replaceAll('\n', '<br/>')}</td>`;
}
