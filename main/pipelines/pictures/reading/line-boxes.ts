// Where a stretch of one recognised line stands in its picture.
import type { OcrTextLine } from '#main/canonical/ocr-canonical-text.ts';
import { charWidthRatioSpan } from '#main/canonical/tables/layout/char-widths.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { boundsOfPoints, charBoxesBounds, isValidRect } from '#shared/geometry/box-math.ts';
import type { Point, Rect, SourceCharBox } from '#shared/geometry/boxes.ts';
import { skewOf } from '#shared/geometry/crossing-text.ts';

/** Character boxes that span less of their line than this are not those of its text. */
const MIN_CHARACTERS_SHARE = 0.45;
const SHORT_LINE = 4;
/** A line whose box is higher than this many times its characters slants, or runs downwards. */
const LEVEL_LINE = 1.5;
const SINGLE_BOX_SHARE = 0.7;
/** In radians. */
const MIN_SLANT = 0.2;

/** By the boxes of its characters, and one box unless the line slants; nothing when they can't tell. */
export function preciseBoxesOf(line: OcrTextLine, span: TextSpan): Rect[] | undefined {
  if (!hasUsableCharBoxes(line)) return undefined;
  const characters = charBoxesIn(line.text, line.charBoxes ?? [], span);
  const count = charactersPerBox(line.bbox.polygon);
  const boxes: (Rect | undefined)[] = [];
  for (let from = 0; from < characters.length; from += count) {
    boxes.push(charBoxesBounds(characters.slice(from, from + count)));
  }
  if (boxes.length === 0 || !boxes.every(isValidRect)) return undefined;
  return boxes.length > 1 ? boxes : [atLineHeight(line, span, boxes[0])];
}

/** The rectangle around a long name in a watermark would black out half of the page. */
function charactersPerBox(polygon: readonly Point[] = []): number {
  if (polygon.length !== 4) return Number.POSITIVE_INFINITY;
  const [from, to] = polygon;
  const slant = Math.abs(skewOf(Math.atan2(to[1] - from[1], to[0] - from[0])));
  return slant < MIN_SLANT ? Number.POSITIVE_INFINITY : Math.max(1, Math.floor(1 / Math.tan(slant)));
}

function atLineHeight({ bbox, text, charBoxes = [] }: OcrTextLine, span: TextSpan, rect: Rect): Rect {
  const isLevel = isValidRect(bbox) && bbox.height <= LEVEL_LINE * rect.height;
  if (!isLevel) return rect;
  const isWholeLine = charBoxes.length === 1 && span.start === 0 && span.end >= text.length;
  const across = (side: 'x' | 'width') =>
    isWholeLine
      ? Math.round(SINGLE_BOX_SHARE * rect[side] + (1 - SINGLE_BOX_SHARE) * bbox[side])
      : rect[side];
  return { x: across('x'), y: bbox.y, width: across('width'), height: bbox.height };
}

function hasUsableCharBoxes({ text, bbox, charBoxes }: OcrTextLine): boolean {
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
  { text, bbox }: OcrTextLine,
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
