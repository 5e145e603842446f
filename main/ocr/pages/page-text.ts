// From the recognised items of a page to the text that detection reads, and where each item stands in it.
import { needsLatinOcrSeparator } from '#main/entities/fields/contact-extractors.ts';
import { isWrappedEmail } from '#main/entities/fields/wrapped-email.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { boundingBoxOfBoxes, centreYOf, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { areTwoNumbers } from '#shared/geometry/text-columns.ts';
import { type OcrItem, toOcrRect } from './ocr-items.ts';

/** 1,200.50: an amount that OCR cut in two is one amount still. */
const NUMBER_PIECE = /^[\d,，.]+$/;
/** 13800138000: with the digits of the next cell added, no rule would know a phone, ID or card number. */
const WHOLE_NUMBER = /\d{11}/;

export interface OcrTextRange extends TextSpan {
  itemIndex: number;
}

export interface OcrPageText {
  text: string;
  /** One for each item that has a text, in the order of the items. */
  ranges: OcrTextRange[];
}

interface VisualLine {
  boxes: Rect[];
  centreY: number;
  height: number;
  isTableRow?: boolean;
}

interface Entry {
  itemIndex: number;
  text: string;
  box: Rect | undefined;
  line?: VisualLine;
}

/** The engine's order is kept; the visual lines only decide the separators. */
export function buildScannedPdfOcrPageText(items: readonly OcrItem[]): OcrPageText {
  const entries: Entry[] = items
    .map(({ text, bbox }, itemIndex) => ({ itemIndex, text, box: toOcrRect(bbox) }))
    .filter(({ text }) => text);
  assignLines(entries);
  let text = '';
  const ranges = entries.map((entry, index) => {
    if (index > 0) text += separatorBetween(entries[index - 1], entry);
    const start = text.length;
    text += entry.text;
    return { itemIndex: entry.itemIndex, start, end: text.length };
  });
  return { text, ranges };
}

function assignLines(entries: readonly Entry[]): void {
  const placed = entries
    .filter((entry): entry is Entry & { box: Rect } => entry.box !== undefined)
    .sort((a, b) => {
      const below = centreYOf(a.box) - centreYOf(b.box);
      return Math.abs(below) <= 2 ? a.box.x - b.box.x : below;
    });
  const lines: VisualLine[] = [];
  for (const entry of placed) {
    const { box } = entry;
    const centreY = centreYOf(box);
    let line = lines.find(
      (other) => Math.abs(other.centreY - centreY) <= Math.max(8, 0.65 * Math.min(other.height, box.height)),
    );
    if (!line) {
      line = { boxes: [], centreY, height: box.height };
      lines.push(line);
    }
    const count = line.boxes.push(box);
    line.centreY += (centreY - line.centreY) / count;
    line.height += (box.height - line.height) / count;
    entry.line = line;
  }
  for (const line of lines) line.isTableRow = looksLikeTableRow(line.boxes);
}

function looksLikeTableRow(boxes: readonly Rect[]): boolean {
  if (boxes.length < 3) return false;
  const row = boxes.toSorted((a, b) => a.x - b.x);
  const height = row.map((box) => box.height).sort((a, b) => a - b)[row.length >> 1];
  const gaps = row.filter((box, index) => index > 0 && isCellGap(row[index - 1], box, height));
  return gaps.length >= 2 && boundingBoxOfBoxes(row).width > 6 * height;
}

function isCellGap(left: Rect, right: Rect, height: number): boolean {
  return right.x - rightOf(left) > Math.max(10, 0.25 * height);
}

/** Chinese text gets none, so that a name that wraps stays one name. */
function separatorBetween(previous: Entry, next: Entry): string {
  const isSameLine = previous.line === next.line;
  if (previous.line?.isTableRow || next.line?.isTableRow) {
    if (!isSameLine) return '\n';
    return areTwoCells(previous, next) ? ' ' : '';
  }
  if (!needsLatinOcrSeparator(previous.text, next.text)) return '';
  if (isWrappedEmail({ ...previous, rect: previous.box }, { ...next, rect: next.box })) return '';
  return isSameLine ? ' ' : '\n';
}

function areTwoCells(left: Entry, right: Entry): boolean {
  if (!left.box || !right.box) return true;
  if ([left, right].every(({ text }) => NUMBER_PIECE.test(text) && !WHOLE_NUMBER.test(text))) {
    const gap = right.box.x - rightOf(left.box);
    return areTwoNumbers(left.text, right.text, gap, Math.min(left.box.height, right.box.height));
  }
  // In a dense table the boxes of two cells all but touch.
  if (needsLatinOcrSeparator(left.text, right.text)) return true;
  return isCellGap(left.box, right.box, Math.min(left.box.height, right.box.height));
}
