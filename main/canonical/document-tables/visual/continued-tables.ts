// A table that goes on over several pages is one table: what heads its columns on the first page heads them on the others, too.
import { rightOf } from '#shared/geometry/box-math.ts';
import { groupBy } from '#shared/group-by.ts';
import { tablesIn } from '../judged-columns.ts';
import { tableGrids } from '../table-grid.ts';
import type { VisualTableCell, VisualTableRegion } from './visual-table-records.ts';

/** A part of a table that a later page may go on with. */
export interface TablePart {
  region: VisualTableRegion;
  /** From earlier pages, in rows below 0. */
  headings: readonly VisualTableCell[];
}

/** So many rows of a part show what heads it, and as many at its end whether another list has begun there. */
const ROWS_ASKED = 40;
/** Further down may stand the headings of another table. */
const ROWS_BELOW = 3;
const FEWEST_SHARED = 2;
/** A row that stands alone may be anything else. */
const FEWEST_IN_ROW = 3;
/** Of the columns of the lower part. */
const LEAST_SHARED = 0.8;

const SAME_EDGE = 2;
/** Of the narrower column: borders stand a little elsewhere on each page. */
const LEAST_OVERLAP = 0.2;

/** 2023-05-27, 13634196617 */
const LONG_NUMBER = /\d[\d.-]{5}/;

interface Stretch {
  left: number;
  right: number;
}

interface Extent extends Stretch {
  colIndex: number;
  hasValues: boolean;
}

const share = (one: Stretch, other: Stretch): number =>
  (Math.min(one.right, other.right) - Math.max(one.left, other.left)) /
  Math.min(one.right - one.left, other.right - other.left);

/** A title over several columns stands in one of them, and may begin further left. */
function leftOf(cells: readonly VisualTableCell[]): number {
  const lefts = cells.map(({ bbox }) => bbox.x).sort((a, b) => a - b);
  return lefts[lefts.length > 2 ? 1 : 0];
}

/** Where the columns stand, told by the cells that keep to one each. */
function columnsOf({ cells }: VisualTableRegion): Extent[] {
  const columns = [...groupBy(cells, ({ colIndex }) => colIndex)]
    .map(([colIndex, own]) => ({ colIndex, own, left: leftOf(own) }))
    .sort((a, b) => a.left - b.left);
  return columns.map(({ colIndex, own, left }, index) => {
    const end = columns[index + 1]?.left ?? Number.POSITIVE_INFINITY;
    const ends = own.map(({ bbox }) => rightOf(bbox)).filter((right) => right <= end + SAME_EDGE);
    const hasValues = own.some(({ text }) => /\d/.test(text));
    return { colIndex, hasValues, left, right: ends.length > 0 ? Math.min(end, Math.max(...ends)) : end };
  });
}

/** For each column of the upper part that of the lower one; nothing where their columns stand elsewhere. */
function sharedColumns(
  above: VisualTableRegion,
  below: VisualTableRegion,
): ReadonlyMap<number, number> | undefined {
  if (above.source !== below.source) return undefined;
  const [upper, lower] = [columnsOf(above), columnsOf(below)];
  const shared = new Map<number, number>();
  const taken = new Set<Extent>();
  for (const [index, { colIndex, hasValues, left, right }] of upper.entries()) {
    const touched = lower.filter((other) => share({ left, right }, other) > LEAST_OVERLAP);
    // Where a page ends below the headings, these may end before the sums of their columns begin.
    const end = upper[index + 1]?.left ?? Number.POSITIVE_INFINITY;
    const own =
      touched[0] ??
      (hasValues
        ? undefined
        : lower.find((other) => other.left + SAME_EDGE >= right && other.right <= end + SAME_EDGE));
    if (!own) continue;
    if (touched.length > 1 || taken.has(own)) return undefined;
    taken.add(own);
    shared.set(colIndex, own.colIndex);
  }
  // The head of a form above the list may have more columns.
  const isSame =
    shared.size >= FEWEST_SHARED &&
    shared.size >= LEAST_SHARED * lower.length &&
    2 * shared.size >= upper.length;
  return isSame ? shared : undefined;
}

