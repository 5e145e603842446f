// Recognised lines as the page tools take them: fresh from an engine, or out of a page record.
import { boundsOfPoints, clipRect, cornersOf, isValidRect } from '#shared/geometry/box-math.ts';
import type { Point, Rect, SourceCharBox } from '#shared/geometry/boxes.ts';
import { transformPointFromRotatedToOriginal } from '#shared/geometry/rotation.ts';
import type { VectorTableCell } from '#shared/pdf/source-page.ts';

/** An engine gives corners, a page record a rectangle. */
export type OcrBox = readonly Point[] | Rect;

export interface OcrItem {
  text: string;
  confidence?: number;
  bbox?: OcrBox;
  charBoxes?: SourceCharBox[];
  words?: readonly OcrItem[];
  /** Of a ruled table in the picture. */
  vectorTableCell?: VectorTableCell;
}

/** The upright bounds of a box, when they enclose an area. */
export function toOcrRect(box: OcrBox | undefined): Rect | undefined {
  if (!box) return undefined;
  const rect = 'width' in box ? box : boundsOfPoints(box);
  return isValidRect(rect) ? { x: rect.x, y: rect.y, width: rect.width, height: rect.height } : undefined;
}

/** Width and height are those of the unrotated image. */
export function transformBoxFromRotatedToOriginal(
  box: Rect,
  rotation: number,
  width: number,
  height: number,
): Rect {
  if (!rotation) return box;
  const corners = cornersOf(box).map(([x, y]) =>
    transformPointFromRotatedToOriginal(x, y, rotation, width, height),
  );
  return clipRect(boundsOfPoints(corners), width, height);
}
