// Selected cells as a list of rectangles.
import { containsExcelCell, excelAddress } from '#shared/tables/cell-address.ts';
import { anyRangeIntersectsRange } from '#shared/tables/cell-ranges.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import type { TableSheet } from '#shared/tables/workbook.ts';

export interface GridPosition {
  row: number;
  col: number;
  /** "row" and "col" are the heads. */
  kind: 'cell' | 'row' | 'col';
}

export interface SheetSelection {
  ranges: CellRange[];
  anchor: GridPosition | null;
}

export const NO_SELECTION: SheetSelection = { ranges: [], anchor: null };

export const cellRangeAt = (row: number, col: number): CellRange => ({ r1: row, r2: row, c1: col, c2: col });

export const rangeText = ({ r1, c1, r2, c2 }: CellRange) => `${excelAddress(r1, c1)}:${excelAddress(r2, c2)}`;

export function unionOf(a: CellRange, b: CellRange): CellRange {
  return {
    r1: Math.min(a.r1, b.r1),
    r2: Math.max(a.r2, b.r2),
    c1: Math.min(a.c1, b.c1),
    c2: Math.max(a.c2, b.c2),
  };
}

/** Merged cells are taken whole: their text stands in the first, wherever the pointer went. */
export function withMerges(range: CellRange, merges: readonly CellRange[]): CellRange {
  return merges.filter((merge) => anyRangeIntersectsRange([range], merge)).reduce(unionOf, range);
}

export const holds = (outer: CellRange, inner: CellRange) =>
  containsExcelCell(outer, inner.r1, inner.c1) && containsExcelCell(outer, inner.r2, inner.c2);

function without(range: CellRange, cut: CellRange): CellRange[] {
  if (!anyRangeIntersectsRange([range], cut)) return [range];
  const band = { ...range, r1: Math.max(range.r1, cut.r1), r2: Math.min(range.r2, cut.r2) };
  return [
    { ...range, r2: cut.r1 - 1 },
    { ...range, r1: cut.r2 + 1 },
    { ...band, c2: cut.c1 - 1 },
    { ...band, c1: cut.c2 + 1 },
  ].filter(({ r1, r2, c1, c2 }) => r1 <= r2 && c1 <= c2);
}

export function updateSheetSelection(
  selection: SheetSelection,
  at: GridPosition,
  { rows, cols, merges }: Pick<TableSheet, 'rows' | 'cols' | 'merges'>,
  { additive = false, extend = false } = {},
): SheetSelection {
  const anchor = extend && selection.anchor?.kind === at.kind ? selection.anchor : at;
  const spanned = unionOf(cellRangeAt(anchor.row, anchor.col), cellRangeAt(at.row, at.col));
  const range = {
    cell: () => withMerges(spanned, merges),
    row: () => ({ ...spanned, c1: 0, c2: cols - 1 }),
    col: () => ({ ...spanned, r1: 0, r2: rows - 1 }),
  }[at.kind]();
  const before = additive ? selection.ranges : [];
  if (!before.some((old) => holds(old, range))) return { ranges: [...before, range], anchor };
  return { ranges: extend ? before : before.flatMap((old) => without(old, range)), anchor };
}
