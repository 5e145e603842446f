// Tables that are drawn with ruled lines. A block that knows its cell is not joined with the text of the next one.
import { overlapFinder } from '#main/engine/text/overlap-finder.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { areaOf, bottomOf, boundingBoxOfBoxes, intersectionOf, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import { groupBy } from '#shared/group-by.ts';
import type { PdfMatrix } from '#shared/pdf/page-geometry.ts';
import type { VectorTableCell } from '#shared/pdf/source-page.ts';
import type { PdfLibrary, PdfPage } from '../library/pdf-library.ts';
import { clusterCoordinates, findGridCells, nearestIndex } from './grid-cells.ts';
import { levelled, type Tilt } from './picture-lines.ts';
import { type RuleLine, readRuleLines } from './rule-lines.ts';

/** A larger rectangle is a frame around the page. */
const MAX_PAGE_SHARE = 0.98;
const PAGE_SLACK = 2;
const EDGE_TOLERANCE = 1.75;
const MIN_COMMON_EDGE = 2;
const MIN_CELLS = 4;
const MIN_BOUNDARIES = 3;
/** One within the other: the page may have a double border, and a chapter one of its own. */
const MAX_FRAMES = 4;
const CELL_SLACK = 1.5;
const MIN_WIDTH_COVERAGE = 0.8;
const MIN_HEIGHT_COVERAGE = 0.55;

export type VectorTableHint = Required<VectorTableCell>;

/** The cells of each table on the page. */
export async function readRuledTables(page: PdfPage, { OPS }: Pick<PdfLibrary, 'OPS'>): Promise<Rect[][]> {
  const viewport = page.getViewport({ scale: 1 });
  return tablesOfLines(
    readRuleLines(await page.getOperatorList(), OPS, viewport.transform as PdfMatrix),
    viewport,
  );
}

/** Also those within a border around the page, in the body of a form or in a cell of another table. */
export function tablesOfLines(lines: readonly RuleLine[], pageSize: Size, framesLeft = MAX_FRAMES): Rect[][] {
  const cells = findGridCells(lines);
  // Each cell has a corner of its own in the grid, so there are no duplicates to remove.
  const groups = connectedGroups(cells.filter((cell) => fitsPage(cell, pageSize)));
  if (framesLeft === 0) return groups;
  const linesBeside = overlapFinder(lines, heightOfLine);
  // The lines beside a cell are those of its whole row, and few rows have any within.
  const rows = groupBy(cells, ({ y, height }) => `${y}:${height}`);
  const within = [...rows.values()].flatMap((row) => {
    const bounds = boundingBoxOfBoxes(row);
    const inRow = linesBeside(heightOf(bounds)).filter((line) => isWithin(line, bounds));
    if (!inRow.some(({ horizontal }) => horizontal)) return [];
    return row.flatMap((frame) => {
      const inner = inRow.filter((line) => isWithin(line, frame));
      return inner.length > 0
        ? tablesOfLines([...inner, ...sharedSides(inner, frame)], pageSize, framesLeft - 1)
        : [];
    });
  });
  return [...groups, ...within];
}

/** A frame or a row of boxes is none. */
export function isTable(cells: Rect[]): boolean {
  const { xs, ys } = withBoundaries(cells);
  return cells.length >= MIN_CELLS && Math.min(xs.length, ys.length) >= MIN_BOUNDARIES;
}

/** The sides of the frame are not within it. */
function isWithin({ horizontal, fixed, start, end }: RuleLine, frame: Rect): boolean {
  const across = [frame.x, rightOf(frame)];
  const down = [frame.y, bottomOf(frame)];
  const [[near, far], [first, last]] = horizontal ? [down, across] : [across, down];
  return (
    fixed > near + EDGE_TOLERANCE &&
    fixed < far - EDGE_TOLERANCE &&
    start >= first - EDGE_TOLERANCE &&
    end <= last + EDGE_TOLERANCE
  );
}

/** What begins at the top of a cell, without a text before it, has the side of that cell for a border of its own. */
function sharedSides(lines: readonly RuleLine[], frame: Rect): RuleLine[] {
  const ends = lines.map(({ horizontal, fixed, start, end }) =>
    horizontal
      ? { x: start, y: fixed, width: end - start, height: 0 }
      : { x: fixed, y: start, width: 0, height: end - start },
  );
  const { x, y, width, height } = boundingBoxOfBoxes(ends);
  const across = { horizontal: true, start: x, end: x + width };
  const down = { horizontal: false, start: y, end: y + height };
  const sides = [
    { ...across, fixed: y, side: frame.y },
    { ...across, fixed: y + height, side: bottomOf(frame) },
    { ...down, fixed: x, side: frame.x },
    { ...down, fixed: x + width, side: rightOf(frame) },
  ];
  return sides.filter(({ fixed, side }) => Math.abs(fixed - side) <= EDGE_TOLERANCE);
}

function describeRuledTables(tables: readonly Rect[][], firstTableId = 0): VectorTableHint[] {
  return tables
    .filter(isTable)
    .map(withBoundaries)
    .flatMap((table, index) => describeTable(table, firstTableId + index));
}

export async function extractVectorTableHints(
  page: PdfPage,
  library: Pick<PdfLibrary, 'OPS'>,
): Promise<VectorTableHint[]> {
  return describeRuledTables(await readRuledTables(page, library));
}

