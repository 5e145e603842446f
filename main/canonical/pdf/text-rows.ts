// Rows of a page, rebuilt from the positions of its text pieces.
import type { Rect } from '#shared/geometry/boxes.ts';
import type { PdfTextBlock } from '#shared/pdf/source-page.ts';

export interface PositionedText {
  text: string;
  rect: Rect;
}

export interface ArrangedText<T> {
  item: T;
  /** Stands between the previous piece and this one. */
  separator: string;
}

interface TextRow {
  members: PositionedText[];
  centre: number;
  height: number;
  tableLike: boolean;
}

// Centres this close count as one height when the pieces are put in order.
const SAME_HEIGHT = 2;
const MIN_ROW_TOLERANCE = 3;
const ROW_TOLERANCE = 0.65;
const MIN_GAP = 3;
const GAP = 0.25;
const TABLE_SPAN = 6;
// 1,000.50: figures of neighbouring cells are read on as one run.
const FIGURE = /^[0-9,，.]*$/;

const centreOf = ({ rect }: PositionedText): number => rect.y + rect.height / 2;
const gapBetween = (left: Rect, right: Rect): number => right.x - (left.x + left.width);

/** The pieces of one page in reading order, row by row. */
export function* arrangeTextRows<T extends PositionedText>(items: readonly T[]): Generator<ArrangedText<T>> {
  const sorted = [...items].sort((a, b) => {
    const distance = centreOf(a) - centreOf(b);
    return Math.abs(distance) <= SAME_HEIGHT ? a.rect.x - b.rect.x : distance;
  });
  const rowOf = groupIntoRows(sorted);
  let previous: T | undefined;
  for (const item of sorted) {
    yield { item, separator: previous ? separatorBetween(previous, item, rowOf) : '' };
    previous = item;
  }
}

/** Joins blocks into the page text, and writes into each block where it stands in that text. */
export function groupPdfTextRows(blocks: readonly PdfTextBlock[]): {
  text: string;
  ranges: { block: PdfTextBlock; start: number; end: number }[];
} {
  const pieces = blocks.filter((block) => block.text).map((block) => ({ text: block.text, rect: block }));
  let text = '';
  const ranges = Array.from(arrangeTextRows(pieces), ({ item: { rect: block }, separator }) => {
    text += separator + block.text;
    block.textStart = text.length - block.text.length;
    block.textEnd = text.length;
    return { block, start: block.textStart, end: block.textEnd };
  });
  return { text, ranges };
}

function groupIntoRows(sorted: readonly PositionedText[]): Map<PositionedText, TextRow> {
  const rows: TextRow[] = [];
  const rowOf = new Map<PositionedText, TextRow>();
  for (const item of sorted) {
    const centre = centreOf(item);
    const { height } = item.rect;
    let row = rows.find(
      (candidate) =>
        Math.abs(candidate.centre - centre) <=
        Math.max(MIN_ROW_TOLERANCE, ROW_TOLERANCE * Math.min(candidate.height, height)),
    );
    if (row) {
      row.members.push(item);
      row.centre += (centre - row.centre) / row.members.length;
      row.height += (height - row.height) / row.members.length;
    } else {
      row = { members: [item], centre, height, tableLike: false };
      rows.push(row);
    }
    rowOf.set(item, row);
  }
  for (const row of rows) row.tableLike = isTableLike(row);
  return rowOf;
}

function isTableLike(row: TextRow): boolean {
  if (row.members.length < 3) return false;
  const boxes = row.members.map((member) => member.rect).sort((a, b) => a.x - b.x);
  const heights = boxes.map((box) => box.height).sort((a, b) => a - b);
  const typical = heights[Math.floor(heights.length / 2)] || row.height || 1;
  const span = Math.max(...boxes.map((box) => box.x + box.width)) - boxes[0].x;
  const gaps = boxes.filter(
    (box, index) => index > 0 && gapBetween(boxes[index - 1], box) > Math.max(MIN_GAP, GAP * typical),
  );
  return span > TABLE_SPAN * typical && gaps.length >= 2;
}

function separatorBetween(
  previous: PositionedText,
  next: PositionedText,
  rowOf: Map<PositionedText, TextRow>,
): string {
  const row = rowOf.get(next);
  if (rowOf.get(previous) !== row) return '\n';
  if (!row?.tableLike || (FIGURE.test(previous.text) && FIGURE.test(next.text))) return '';
  const smaller = Math.min(previous.rect.height || 1, next.rect.height || 1);
  return gapBetween(previous.rect, next.rect) > Math.max(MIN_GAP, GAP * smaller) ? ' ' : '';
}
