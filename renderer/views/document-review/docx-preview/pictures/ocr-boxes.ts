// Where a text stands in a line that was read in a picture.
import type { DocxOcrLine } from '#shared/docx/pictures.ts';
import { boundsOfPoints, cornersOf, isValidRect } from '#shared/geometry/box-math.ts';
import type { Point, Rect, SourceCharBox } from '#shared/geometry/boxes.ts';
import { foldForAlignment } from '../alignment.ts';

function pointsOf(box: unknown): Point[] {
  if (Array.isArray(box)) return box.filter((point) => Array.isArray(point) && point.every(Number.isFinite));
  return isValidRect(box) ? cornersOf(box) : [];
}

function nthIndexOf(text: string, needle: string, occurrence: number): number {
  let at = text.indexOf(needle);
  for (let left = occurrence; left > 0 && at >= 0; left--) at = text.indexOf(needle, at + needle.length);
  return at;
}

/** In pixels of the picture; the whole line when it doesn't hold the text that often. */
export function boxOfTextInLine(line: DocxOcrLine, text: string, occurrence = 0): Rect | undefined {
  const wanted = foldForAlignment(text);
  if (!wanted) return undefined;
  const characters = (Array.isArray(line.charBoxes) ? (line.charBoxes as SourceCharBox[]) : []).flatMap(
    ({ char, bbox }) =>
      foldForAlignment(char)
        .split('')
        .map((unit) => ({ unit, bbox })),
  );
  const first = nthIndexOf(characters.map(({ unit }) => unit).join(''), wanted, occurrence);
  const points =
    first < 0 ? [] : characters.slice(first, first + wanted.length).flatMap(({ bbox }) => pointsOf(bbox));
  if (points.length >= 4) return boundsOfPoints(points);

  const corners = pointsOf(line.bbox);
  if (corners.length < 4) return undefined;
  const bounds = boundsOfPoints(corners);
  const lineText = foldForAlignment(line.text);
  const at = nthIndexOf(lineText, wanted, occurrence);
  if (at < 0) return bounds;
  const step = bounds.width / lineText.length;
  return { ...bounds, x: bounds.x + at * step, width: Math.max(1, wanted.length * step) };
}
