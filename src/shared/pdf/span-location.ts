// Where a stretch of text stands on its page.

import { boundsOfPoints, centreXOf, centreYOf, isValidRect } from '../geometry/box-math.ts';
import type { Point, Rect, SourceCharBox } from '../geometry/boxes.ts';
import { skewOf } from '../geometry/crossing-text.ts';
import { median } from '../numbers.ts';
import { compactText } from './compact-text.ts';
import { type Strip, stretchOf, stripInBox } from './item-line.ts';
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
  /** At least one for each block of the span, or none when some block could not tell. */
  rects: Rect[];
  sourceId: string;
  role: string;
}

// Character boxes may stick out of their line's box by this much.
const BOX_TOLERANCE = 2;
export const LEVEL_TEXT = 0.01;
/** Even a line as long as the page rises by no more than a point. */
const STRAIGHT = 0.002;

/** In character heights: how far a slanting line may rise within one box before that covers the lines beside it. */
const MAX_RISE = 0.2;

export function locateSourceBlockSpan(block: LocatableBlock, start: number, end: number): Rect | undefined {
  const { text } = block;
  if (!isStretchOf(text, start, end)) return undefined;

  const exact = boundsWithin(block, charactersIn(block, block.sourceCharBoxes, start, end));
  if (exact) return exact;
  const whole = { x: block.x, y: block.y, width: block.width, height: block.height };
  if (start === 0 && end === text.length) return whole;
  if (block.qualitySource === 'ocr') return undefined;
  const drawn = boundsWithin(block, charactersIn(block, glyphBoxes(block), start, end));
  if (drawn) return drawn;
  const [across, down] = block.sourceDirection ?? [1, 0];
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

/** Several boxes for a stretch of a slanting line. */
function locateParts(block: LocatableBlock, start: number, end: number): Rect[] {
  const line = block.sourceCharBoxes?.length ? block.sourceCharBoxes : glyphBoxes(block);
  const own = isStretchOf(block.text, start, end) && charactersIn(block, line, start, end);
  const count = own ? charactersPerBox(line) : 0;
  if (!own || own.length <= count || !boundsWithin(block, own)) {
    const rect = locateSourceBlockSpan(block, start, end);
    return rect ? [rect] : [];
  }
  return Array.from({ length: Math.ceil(own.length / count) }, (_, part) =>
    boundsOfPoints(own.slice(part * count, (part + 1) * count).flatMap(({ bbox }) => bbox)),
  );
}

function charactersPerBox(line: readonly SourceCharBox[]): number {
  const boxes = line.map(({ bbox }) => boundsOfPoints(bbox));
  const [first, last] = [boxes[0], boxes[boxes.length - 1]];
  const [across, down] = [centreXOf(last) - centreXOf(first), centreYOf(last) - centreYOf(first)];
  const rise = Math.hypot(across, down) * Math.abs(Math.tan(skewOf(Math.atan2(down, across))));
  const height = median(boxes.map((box) => Math.max(box.width, box.height)));
  return Math.max(1, Math.floor((MAX_RISE * height * (boxes.length - 1)) / rise) || 1);
}

const isStretchOf = (text: string, start: number, end: number): boolean =>
  Number.isInteger(start) &&
  Number.isInteger(end) &&
  start >= 0 &&
  start < end &&
  end <= text.length &&
  compactText(text.slice(start, end)) !== '';

/** The strip in which the text of a block, or of a piece of it, lies. */
export function stripOf(block: Rect & Pick<LocatableBlock, 'text' | 'sourceDirection'>): Strip {
  const [across, down] = block.sourceDirection ?? [1, 0];
  const isUpright = Math.abs(across) <= STRAIGHT;
  const isLevel = Math.abs(down) <= STRAIGHT;
  const direction: Point = isLevel || isUpright ? [Math.round(across), Math.round(down)] : [across, down];
  return stripInBox(block, direction, displayWeight(block.text) / 2);
}

/** Of native text, by the widths of its font and the places of its pieces; none where those aren't known. */
export function glyphBoxes(block: LocatableBlock): SourceCharBox[] {
  const { sourceDirection } = block;
  const isLevel = Math.abs(sourceDirection?.[1] ?? 0) <= STRAIGHT;
  const pieces = block.assembledMembers ?? [{ ...block, text: block.drawnText ?? block.text }];
  return pieces.flatMap(({ text, x, y, width, height, advances }) => {
    const characters = [...text];
    if (advances?.length !== characters.length) return [];
    const box = isLevel ? { x, y: block.y, width, height: block.height } : { x, y, width, height };
    const strip = stripOf({ ...box, text, sourceDirection });
    const scale = strip.length / advances.reduce((sum, advance) => sum + advance, 0);
    let passed = 0;
    return characters.map((char, index) => {
      const from = passed;
      passed += advances[index] * scale;
      return { char, bbox: stretchOf(strip, from, passed) };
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

/** Those of a span, when the boxes spell the text and the span ends between two. */
function charactersIn(
  { text }: LocatableBlock,
  boxes: readonly SourceCharBox[] | undefined,
  start: number,
  end: number,
): SourceCharBox[] | undefined {
  if (!boxes?.length || !boxes.every(isUsableCharBox)) return undefined;
  const compact = compactText(text);
  const before = compactText(text.slice(0, start));
  const span = compactText(text.slice(start, end));
  if (compactText(boxes.map((box) => box.char).join('')) !== compact) return undefined;
  if (before + span + compactText(text.slice(end)) !== compact) return undefined;

  const spanStart = before.length;
  const spanEnd = spanStart + span.length;
  const own: SourceCharBox[] = [];
  let firstStart = -1;
  let lastEnd = -1;
  let offset = 0;
  for (const box of boxes) {
    const boxStart = offset;
    offset += compactText(box.char).length;
    if (boxStart >= spanEnd) break;
    if (offset <= spanStart || offset === boxStart) continue;
    if (firstStart < 0) firstStart = boxStart;
    lastEnd = offset;
    own.push(box);
  }
  return firstStart === spanStart && lastEnd === spanEnd ? own : undefined;
}

function boundsWithin(block: Rect, boxes: readonly SourceCharBox[] | undefined): Rect | undefined {
  const bounds = boxes && boundsOfPoints(boxes.flatMap(({ bbox }) => bbox));
  return isValidRect(bounds) && liesWithin(bounds, block) ? bounds : undefined;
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
    return [{ block, from, to, rects: locateParts(block, from, to) }];
  });
  if (parts.length === 0) return undefined;
  return {
    rects: parts.every(({ rects }) => rects.length > 0) ? parts.flatMap(({ rects }) => rects) : [],
    sourceId: parts.map(({ block, from, to }) => `${block.sourceId}:${from}:${to}`).join('|'),
    role: parts[0].block.sourceRole ?? 'body',
  };
}