function fitsPage(cell: Rect, { width, height }: Size): boolean {
  return (
    cell.width <= MAX_PAGE_SHARE * width &&
    cell.height <= MAX_PAGE_SHARE * height &&
    Math.min(cell.x, cell.y, width - rightOf(cell), height - bottomOf(cell)) >= -PAGE_SLACK
  );
}

function cellsTouch(a: Rect, b: Rect): boolean {
  const commonWidth = Math.min(rightOf(a), rightOf(b)) - Math.max(a.x, b.x);
  const commonHeight = Math.min(bottomOf(a), bottomOf(b)) - Math.max(a.y, b.y);
  const meet = (common: number) => Math.abs(common) <= EDGE_TOLERANCE || common > MIN_COMMON_EDGE;
  return (
    (commonHeight > MIN_COMMON_EDGE && meet(commonWidth)) ||
    (commonWidth > MIN_COMMON_EDGE && meet(commonHeight))
  );
}

function connectedGroups(cells: readonly Rect[]): Rect[][] {
  const cellsBeside = overlapFinder(cells, heightOf);
  const remaining = new Set(cells);
  const groups: Rect[][] = [];
  for (const first of remaining) {
    remaining.delete(first);
    const group = [first];
    for (const member of group) {
      for (const other of cellsBeside(heightOf(member))) {
        if (!remaining.has(other) || !cellsTouch(member, other)) continue;
        remaining.delete(other);
        group.push(other);
      }
    }
    groups.push(group);
  }
  return groups;
}

/** With what may lie between two cells that touch, or a cell and its text. */
function heightOf(box: Rect): TextSpan {
  return { start: box.y - EDGE_TOLERANCE, end: bottomOf(box) + EDGE_TOLERANCE };
}

function heightOfLine({ horizontal, fixed, start, end }: RuleLine): TextSpan {
  return horizontal ? { start: fixed, end: fixed + EDGE_TOLERANCE } : { start, end };
}

function withBoundaries(cells: Rect[]) {
  const xs = clusterCoordinates(cells.flatMap((cell) => [cell.x, rightOf(cell)]));
  const ys = clusterCoordinates(cells.flatMap((cell) => [cell.y, bottomOf(cell)]));
  return { cells, xs, ys };
}

function describeTable(
  { cells, xs, ys }: ReturnType<typeof withBoundaries>,
  tableId: number,
): VectorTableHint[] {
  const table = {
    tableId,
    rowCount: ys.length - 1,
    colCount: xs.length - 1,
    tableBBox: boundingBoxOfBoxes(cells),
  };
  return cells.map((bbox) => {
    const [colIndex, colSpan] = indexAndSpan(xs, bbox.x, rightOf(bbox));
    const [rowIndex, rowSpan] = indexAndSpan(ys, bbox.y, bottomOf(bbox));
    return { ...table, rowIndex, colIndex, rowSpan, colSpan, bbox };
  });
}

function indexAndSpan(boundaries: number[], from: number, to: number): [index: number, span: number] {
  const index = Math.min(boundaries.length - 2, nearestIndex(boundaries, from));
  return [index, Math.max(1, nearestIndex(boundaries, to) - index)];
}

/** The cell that holds most of the block; of two such, or of a cell and one within it, the smaller. */
export function pickVectorTableCell(
  block: Rect,
  hints: readonly VectorTableHint[],
): VectorTableHint | undefined {
  let best: { hint: VectorTableHint; area: number } | undefined;
  for (const hint of hints) {
    const { x, y, width, height } = hint.bbox;
    const common = intersectionOf(block, {
      x: x - CELL_SLACK,
      y: y - CELL_SLACK,
      width: width + 2 * CELL_SLACK,
      height: height + 2 * CELL_SLACK,
    });
    if (!common || common.width / Math.max(1, block.width) < MIN_WIDTH_COVERAGE) continue;
    if (common.height / Math.max(1, block.height) < MIN_HEIGHT_COVERAGE) continue;
    const area = areaOf(common);
    const isSmaller = best && areaOf(hint.bbox) < areaOf(best.hint.bbox);
    const isNested = best && hint.tableId !== best.hint.tableId;
    const isBetter = best && (isNested || area === best.area ? isSmaller : area > best.area);
    if (!best || isBetter) best = { hint, area };
  }
  return best?.hint;
}

/** The cell that a block stands in. The tables of a scan that lies askew are described as if it were level. */
export function ruledCellFinder(
  tables: readonly Rect[][],
  tilt: Tilt = { slope: 0, centre: [0, 0] },
  firstTableId = 0,
): (block: Rect) => VectorTableHint | undefined {
  const hints = describeRuledTables(tables, firstTableId);
  const back = { ...tilt, slope: -tilt.slope };
  const onPage = new Map(hints.map((hint) => [hint, { ...hint, bbox: levelled(hint.bbox, back) }]));
  const hintsBeside = overlapFinder(hints, ({ bbox }) => heightOf(bbox));
  return (block) => {
    const level = levelled(block, tilt);
    const hint = pickVectorTableCell(level, hintsBeside(heightOf(level)));
    return hint && onPage.get(hint);
  };
}
