// The text of one page with the place of each character, in page units. Selecting, searching and locating all
// read it, so they agree with one another at every zoom and rotation.
import { searchFormOf } from '#renderer/review/pages/search/find-hits.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { NAME_DOTS } from '#shared/entities/spelling.ts';
import {
  boundsOfPoints,
  cornersOf,
  holdsCentre,
  horizontalOverlapRatio,
  intersectionOf,
  isValidRect,
  scaleRect,
  unionRect,
  verticalOverlapRatio,
} from '#shared/geometry/box-math.ts';
import type { PlacedBox, Rect, Size } from '#shared/geometry/boxes.ts';
import { isWideChar } from '#shared/geometry/char-ranges.ts';
import { type OcrPage, readingDirectionOf } from '#shared/ocr-page.ts';
import { garbledShare } from '#shared/pdf/garbled-text.ts';
import { ascentOf, inkReachOf } from '#shared/pdf/ink-reach.ts';
import {
  applyTransform,
  multiplyPdfMatrices,
  type PdfMatrix,
  readTransform6,
} from '#shared/pdf/page-geometry.ts';
import { withoutRadicals } from '#shared/pdf/radicals.ts';
import type { PdfTextContentItem } from '#shared/pdf/text-item-roles.ts';

/** Quotation marks, dashes and dots that are as wide as a character in Chinese text. */
const WIDE_IN_CHINESE = /[‘’“”—…·×]/;
/** In one font a third as wide as a character, in the next as wide: nothing else in 约翰·史密斯 tells which. */
const OF_ANY_WIDTH = new RegExp(`\\p{L}[${NAME_DOTS}]\\p{L}`, 'u');
const FIXED_PITCH = 'monospace';
const LEAST_SHARE = 0.4;

export interface TextPiece {
  text: string;
  /** Its offset in the page's text. */
  start: number;
  /** Maps the unit square onto the piece: x along its line, y from its top to its bottom. */
  matrix: PdfMatrix;
  /** Where each code unit starts and the last one ends, from 0 to 1. */
  edges: number[];
  fontFamily: string;
  /** Of a text that was drawn: how much of the unit square lies below its baseline. */
  descent?: number;
  /** Where a stretch of it is printed, when the piece itself lies unseen over a scan. */
  printAt?(from: number, to: number): Rect | undefined;
}

export interface PageText {
  pageNumber: number;
  size: Size;
  source: 'text' | 'ocr';
  text: string;
  pieces: TextPiece[];
}

/** The width of a text in em. */
export type MeasureText = (text: string, fontFamily: string) => number;
type FontStyles = Record<
  string,
  { ascent?: number; descent?: number; fontFamily?: string; vertical?: boolean }
>;

/** Whether the width of a whole text leaves in doubt where its characters stand. */
export const needsMeasuring = (text: string): boolean => OF_ANY_WIDTH.test(text);

export const looksGarbled = (text: string): boolean =>
  text.replace(/\s/g, '').length >= 40 && garbledShare(text) >= 0.06;

/**
 * Only the width of the whole is known. Latin letters are half or a whole character wide in a Chinese font and of
 * many widths in others: the reading that comes nearest to the known width holds.
 */
function spacingOf(text: string, ems: number, family: string, measure: MeasureText) {
  const characters = [...text];
  const isChinese = characters.some(isWideChar);
  const isWide = (character: string) =>
    isWideChar(character) || (isChinese && WIDE_IN_CHINESE.test(character));
  const readingOf = (fontFamily: string, narrow: (character: string) => number) => {
    const widths = characters.map((character) => (isWide(character) ? 1 : narrow(character)));
    return { fontFamily, widths, total: widths.reduce((sum, width) => sum + width, 0) };
  };
  const [{ fontFamily, widths, total }] = [
    readingOf(FIXED_PITCH, () => 0.5),
    readingOf(FIXED_PITCH, () => 1),
    readingOf(family, (character) => measure(character, family)),
  ].sort((a, b) => Math.abs(a.total - ems) - Math.abs(b.total - ems));
  // A line is spread to fill its column, never squeezed: what it lacks, its narrow characters lack.
  const wide = characters.filter(isWide).length;
  const share = (ems - wide) / (total - wide);
  const narrowing = wide > 0 && share > LEAST_SHARE && share < 1 ? share : 1;
  const edges = [0];
  let passed = 0;
  characters.forEach((character, index) => {
    passed += widths[index] * (isWide(character) ? 1 : narrowing);
    for (let unit = 0; unit < character.length; unit++) edges.push(passed);
  });
  return { edges: edges.map((edge) => edge / (passed || 1)), fontFamily };
}

