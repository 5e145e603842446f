// Where only the values of a list have borders, its headings stand above the first line that is drawn.
import { bottomOf, boundingBoxOfBoxes, rightOf } from '#shared/geometry/box-math.ts';
import { groupBy } from '#shared/group-by.ts';
import { headingRowsOf } from '../judged-columns.ts';
import {
  collapsedText,
  type LayoutToken,
  type PhysicalLine,
  physicalLinesOf,
} from '../layout/layout-tokens.ts';
import type { VisualTableCell, VisualTableRegion } from './visual-table-records.ts';

const MOST_LINES = 3;
const FEWEST_HEADINGS = 2;
/** Of the columns. */
const LEAST_FILLED = 0.7;
/** Lengths are in heights of the text. */
const MAX_GAP = 1;
const SAME_EDGE = 0.3;
/** A title is drawn piece by piece, but without a gap. */
const TOUCHES = 0.1;

interface Column {
  colIndex: number;
  left: number;
  right: number;
}

/** The table with its headings, and the tokens that none holds. */
export function withHeadingLines(
  region: VisualTableRegion,
  others: readonly LayoutToken[],
): { region: VisualTableRegion; others: readonly LayoutToken[] } {
  const rows = headingLinesOf(region, others);
  if (rows.length === 0) return { region, others };
  const cells = [
    ...rows.flat(),
    ...region.cells.map((cell) => ({ ...cell, rowIndex: cell.rowIndex + rows.length })),
  ];
  // 编制单位 | 单位：元 above other headings heads nothing, but 供应商 | 联系人 | 电话 above Supplier | Contact | Tel does.
  const isFull = rows.every((row) => row.length >= LEAST_FILLED * region.colCount);
  const isHeading = headingRowsOf(cells).some((row) => row < rows.length);
  if (!isHeading || (!isFull && headingRowsOf(region.cells).length > 0)) return { region, others };
  const taken = new Set(rows.flat().flatMap(({ tokenIds }) => tokenIds));
  return {
    region: {
      ...region,
      cells,
      rowCount: region.rowCount + rows.length,
      bbox: boundingBoxOfBoxes([region.bbox, ...rows.flat().map(({ bbox }) => bbox)]),
    },
    others: others.filter(({ id }) => !taken.has(id)),
  };
}

function headingLinesOf(region: VisualTableRegion, others: readonly LayoutToken[]): VisualTableCell[][] {
  const { bbox, pageNumber, source } = region;
  const columns = columnsOf(region);
  const above = others.filter(
    (token) =>
      token.pageNumber === pageNumber &&
      token.source === source &&
      bottomOf(token.bbox) <= bbox.y + SAME_EDGE * token.bbox.height &&
      bottomOf(token.bbox) >= bbox.y - (MOST_LINES + 1) * 2 * token.bbox.height,
  );
  if (above.length < FEWEST_HEADINGS) return [];
  const rows: VisualTableCell[][] = [];
  let top = bbox.y;
  for (const line of physicalLinesOf(above).reverse()) {
    const cells = top - bottomOf(line.bbox) <= MAX_GAP * line.height ? cellsOf(line, columns, region) : [];
    if (cells.length < FEWEST_HEADINGS || rows.length === MOST_LINES) break;
    rows.unshift(cells);
    top = line.bbox.y;
  }
  return rows.map((row, rowIndex) => row.map((cell) => ({ ...cell, rowIndex })));
}

function columnsOf({ cells }: VisualTableRegion): Column[] {
  const single = cells.filter(({ colSpan }) => colSpan === 1);
  return [...groupBy(single, ({ colIndex }) => colIndex)].map(([colIndex, [{ bbox }]]) => ({
    colIndex,
    left: bbox.x,
    right: rightOf(bbox),
  }));
}

/** None where a text runs over a border. */
function cellsOf(
  { tokens: all, height }: PhysicalLine,
  columns: readonly Column[],
  { source, tableId, pageNumber, bbox }: VisualTableRegion,
): VisualTableCell[] {
  const slack = SAME_EDGE * height;
  // 签字 heads a column that nobody has filled in.
  const tokens = all.filter(
    (token) =>
      token.bbox.x < bbox.x - slack ||
      columns.some(({ left, right }) => token.bbox.x < right - slack && rightOf(token.bbox) > left + slack),
  );
  const columnOf = ({ bbox }: LayoutToken) =>
    columns.find(({ left, right }) => bbox.x >= left - slack && rightOf(bbox) <= right + slack);
  const runsOn = (token: LayoutToken, index: number) =>
    index > 0 &&
    token.bbox.x - rightOf(tokens[index - 1].bbox) < TOUCHES * height &&
    columnOf(token) !== columnOf(tokens[index - 1]);
  if (tokens.some((token, index) => !columnOf(token) || runsOn(token, index))) return [];
  return [...groupBy(tokens, (token) => columnOf(token)!.colIndex)].map(([colIndex, own]) => ({
    source,
    tableId,
    pageNumber,
    rowIndex: 0,
    colIndex,
    rowSpan: 1,
    colSpan: 1,
    text: own.map(({ text }) => collapsedText(text)).join(''),
    bbox: boundingBoxOfBoxes(own.map(({ bbox }) => bbox)),
    tokenIds: own.map(({ id }) => id),
    structureConfidence: 1,
  }));
}
