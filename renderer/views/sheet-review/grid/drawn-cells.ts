// What is drawn for the cells of one pane.
import { entityHighlightPalette } from '#renderer/review/components/entity-colors.ts';
import { containsExcelCell, excelAddress, tableCellKey } from '#shared/tables/cell-address.ts';
import { anyRangeIntersectsRange } from '#shared/tables/cell-ranges.ts';
import { type CellSegment, cellTextSegments, type ExcelSearchHit } from '#shared/tables/cell-search.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import type { SheetCell, TableSheet } from '#shared/tables/workbook.ts';
import type { CellMarks } from '../draft/cell-marks.ts';
import { areaOf } from '../draft/marks.ts';
import type { LineRun, Offsets } from './geometry.ts';
import { cellRangeAt } from './selection.ts';

const LINE_HEIGHT = 1.3;
/** Close lines show the end of a long number, which a single line would cut off. */
const LEAST_LINE_HEIGHT = 1.12;
const PLAIN_FONT_PIXELS = 13;
const PIXELS_PER_POINT = 4 / 3;

export interface DrawnSegment extends CellSegment {
  isHit?: boolean;
}

export interface SheetContent {
  sheet: TableSheet;
  cells: ReadonlyMap<string, SheetCell>;
  marks: CellMarks;
  /** The live picture marks of the sheet. */
  covers: readonly TableEntity[];
  /** Cells that the formula plan names, and those with a search hit, by `tableCellKey`. */
  linked: ReadonlySet<string>;
  found: ReadonlySet<string>;
  currentHit: ExcelSearchHit | undefined;
  isPreview: boolean;
}

export interface PaneLayout {
  rows: LineRun;
  cols: LineRun;
  rowOffsets: Offsets;
  colOffsets: Offsets;
  scale: number;
}

export const windowOf = (rows: LineRun, cols: LineRun): CellRange => ({
  r1: rows.first,
  r2: rows.last,
  c1: cols.first,
  c2: cols.last,
});

/** A merge or a picture may reach beyond the sheet's last line. */
export function boxOf({ r1, r2, c1, c2 }: CellRange, { rows, cols, rowOffsets, colOffsets }: PaneLayout) {
  const at = (offsets: Offsets, line: number) => offsets[Math.min(line, offsets.length - 1)];
  return {
    left: at(colOffsets, c1) - cols.origin,
    top: at(rowOffsets, r1) - rows.origin,
    width: at(colOffsets, c2 + 1) - at(colOffsets, c1),
    height: at(rowOffsets, r2 + 1) - at(rowOffsets, r1),
  };
}

export const boxStyle = (box: ReturnType<typeof boxOf>) =>
  `left:${box.left}px;top:${box.top}px;width:${box.width}px;height:${box.height}px`;

export function markStyle(type: string | undefined) {
  const { background, border, foreground } = entityHighlightPalette(type);
  return { '--mark-fill': background, '--mark-line': border, color: foreground };
}

/** Every cell of a window once, a merged area as one. */
export function areasIn(window: CellRange, merges: readonly CellRange[]): CellRange[] {
  const merged = merges.filter((merge) => anyRangeIntersectsRange([window], merge));
  const areas = [...merged];
  for (let row = window.r1; row <= window.r2; row++) {
    const inRow = merged.filter(({ r1, r2 }) => r1 <= row && row <= r2);
    for (let col = window.c1; col <= window.c2; col++) {
      if (!inRow.some((merge) => containsExcelCell(merge, row, col))) areas.push(cellRangeAt(row, col));
    }
  }
  return areas;
}

function splitAtHit(segments: CellSegment[], hit: Pick<ExcelSearchHit, 'start' | 'end'>): DrawnSegment[] {
  let from = 0;
  return segments.flatMap((segment) => {
    const [start, end] = [Math.max(0, hit.start - from), Math.max(0, hit.end - from)];
    from += segment.text.length;
    return [
      { ...segment, text: segment.text.slice(0, start) },
      { ...segment, text: segment.text.slice(start, end), isHit: true },
      { ...segment, text: segment.text.slice(end) },
    ];
  });
}

function looksOf(
  cell: SheetCell | undefined,
  height: number,
  scale: number,
): Record<string, string | number | undefined> {
  const { fontSize, color, backgroundColor, textAlign, fontWeight, fontStyle } = cell?.css ?? {};
  const pixels = scale * (fontSize ? Number.parseFloat(fontSize) * PIXELS_PER_POINT : PLAIN_FONT_PIXELS);
  const room = (height - 1) / pixels;
  const lines = Math.max(1, Math.floor(room / LEAST_LINE_HEIGHT));
  const isAligned = textAlign && textAlign !== 'general';
  // Text that its author made invisible leaves with the file all the same.
  const isInvisible = color?.toLowerCase() === (backgroundColor?.toLowerCase() ?? '#ffffff');
  return {
    ...(!isInvisible && { color, backgroundColor }),
    fontWeight,
    fontStyle,
    fontSize: `${pixels}px`,
    'text-align': isAligned ? textAlign : cell?.type === 'n' ? 'right' : undefined,
    lineHeight: Math.min(LINE_HEIGHT, Math.max(LEAST_LINE_HEIGHT, room / lines)),
    '--lines': lines,
  };
}

export function drawnCells(content: SheetContent, layout: PaneLayout) {
  const { sheet, currentHit, isPreview } = content;
  const window = windowOf(layout.rows, layout.cols);
  const covers = isPreview
    ? content.covers.map(areaOf).filter((area) => anyRangeIntersectsRange([window], area))
    : [];
  return areasIn(window, sheet.merges).map((area) => {
    const ref = excelAddress(area.r1, area.c1);
    const key = tableCellKey(sheet.id, ref);
    const cell = anyRangeIntersectsRange(covers, area) ? undefined : content.cells.get(ref);
    const marks = content.marks.get(key) ?? [];
    const whole = cell ? cellTextSegments(cell, marks, isPreview) : [];
    const hasHit = currentHit?.sheetId === sheet.id && currentHit.cellRef === ref;
    const segments: DrawnSegment[] = hasHit ? splitAtHit(whole, currentHit) : whole;
    const box = boxOf(area, layout);
    return {
      ref,
      area,
      style: [boxStyle(box), looksOf(cell, box.height, layout.scale)],
      segments: segments.filter(({ text }) => text),
      isMarked: marks.length > 0,
      isFound: content.found.has(key),
      hasFormula: !!cell?.formula,
      isFlagged: marks.length > 0 && (!!cell?.formula || content.linked.has(key)),
    };
  });
}
