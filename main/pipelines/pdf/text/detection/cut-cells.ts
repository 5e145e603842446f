// The cells of a table row that begins on one page and goes on on the next.
import { goesOnBelow } from '#main/canonical/pdf/text-rows.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { rightOf } from '#shared/geometry/box-math.ts';
import { groupBy } from '#shared/group-by.ts';
import type { PdfSourcePage, PdfTextBlock, VectorTableCell } from '#shared/pdf/source-page.ts';
import { withoutSpace } from '#shared/without-space.ts';

interface PlacedLine {
  page: PdfSourcePage;
  /** In the text of the page. */
  line: TextSpan;
}

const SAME_EDGE = 3;
const ROW_NUMBER = /^\d{1,5}$/;

/** A cell that goes on over a page end has the same edges on both pages. */
export const cellKey = ({ colIndex, bbox }: VectorTableCell): string =>
  [colIndex, ...(bbox ? [bbox.x, rightOf(bbox)].map((edge) => Math.round(edge / SAME_EDGE)) : [])].join(':');

export const blocksOf = ({ page, line }: PlacedLine): PdfTextBlock[] =>
  page.textBlocks.filter(({ textStart = -1, textEnd = -1 }) => textStart < line.end && textEnd > line.start);

/** @param last The last line of a page. @param first The first one of the next. */
export function cutCells(
  last: PlacedLine,
  first: PlacedLine,
): { upper: PdfTextBlock[]; lower: PdfTextBlock[] }[] {
  const rows = rowsAround(last);
  const known = new Set(rows.map(textOf));
  const cells = groupBy(rows.at(-1) ?? [], keyOf);
  // A table may repeat its headings on each page.
  const next = rowsAround(first).find((row) => !known.has(textOf(row))) ?? [];
  const below = next.length > 0 ? groupBy(next, keyOf) : strayCells(first, cells);
  if (hasOwnNumber(next, cells)) return [];
  return [...cells].flatMap(([key, upper]) => {
    const lower = below.get(key);
    return lower && goesOnBelow(upper, lower) ? [{ upper, lower }] : [];
  });
}

/** A single line that a last row leaves on the next page shows no table there, only the edge of its text. */
function strayCells(
  first: PlacedLine,
  above: ReadonlyMap<string, PdfTextBlock[]>,
): Map<string, PdfTextBlock[]> {
  const line = blocksOf(first);
  if (line.some(({ vectorTableCell }) => vectorTableCell)) return new Map();
  const isBelow = (upper: readonly PdfTextBlock[]) =>
    // Running text may begin where the first column does.
    upper[0].vectorTableCell!.colIndex > 0 &&
    Math.abs(Math.min(...upper.map(({ x }) => x)) - line[0].x) <= SAME_EDGE;
  const inCellOf = ([{ vectorTableCell }]: readonly PdfTextBlock[]) =>
    line.map((block) => ({ ...block, vectorTableCell }));
  return new Map(
    [...above].flatMap(([key, upper]) => (isBelow(upper) ? [[key, inCellOf(upper)] as const] : [])),
  );
}

const keyOf = ({ vectorTableCell }: PdfTextBlock): string => cellKey(vectorTableCell!);
const textOf = (row: readonly PdfTextBlock[]): string => withoutSpace(row.map(({ text }) => text).join(''));

/** Of the table in which a line stands. */
function rowsAround(place: PlacedLine): PdfTextBlock[][] {
  const tableId = blocksOf(place)[0]?.vectorTableCell?.tableId;
  if (tableId === undefined) return [];
  const blocks = place.page.textBlocks.filter(({ vectorTableCell: cell }) => cell?.tableId === tableId);
  const rows = groupBy(blocks, ({ vectorTableCell }) => vectorTableCell!.rowIndex);
  return [...rows].sort(([a], [b]) => a - b).map(([, row]) => row);
}

/** 39 in its first cell, behind 38 or below a cell that several rows share: the table goes on with another row. */
function hasOwnNumber(row: readonly PdfTextBlock[], above: ReadonlyMap<string, PdfTextBlock[]>): boolean {
  if (row.length === 0) return false;
  const first = row.filter((block) => keyOf(block) === keyOf(row.reduce((a, b) => (b.x < a.x ? b : a))));
  if (!ROW_NUMBER.test(textOf(first))) return false;
  const upper = above.get(keyOf(first[0]));
  return !upper || !goesOnBelow(upper, first) || Number(textOf(first)) === Number(textOf(upper)) + 1;
}
