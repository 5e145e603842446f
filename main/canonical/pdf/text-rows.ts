// Rows of a page, rebuilt from the positions of its text pieces.
import type { Rect } from '#shared/geometry/boxes.ts';
import { areTwoNumbers, completesNumber, type PositionedText } from '#shared/geometry/text-columns.ts';
import { type SpeltText, type UprightText, uprightColumns } from '#shared/geometry/upright-text.ts';
import type { PdfTextBlock } from '#shared/pdf/source-page.ts';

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

const MIN_ROW_TOLERANCE = 3;
const ROW_TOLERANCE = 0.65;
const MIN_GAP = 3;
const GAP = 0.25;
const TABLE_SPAN = 6;
// 1,000.50: figures of neighbouring cells are read on as one run.
const FIGURE = /^[0-9,，.]*$/;

const centreOf = ({ rect }: PositionedText): number => rect.y + rect.height / 2;
const gapBetween = (left: Rect, right: Rect): number => right.x - (left.x + left.width);

/** The pieces of one page in reading order: column by column, and row by row within each. */
export function* arrangeTextRows<T extends SpeltText>(items: readonly T[]): Generator<ArrangedText<T>> {
  let previous: PositionedText | undefined;
  for (const column of uprightColumns(items)) {
    const rowOf = groupIntoRows(column.sort((a, b) => centreOf(a) - centreOf(b)));
    // Within a row only the way from left to right counts: digits and Chinese differ in height by their fonts.
    for (const { members } of new Set(rowOf.values())) {
      for (const piece of (members as UprightText<T>[]).sort((a, b) => a.rect.x - b.rect.x)) {
        yield { item: piece.item, separator: previous ? separatorBetween(previous, piece, rowOf) : '' };
        previous = piece;
      }
    }
  }
}

/** Joins blocks into the page text, and writes into each block where it stands in that text. */
export function groupPdfTextRows(blocks: readonly PdfTextBlock[]): {
  text: string;
  ranges: { block: PdfTextBlock; start: number; end: number }[];
} {
  const pieces = blocks
    .filter((block) => block.text)
    .map((block) => ({
      text: block.text,
      rect: block,
      characters: block.sourceCharBoxes?.map(({ bbox }) => bbox),
    }));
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

// 91330212MA1XKT8J3N: a code may end in a letter.
const CODE_END = /[0-9A-Za-z]$/;
const CODE_START = /^[0-9A-Za-z]/;
const CELL_LENGTH = 4;
const CELL_GAP = 2;

/**
 * Whether two pieces on one line belong to different columns, where joined they would be one number or one name that
 * no rule knows. A voucher has a cell for each digit of its amount; a phone number and the age beside it are two.
 */
export function standApart(left: string, right: string, gap: number, height: number): boolean {
  if (areTwoNumbers(left, right, gap, height)) return true;
  if (gap <= height) return false;
  if (CODE_END.test(left) && CODE_START.test(right)) return left.length + right.length > 2;
  // A label with its value, or a name that is spread over a line, is read on.
  const areWhole = Math.min(left.length, right.length) >= CELL_LENGTH && !/[:：]$/.test(left);
  return areWhole && gap > CELL_GAP * height;
}

/** Of the height of the text before it. */
const NOTE_MARK_HEIGHT = 0.8;

/** 13862175594¹: joined, the number and the mark of its footnote are one that no rule knows. */
function isNoteMark(previous: PositionedText, next: PositionedText): boolean {
  const isSmaller = next.rect.height <= NOTE_MARK_HEIGHT * previous.rect.height;
  return isSmaller && /[\dXx]$/.test(previous.text) && /^\d{1,3}(?!\d)/.test(next.text);
}

function separatorBetween(
  previous: PositionedText,
  next: PositionedText,
  rowOf: Map<PositionedText, TextRow>,
): string {
  if (completesNumber(previous, next)) return '';
  const row = rowOf.get(next);
  if (rowOf.get(previous) !== row) return '\n';
  const smaller = Math.min(previous.rect.height || 1, next.rect.height || 1);
  const gap = gapBetween(previous.rect, next.rect);
  if (isNoteMark(previous, next) || standApart(previous.text, next.text, gap, smaller)) return ' ';
  if (!row?.tableLike || (FIGURE.test(previous.text) && FIGURE.test(next.text))) return '';
  return gap > Math.max(MIN_GAP, GAP * smaller) ? ' ' : '';
}
