// Where a range of a block's text stands when only the box of the whole block is known, which may be a paragraph.
import { isValidRect } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { clamp } from '#shared/numbers.ts';
import type { PdfSourcePage } from '#shared/pdf/source-page.ts';

/** Keeps a range that ends exactly with a line off the next one. */
const EPSILON = 1e-9;
/** How far a box may start outside the page, in page sizes. */
const OUTSIDE = 0.2;
const MAX_PAGE_SHARE = 0.25;

function displayWeight(text: string): number {
  let weight = 0;
  for (const character of text) weight += character > '\u00ff' ? 2 : 1;
  return weight;
}

/** A full-width character is taken as a square. */
function estimateLineCount(text: string, width: number, height: number): number {
  const written = text.split('\n').filter((line) => line.trim()).length;
  if (written > 1) return written;
  if (!(width > 0 && height > 0)) return 1;
  return Math.max(1, Math.round(Math.sqrt((displayWeight(text) * height) / (2 * width))));
}

export function proportionalSubBoxes(block: Rect & { text: string }, from: number, to: number): Rect[] {
  const { text } = block;
  const isRange =
    Number.isInteger(from) && Number.isInteger(to) && from >= 0 && from < to && to <= text.length;
  if (!isRange || !text.slice(from, to).trim() || !isValidRect(block)) return [];
  return text.includes('\n') ? boxesOnWrittenLines(block, from, to) : boxesOnWrappedLines(block, from, to);
}

/** @param left,right As shares of the line. */
function boxOnLine(block: Rect, line: number, lineCount: number, left: number, right: number): Rect {
  const lineHeight = block.height / lineCount;
  return {
    x: block.x + block.width * left,
    y: block.y + line * lineHeight,
    width: Math.max(1, block.width * (right - left)),
    height: Math.max(1, lineHeight),
  };
}

function boxesOnWrittenLines(block: Rect & { text: string }, from: number, to: number): Rect[] {
  const lines = block.text.split('\n');
  let start = 0;
  return lines.flatMap((line, index) => {
    const [first, last] = [Math.max(0, from - start), Math.min(line.length, to - start)];
    start += line.length + 1;
    if (last <= first) return [];
    const share = (offset: number) => displayWeight(line.slice(0, offset)) / displayWeight(line);
    return [boxOnLine(block, index, lines.length, share(first), share(last))];
  });
}

function boxesOnWrappedLines(block: Rect & { text: string }, from: number, to: number): Rect[] {
  const { text } = block;
  const lineCount = estimateLineCount(text, block.width, block.height);
  const capacity = Math.max(1, displayWeight(text) / lineCount);
  const [before, through] = [displayWeight(text.slice(0, from)), displayWeight(text.slice(0, to))];
  const lineOf = (weight: number) => clamp(Math.floor((weight - EPSILON) / capacity), 0, lineCount - 1);
  const boxes: Rect[] = [];
  for (let line = lineOf(before); line <= lineOf(through); line++) {
    const [left, right] = [Math.max(0, before / capacity - line), Math.min(1, through / capacity - line)];
    if (right - left > EPSILON) boxes.push(boxOnLine(block, line, lineCount, left, right));
  }
  return boxes;
}

/** The box brought onto the page, or nothing for one that can't be right. */
export function sanitizePageBox(
  box: Rect,
  { pageWidth, pageHeight }: Pick<PdfSourcePage, 'pageWidth' | 'pageHeight'>,
): Rect | undefined {
  if (!isValidRect(box)) return undefined;
  if (!(pageWidth > 0 && pageHeight > 0)) return box;
  const isFarOff = (start: number, size: number) => start < -OUTSIDE * size || start > (1 + OUTSIDE) * size;
  if (isFarOff(box.x, pageWidth) || isFarOff(box.y, pageHeight)) return undefined;
  const x = clamp(box.x, 0, pageWidth - 1);
  const y = clamp(box.y, 0, pageHeight - 1);
  const width = clamp(box.width, 1, pageWidth - x);
  const height = clamp(box.height, 1, pageHeight - y);
  return width * height > MAX_PAGE_SHARE * Math.max(1, pageWidth * pageHeight)
    ? undefined
    : { x, y, width, height };
}