function edgesOf(text: string, advances: readonly number[]): number[] | undefined {
  const characters = [...text];
  const total = advances.reduce((sum, advance) => sum + advance, 0);
  if (characters.length !== advances.length || total <= 0) return undefined;
  let passed = 0;
  const ends = characters.flatMap((character, index) => {
    passed += advances[index];
    return Array<number>(character.length).fill(passed / total);
  });
  return [0, ...ends];
}

function joined(pieces: Omit<TextPiece, 'start'>[]): Pick<PageText, 'text' | 'pieces'> {
  let text = '';
  const placed = pieces.map((piece) => {
    const start = text.length;
    text += piece.text;
    return { ...piece, start };
  });
  return { text, pieces: placed };
}

export function nativePageText(
  pageNumber: number,
  page: Size & { transform?: readonly number[] },
  content: { items: (PdfTextContentItem & { advances?: readonly number[] })[]; styles: FontStyles },
  measure: MeasureText,
): PageText {
  const toPage = readTransform6(page.transform);
  const pieces = content.items.flatMap((item) => {
    const { str, transform, width = 0, height = 0, fontName = '' } = item;
    const text = str && withoutRadicals(str);
    const own = readTransform6(transform);
    if (!text || !own || !toPage) return [];
    const [a, b, c, d, e, f] = multiplyPdfMatrices(toPage, own);
    const style = content.styles[fontName] ?? {};
    // The item's size is in user space; its matrix holds the size of the font once more.
    const ems = style.vertical ? height / Math.hypot(own[2], own[3]) : width / Math.hypot(own[0], own[1]);
    const ascent = ascentOf(text, style);
    const matrix: PdfMatrix = style.vertical
      ? [-c * ems, -d * ems, -a, -b, e + a / 2, f + b / 2]
      : [a * ems, b * ems, -c, -d, e + c * ascent, f + d * ascent];
    if (!matrix.every(Number.isFinite)) return [];
    const { edges, fontFamily } = spacingOf(text, ems, style.fontFamily ?? 'sans-serif', measure);
    return {
      ...{ text, matrix, fontFamily },
      edges: (item.advances && edgesOf(text, item.advances)) ?? edges,
      ...(!style.vertical && { descent: 1 - ascent }),
    };
  });
  return { pageNumber, size: { width: page.width, height: page.height }, source: 'text', ...joined(pieces) };
}

export function ocrPageText(read: OcrPage, size: Size, measure: MeasureText): PageText {
  const pieces = read.lines.flatMap((line) => {
    const { text, bbox } = line;
    if (!text.trim() || !isValidRect(bbox) || !read.pageWidth || !read.pageHeight) return [];
    const { x, y, width, height } = scaleRect(
      bbox,
      size.width / read.pageWidth,
      size.height / read.pageHeight,
    );
    const [across, down] = readingDirectionOf(line);
    const [a, b, c, d] = [across * width, down * height, -down * width, across * height];
    const matrix: PdfMatrix = [a, b, c, d, x - Math.min(0, a + c), y - Math.min(0, b + d)];
    const ems = down === 0 ? width / height : height / width;
    return { text, matrix, ...spacingOf(text, ems, 'sans-serif', measure) };
  });
  return { pageNumber: read.pageNumber, size, source: 'ocr', ...joined(pieces) };
}

