// The cells of tables as units of the document, each with the labels around it.

import type { DocxStructuredUnit } from '#shared/docx/structured-input.ts';
import { type GridCell, tableGrids } from '../table-grid.ts';
import { type LabelReader, labelReader } from '../table-labels.ts';
import type { TableCell } from './docx-tables.ts';

const MOST_NEARBY_LABELS = 4;
/** Enough to fill the list of any cell, even when its own label and those of its row stand in the column too. */
const COLUMN_LABELS_KEPT = 16;

export function buildTableCellUnits(cells: readonly TableCell[]): DocxStructuredUnit[] {
  const labels = labelReader();
  return tableGrids(cells).flatMap((grid) => {
    const columnLabels = new Map(
      [...grid.columns].map(([index, column]) => [index, distinctLabels(column, labels)]),
    );
    const rowLabels = new Map(
      [...grid.rows].map(([index, row]) => [index, row.filter(({ cell }) => labels.isLabel(cell.text))]),
    );
    return grid.cells.map((gridCell) => {
      const { rowIndex, colIndex } = gridCell.cell;
      return toUnit(gridCell, rowLabels.get(rowIndex)!, columnLabels.get(colIndex)!);
    });
  });
}

/** The first labels of a column, each text at most twice: a cell's own label doesn't count for it, its twin does. */
function distinctLabels(column: readonly GridCell[], labels: LabelReader): GridCell[] {
  const counts = new Map<string, number>();
  const kept: GridCell[] = [];
  for (const cell of column) {
    if (kept.length === COLUMN_LABELS_KEPT) break;
    const count = counts.get(cell.text) ?? 0;
    if (count === 2 || !labels.isLabel(cell.cell.text)) continue;
    counts.set(cell.text, count + 1);
    kept.push(cell);
  }
  return kept;
}

function toUnit(
  gridCell: GridCell,
  rowLabels: readonly GridCell[],
  columnLabels: readonly GridCell[],
): DocxStructuredUnit {
  const { cell, text } = gridCell;
  const { tableId: tableIndex, rowIndex, colIndex, rowSpan, colSpan } = cell;
  const rowHeaderText = rowLabels.findLast((label) => label.cell.colIndex < colIndex)?.text;
  const topLabel = columnLabels[0];
  const colHeaderText = topLabel && topLabel.cell.rowIndex < rowIndex ? topLabel.text : undefined;
  const context: NonNullable<DocxStructuredUnit['context']> = {};
  if (rowHeaderText) context.rowHeaderText = rowHeaderText;
  if (colHeaderText) context.colHeaderText = colHeaderText;
  const nearbyLabels = nearbyLabelsOf(gridCell, rowLabels, columnLabels);
  if (nearbyLabels.length > 0) context.nearbyLabels = nearbyLabels;
  return {
    unitId: `table-${tableIndex}-${rowIndex}-${colIndex}`,
    sourceRegion: 'table',
    kind: 'table_cell',
    text,
    anchorStatus: 'ok',
    structure: { tableIndex, rowIndex, colIndex, rowSpan, colSpan },
    context,
    anchor: { tableIndex, rowIndex, colIndex },
  };
}

function nearbyLabelsOf(gridCell: GridCell, ...lists: (readonly GridCell[])[]): string[] {
  const texts: string[] = [];
  for (const labels of lists) {
    for (const label of labels) {
      if (texts.length === MOST_NEARBY_LABELS) return texts;
      if (label !== gridCell && !texts.includes(label.text)) texts.push(label.text);
    }
  }
  return texts;
}