/** What heads a part of a table on an earlier page, if it goes on with one of those that the page before has left. */
export function headingsAbove(
  region: VisualTableRegion,
  left: readonly TablePart[],
): readonly VisualTableCell[] {
  const before = left.toReversed().flatMap((part) => {
    const columns = sharedColumns(part.region, region);
    return columns ? { part, columns } : [];
  });
  if (before.length === 0 || hasOwnHeadings(region)) return [];
  // The last rows of a page may stand apart from those above them.
  for (const { part, columns } of before) {
    const headings = headingsIn(part, region, columns);
    if (headings.length > 0) return headings;
  }
  return [];
}

/** Another table begins, or the headings are printed again on each page. But 开户行 | 甲支行 | 乙支行 is a row about 甲方 and 乙方. */
function hasOwnHeadings({ cells }: VisualTableRegion): boolean {
  const top = tableGrids(cells.filter(({ rowIndex }) => rowIndex <= ROWS_BELOW))[0]?.cells ?? [];
  if (!tablesIn(top, { byHeadings: true })[0]?.headerRows.includes(0)) return false;
  const [table] = tablesIn(top);
  const first = cells.filter(({ rowIndex }) => rowIndex === 0);
  return (
    table?.headerRows.includes(0) === true &&
    table.labels === undefined &&
    !first.some(({ text }) => LONG_NUMBER.test(text))
  );
}

/** Whether a row that stands alone on its page goes on with a table, or heads one that begins on the next page. */
export function isPartOfTable(
  row: VisualTableRegion,
  left: readonly TablePart[],
  isLastOnPage: boolean,
): boolean {
  if (row.cells.length < FEWEST_IN_ROW) return false;
  // What a row has left to this page belongs to its cells there, and needn't begin in the first column.
  const isRest = left.some(({ region }) => row.bbox.x >= (columnsOf(region)[1]?.left ?? 0));
  if (isRest) return false;
  return (
    headingsAbove(row, left).length > 0 || (isLastOnPage && row.cells.every(({ text }) => !/\d/.test(text)))
  );
}

const textOfRow = (cells: readonly VisualTableCell[], row: number): string =>
  cells.flatMap(({ rowIndex, text }) => (rowIndex === row ? text : [])).join('|');

function headingsIn(
  { region: above, headings }: TablePart,
  region: VisualTableRegion,
  columns: ReadonlyMap<number, number>,
): readonly VisualTableCell[] {
  const rowsAsked = headings.length > 0 ? ROWS_BELOW : ROWS_ASKED;
  // MERCHANT | 商户 is one of a list of words.
  const lastAsked = above.colCount >= FEWEST_IN_ROW ? above.rowCount - ROWS_ASKED : above.rowCount;
  const asked = above.cells.filter(({ rowIndex }) => rowIndex < rowsAsked || rowIndex >= lastAsked);
  const upper = [...headings, ...asked].flatMap((cell) => {
    const colIndex = columns.get(cell.colIndex);
    return colIndex === undefined ? [] : { ...cell, colIndex, tableId: region.tableId };
  });
  if (upper.length === 0) return [];
  const rows = [...new Set(upper.map(({ rowIndex }) => rowIndex))].sort((a, b) => a - b);
  const rowOf = new Map(rows.map((rowIndex, index) => [rowIndex, index]));
  // Payslips have their headings again for each person.
  const isRepeated = textOfRow(upper, rows.at(-1)!) === textOfRow(region.cells, 1);
  const moved = [
    ...upper.map((cell) => ({ ...cell, rowIndex: rowOf.get(cell.rowIndex)! })),
    ...region.cells
      .filter(({ rowIndex }) => rowIndex < (isRepeated ? 1 : ROWS_BELOW))
      .map((cell) => ({ ...cell, rowIndex: cell.rowIndex + rows.length })),
  ];
  const cells = tableGrids(moved)[0]?.cells ?? [];
  const headersOf = (byHeadings: boolean) =>
    tablesIn(cells, { byHeadings }).findLast(
      ({ range }) => range.r1 <= rows.length + 1 && rows.length <= range.r2,
    )?.headerRows ?? [];
  const known = headersOf(true);
  const heads = known.length > 0 ? known : headersOf(false);
  if (heads.some((row) => row >= rows.length)) return [];
  return moved
    .filter(({ rowIndex }) => heads.includes(rowIndex))
    .map((cell) => ({ ...cell, rowIndex: heads.indexOf(cell.rowIndex) - heads.length }));
}