export function rectOfPiece(piece: TextPiece, from = 0, to = piece.text.length): Rect {
  const { matrix, edges, text, descent } = piece;
  const print = piece.printAt?.(from, to);
  if (print) return print;
  const part = { x: edges[from], y: 0, width: edges[to] - edges[from], height: 1 };
  if (descent !== undefined) {
    const { before, behind, below } = inkReachOf(text.slice(from, to));
    const em = Math.hypot(matrix[2], matrix[3]) / Math.hypot(matrix[0], matrix[1]);
    part.x -= before * em;
    part.width += (before + behind) * em;
    part.height += Math.max(0, below - descent);
  }
  return boundsOfPoints(cornersOf(part).map(([x, y]) => applyTransform(matrix, x, y)));
}

export function piecesOfSpan(page: PageText, { start, end }: TextSpan): TextPiece[] {
  return page.pieces.filter((piece) => piece.start < end && piece.start + piece.text.length > start);
}

/** A gap of more than two characters lies between columns, and what stands in it isn't meant. */
function continuesLine(line: Rect, next: Rect, [a, b]: PdfMatrix): boolean {
  const union = unionRect(line, next);
  return Math.abs(a) >= Math.abs(b)
    ? verticalOverlapRatio(line, next) >= 0.6 && union.width - line.width - next.width <= 2 * next.height
    : horizontalOverlapRatio(line, next) >= 0.6 && union.height - line.height - next.height <= 2 * next.width;
}

/** One box for each line of the stretch, without blanks at the ends of its pieces. */
export function boxesOfSpan(page: PageText, span: TextSpan, pieces = piecesOfSpan(page, span)): PlacedBox[] {
  const lines: Rect[] = [];
  for (const piece of pieces) {
    const from = Math.max(0, span.start - piece.start);
    const part = piece.text.slice(from, span.end - piece.start);
    if (!part.trim()) continue;
    const rect = rectOfPiece(
      piece,
      from + part.length - part.trimStart().length,
      from + part.trimEnd().length,
    );
    if (!isValidRect(rect)) continue;
    const line = lines.at(-1);
    if (line && continuesLine(line, rect, piece.matrix)) lines[lines.length - 1] = unionRect(line, rect);
    else lines.push(rect);
  }
  return lines.map((line) => ({ ...line, pageNumber: page.pageNumber }));
}

/** The characters whose middle lies in the box. */
export function textInBox({ pieces }: PageText, box: Rect): string | null {
  let text = '';
  for (const piece of pieces) {
    let from = 0;
    for (const character of intersectionOf(rectOfPiece(piece), box) ? piece.text : '') {
      const place = rectOfPiece(piece, from, from + character.length);
      from += character.length;
      if (holdsCentre(box, place)) text += character;
    }
  }
  return text.trim() || null;
}

const knownForms = new WeakMap<PageText, { form: string; offsets: number[] }>();

/** The page's text as it is searched, and for each of its code units the offset that it came from. */
export function searchIndexOf(page: PageText): { form: string; offsets: number[] } {
  let index = knownForms.get(page);
  if (!index) {
    const units = page.text.split('').map(searchFormOf);
    index = {
      form: units.join(''),
      offsets: units.flatMap((unit, at) => Array<number>(unit.length).fill(at)),
    };
    knownForms.set(page, index);
  }
  return index;
}

export function findOnPage(page: PageText, query: string): TextSpan[] {
  const wanted = searchFormOf(query);
  if (!wanted) return [];
  const { form, offsets } = searchIndexOf(page);
  const spans: TextSpan[] = [];
  for (let at = form.indexOf(wanted); at >= 0; at = form.indexOf(wanted, at + wanted.length)) {
    spans.push({ start: offsets[at], end: offsets[at + wanted.length - 1] + 1 });
  }
  return spans;
}
