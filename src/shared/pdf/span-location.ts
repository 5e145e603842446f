// Where a stretch of text stands on its page.

import { boundsOfPoints, cornersOf } from '../geometry/box-math.ts';
import type { Point, Rect, SourceCharBox } from '../geometry/boxes.ts';
import { compactText } from './compact-text.ts';
import { PDF_SOURCE_PIPELINE_VERSION } from './page-geometry.ts';
import type { PdfSourcePage, PdfTextBlock } from './source-page.ts';

/** What locating a span needs of a text block. */
export type LocatableBlock = Rect &
  Pick<
    PdfTextBlock,
    | 'text'
    | 'qualitySource'
    | 'sourceRole'
    | 'sourceDirection'
    | 'sourceCharBoxes'
    | 'advances'
    | 'drawnText'
    | 'assembledMembers'
  >;

export interface LocatedSpan {
  /** One for each block of the span, or none when some block could not tell. */
  rects: Rect[];
  sourceId: string;
  role: string;
}

// Character boxes may stick out of their line's box by this much.
const BOX_TOLERANCE = 2;
export const LEVEL_TEXT = 0.01;

export function locateSourceBlockSpan(block: LocatableBlock, start: number, end: number): Rect | undefined {
  const { text } = block;
  const valid = Number.isInteger(start) && Number.isInteger(end) && start >= 0 && end <= text.length;
  if (!valid || end <= start || compactText(text.slice(start, end)) === '') return undefined;

  const exact = characterBounds(block, start, end);
  if (exact) return exact;
  const whole = { x: block.x, y: block.y, width: block.width, height: block.height };
  if (start === 0 && end === text.length) return whole;
  if (block.qualitySource === 'ocr') return undefined;
  const [across, down] = block.sourceDirection ?? [1, 0];
  const slanted = Math.min(Math.abs(across), Math.abs(down)) > LEVEL_TEXT;
  if (block.sourceRole === 'watermark' || slanted) return whole;
  const drawn = characterBounds({ ...block, sourceCharBoxes: glyphBoxes(block) }, start, end);
  if (drawn) return drawn;
  if (Math.abs(down) > LEVEL_TEXT) return whole;

  const unit = block.width / Math.max(1, displayWeight(text));
  const toTheLeft = across < 0 ? text.slice(end) : text.slice(0, start);
  return {
    x: block.x + displayWeight(toTheLeft) * unit,
    y: block.y,
    width: Math.max(1, displayWeight(text.slice(start, end)) * unit),
    height: block.height,
  };
}

/** Of native text that is not slanted, by the widths of its font and the places of its pieces; none where those aren't known. */
export function glyphBoxes(block: LocatableBlock): SourceCharBox[] {
  const [across, down] = block.sourceDirection ?? [1, 0];
  const isOnItsSide = Math.abs(down) > Math.abs(across);
  const runsBack = (isOnItsSide ? down : across) < 0;
  const pieces = block.assembledMembers ?? [{ ...block, text: block.drawnText ?? block.text }];
  return pieces.flatMap(({ text, x, y, width, height, advances }) => {
    const characters = [...text];
    if (advances?.length !== characters.length) return [];
    const length = isOnItsSide ? height : width;
    const scale = length / advances.reduce((sum, advance) => sum + advance, 0);
    let passed = 0;
    return characters.map((char, index) => {
      const own = advances[index] * scale;
      const from = runsBack ? length - passed - own : passed;
      passed += own;
      const box = isOnItsSide
        ? { x, y: y + from, width, height: own }
        : { x: x + from, y: block.y, width: own, height: block.height };
      return { char, bbox: cornersOf(box) };
    });
  });
}

/** Chinese characters are twice as wide as Latin ones. */
export function displayWeight(text: string): number {
  let weight = 0;
  for (const character of text) weight += character > '\u00FF' ? 2 : 1;
  return weight;
}

function isUsableCharBox({ char, bbox }: SourceCharBox): boolean {
  return (
    typeof char === 'string' &&
    char !== '' &&
    Array.isArray(bbox) &&
    bbox.length >= 4 &&
    bbox.every((point) => Array.isArray(point) && Number.isFinite(point[0]) && Number.isFinite(point[1]))
  );
}

/** The box of a span from its character boxes, when they spell the text and the span ends between two. */
function characterBounds(block: LocatableBlock, start: number, end: number): Rect | undefined {
  const boxes = block.sourceCharBoxes;
  if (!boxes?.length || !boxes.every(isUsableCharBox)) return undefined;
  const { text } = block;
  const compact = compactText(text);
  const before = compactText(text.slice(0, start));
  const span = compactText(text.slice(start, end));
  if (compactText(boxes.map((box) => box.char).join('')) !== compact) return undefined;
  if (before + span + compactText(text.slice(end)) !== compact) return undefined;

  const spanStart = before.length;
  const spanEnd = spanStart + span.length;
  const points: Point[] = [];
  let firstStart = -1;
  let lastEnd = -1;
  let offset = 0;
  for (const { char, bbox } of boxes) {
    const boxStart = offset;
    offset += compactText(char).length;
    if (boxStart >= spanEnd) break;
    if (offset <= spanStart || offset === boxStart) continue;
    if (firstStart < 0) firstStart = boxStart;
    lastEnd = offset;
    points.push(...bbox);
  }
  if (firstStart !== spanStart || lastEnd !== spanEnd) return undefined;
  const bounds = boundsOfPoints(points);
  return bounds.width > 0 && bounds.height > 0 && liesWithin(bounds, block) ? bounds : undefined;
}

function liesWithin(inner: Rect, outer: Rect): boolean {
  return (
    inner.x >= outer.x - BOX_TOLERANCE &&
    inner.y >= outer.y - BOX_TOLERANCE &&
    inner.x + inner.width <= outer.x + outer.width + BOX_TOLERANCE &&
    inner.y + inner.height <= outer.y + outer.height + BOX_TOLERANCE
  );
}

/** Boxes and origin of a range of the page text; nothing for pages without source geometry. */
export function locatePdfSourceSpan(
  page: Pick<PdfSourcePage, 'sourceVersion' | 'textBlocks'>,
  start: number,
  end: number,
): LocatedSpan | undefined {
  if (page.sourceVersion !== PDF_SOURCE_PIPELINE_VERSION || end <= start) return undefined;
  const parts = page.textBlocks.flatMap((block) => {
    const { textStart = 0, textEnd = 0 } = block;
    if (textEnd <= start || textStart >= end) return [];
    const from = Math.max(0, start - textStart);
    const to = Math.min(block.text.length, end - textStart);
    return [{ block, from, to, rect: locateSourceBlockSpan(block, from, to) }];
  });
  if (parts.length === 0) return undefined;
  const rects = parts.flatMap(({ rect }) => (rect ? [rect] : []));
  return {
    rects: rects.length === parts.length ? rects : [],
    sourceId: parts.map(({ block, from, to }) => `${block.sourceId}:${from}:${to}`).join('|'),
    role: parts[0].block.sourceRole ?? 'body',
  };
}
