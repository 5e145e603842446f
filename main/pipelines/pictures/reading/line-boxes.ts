// Where a stretch of one recognised line stands in its picture.

import { charWidthRatioSpan } from '#main/canonical/document-tables/layout/char-widths.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import {
  boundsOfPoints,
  charBoxesBounds,
  isValidRect,
  rightOf,
  unionRect,
} from '#shared/geometry/box-math.ts';
import type { Point, Rect, SourceCharBox } from '#shared/geometry/boxes.ts';
import { skewOf } from '#shared/geometry/crossing-text.ts';

/** Character boxes that span less of their line than this are not those of its text. */
const MIN_CHARACTERS_SHARE = 0.45;
const SHORT_LINE = 4;
/** A line that is higher there than this many times its characters runs downwards. */
const LEVEL_LINE = 1.5;
const SINGLE_BOX_SHARE = 0.7;
/** Of a line's thickness: how far a slanting line may rise inside one box. */
const MAX_RISE = 0.35;

export interface MeasuredLine {
  text: string;
  bbox: Rect & { polygon?: readonly Point[] };
  charBoxes?: readonly SourceCharBox[];
}

/** By the boxes of its characters, and one box unless the line slants; nothing when they can't tell. */
export function preciseBoxesOf(line: MeasuredLine, span: TextSpan): Rect[] | undefined {
  if (!hasUsableCharBoxes(line)) return undefined;
  const characters = charBoxesIn(line.text, line.charBoxes ?? [], span);
  const count = charactersPerBox(line);
  const boxes: Rect[] = [];
  for (let from = 0; from < characters.length; from += count) {
    const box = charBoxesBounds(characters.slice(from, from + count));
    if (!isValidRect(box)) return undefined;
    boxes.push(atLineHeight(line, span, box));
  }
  return boxes.length > 0 ? boxes : undefined;
}

/** One rectangle around a long name in a watermark, or in a photo taken at a slant, would cover the lines beside it. */
function charactersPerBox({ text, bbox: { polygon = [] } }: MeasuredLine): number {
  if (polygon.length !== 4) return Number.POSITIVE_INFINITY;
  const [from, to, , below] = polygon;
  const slant = Math.abs(skewOf(Math.atan2(to[1] - from[1], to[0] - from[0])));
  const thickness = Math.hypot(below[0] - from[0], below[1] - from[1]);
  const characterWidth = Math.hypot(to[0] - from[0], to[1] - from[1]) / text.length;
  return Math.max(1, Math.floor((MAX_RISE * thickness) / (Math.tan(slant) * characterWidth)));
}

function atLineHeight({ bbox, text, charBoxes = [] }: MeasuredLine, span: TextSpan, rect: Rect): Rect {
  if (!isValidRect(bbox)) return rect;
  const shareOf = (x: number) => (x - bbox.x) / bbox.width;
  const ofLine = calculateSubstringBBoxWithPolygon(bbox, shareOf(rect.x), shareOf(rightOf(rect)));
  if (ofLine.height > LEVEL_LINE * rect.height) return rect;
  const { y, height } = unionRect(ofLine, rect);
  const isWholeLine = charBoxes.length === 1 && span.start === 0 && span.end >= text.length;
  const across = (side: 'x' | 'width') =>
    isWholeLine
      ? Math.round(SINGLE_BOX_SHARE * rect[side] + (1 - SINGLE_BOX_SHARE) * bbox[side])
      : rect[side];
  return { x: across('x'), y, width: across('width'), height };
}

function hasUsableCharBoxes({ text, bbox, charBoxes }: MeasuredLine): boolean {
  if (!charBoxes?.length) return false;
  if (text.replace(/\s/g, '').length < SHORT_LINE || bbox.width <= 0) return true;
  return (charBoxesBounds(charBoxes)?.width ?? 0) >= MIN_CHARACTERS_SHARE * bbox.width;
}

/** Boxes may leave out blanks or hold several characters. None unless they spell the line up to the span's end. */
function charBoxesIn(text: string, boxes: readonly SourceCharBox[], span: TextSpan): SourceCharBox[] {
  const inside: SourceCharBox[] = [];
  let end = 0;
  for (const box of boxes) {
    const characters = box.char.trim();
    if (!characters) continue;
    while (/\s/.test(text[end] ?? '')) end++;
    if (end >= span.end) break;
    if (!text.startsWith(characters, end)) return [];
    end += characters.length;
    if (end > span.start) inside.push(box);
  }
  return text.slice(end, span.end).trim() ? [] : inside;
}

/** By the usual widths of its characters. `middle` is where in the line it stands, from 0 to 1. */
export function estimatedBoxOf(
  { text, bbox }: MeasuredLine,
  { start, end }: TextSpan,
): Rect & { middle: number } {
  const { startRatio, endRatio } = charWidthRatioSpan(text, start, Math.max(start, end - 1));
  return {
    ...calculateSubstringBBoxWithPolygon(bbox, startRatio, endRatio),
    middle: (startRatio + endRatio) / 2,
  };
}

/** Follows the slant of the line. */
export function calculateSubstringBBoxWithPolygon(
  { x, y, width, height, polygon }: Rect & { polygon?: readonly Point[] },
  startRatio: number,
  endRatio: number,
): Rect {
  if (polygon?.length !== 4) {
    return { x: x + width * startRatio, y, width: width * (endRatio - startRatio), height };
  }
  const [topLeft, topRight, bottomRight, bottomLeft] = polygon;
  const along = ([fromX, fromY]: Point, [toX, toY]: Point): Point[] =>
    [startRatio, endRatio].map((ratio) => [fromX + (toX - fromX) * ratio, fromY + (toY - fromY) * ratio]);
  return boundsOfPoints([...along(topLeft, topRight), ...along(bottomLeft, bottomRight)]);
}
