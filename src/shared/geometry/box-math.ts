// Measuring, joining and comparing rectangles. All arguments of one call are in the same space.
import type { PixelRect, Point, Rect, SourceCharBox } from './boxes.ts';

export const centreXOf = ({ x, width }: Rect): number => x + width / 2;
export const centreYOf = ({ y, height }: Rect): number => y + height / 2;
export const rightOf = ({ x, width }: Rect): number => x + width;
export const bottomOf = ({ y, height }: Rect): number => y + height;
export const areaOf = ({ width, height }: Rect): number => Math.max(0, width) * Math.max(0, height);

/** Four finite numbers, not numeric texts, that enclose an area. */
export function isValidRect(box: unknown): box is Rect {
  if (!box) return false;
  const { x, y, width, height } = box as Rect;
  return [x, y, width, height].every(Number.isFinite) && width > 0 && height > 0;
}

export const isSameRect = (one: Rect, other: Rect): boolean =>
  one.x === other.x && one.y === other.y && one.width === other.width && one.height === other.height;

/** Clockwise from the top left. */
export function cornersOf({ x, y, width, height }: Rect): Point[] {
  return [
    [x, y],
    [x + width, y],
    [x + width, y + height],
    [x, y + height],
  ];
}

export function scaleRect({ x, y, width, height }: Rect, scaleX: number, scaleY: number): Rect {
  return { x: x * scaleX, y: y * scaleY, width: width * scaleX, height: height * scaleY };
}

export function clipRect(rect: Rect, width: number, height: number): Rect {
  const x = Math.max(0, rect.x);
  const y = Math.max(0, rect.y);
  return {
    x,
    y,
    width: Math.min(width, rect.x + rect.width) - x,
    height: Math.min(height, rect.y + rect.height) - y,
  };
}

export function boundsOfPoints(points: readonly Point[]): Rect {
  let left = Number.POSITIVE_INFINITY;
  let top = Number.POSITIVE_INFINITY;
  let right = Number.NEGATIVE_INFINITY;
  let bottom = Number.NEGATIVE_INFINITY;
  for (const [x, y] of points) {
    left = Math.min(left, x);
    top = Math.min(top, y);
    right = Math.max(right, x);
    bottom = Math.max(bottom, y);
  }
  return { x: left, y: top, width: right - left, height: bottom - top };
}

/** The bounds of all given characters, or nothing when a point is missing or not finite. */
export function charBoxesBounds(boxes: readonly SourceCharBox[]): Rect | undefined {
  const points = boxes.flatMap((box) => box.bbox ?? []);
  const usable = points.every(
    (point) => Array.isArray(point) && Number.isFinite(point[0]) && Number.isFinite(point[1]),
  );
  return usable && points.length > 0 ? boundsOfPoints(points) : undefined;
}

export function unionRect(first: Rect, second: Rect): Rect {
  const x = Math.min(first.x, second.x);
  const y = Math.min(first.y, second.y);
  return {
    x,
    y,
    width: Math.max(first.x + first.width, second.x + second.width) - x,
    height: Math.max(first.y + first.height, second.y + second.height) - y,
  };
}

/** At least one box is expected. */
export function boundingBoxOfBoxes(boxes: readonly Rect[]): Rect {
  const [first, ...others] = boxes;
  const { x, y, width, height } = first!;
  return others.reduce(unionRect, { x, y, width, height });
}

/** The common part of two boxes, if it has an area. */
export function intersectionOf(first: Rect, second: Rect): Rect | undefined {
  const x = Math.max(first.x, second.x);
  const y = Math.max(first.y, second.y);
  const width = Math.min(rightOf(first), rightOf(second)) - x;
  const height = Math.min(bottomOf(first), bottomOf(second)) - y;
  return width > 0 && height > 0 ? { x, y, width, height } : undefined;
}

/** A copy of `box`, with its page and whatever else it carries, cut to what it shares with `other`. */
export function intersectBoxes<Box extends Rect>(box: Box, other: Rect): Box | undefined {
  const common = intersectionOf(box, other);
  return isValidRect(common) ? { ...box, ...common } : undefined;
}

export function intersectionArea(first: Rect, second: Rect): number {
  const width = Math.min(first.x + first.width, second.x + second.width) - Math.max(first.x, second.x);
  const height = Math.min(first.y + first.height, second.y + second.height) - Math.max(first.y, second.y);
  return width > 0 && height > 0 ? width * height : 0;
}

/** How much of the smaller box lies in the other. */
export function boxOverlapRatio(first: Rect, second: Rect): number {
  return intersectionArea(first, second) / Math.max(1, Math.min(areaOf(first), areaOf(second)));
}

/** How much of `inner` lies in `outer`. */
export function shareWithin(inner: Rect, outer: Rect): number {
  return intersectionArea(inner, outer) / Math.max(1, areaOf(inner));
}

/** The common height as a share of the smaller one. */
export function verticalOverlapRatio(first: Rect, second: Rect): number {
  const overlap = Math.min(bottomOf(first), bottomOf(second)) - Math.max(first.y, second.y);
  return Math.max(0, overlap) / Math.max(1, Math.min(first.height, second.height));
}

/** The common width as a share of the smaller one. */
export function horizontalOverlapRatio(first: Rect, second: Rect): number {
  const overlap = Math.min(rightOf(first), rightOf(second)) - Math.max(first.x, second.x);
  return Math.max(0, overlap) / Math.max(1, Math.min(first.width, second.width));
}

/** A centre on the edge counts as inside. */
export function holdsCentre(region: Rect, box: Rect): boolean {
  const x = centreXOf(box);
  const y = centreYOf(box);
  return x >= region.x && x <= rightOf(region) && y >= region.y && y <= bottomOf(region);
}

export function byTopThenLeft(a: { bbox: Rect }, b: { bbox: Rect }): number {
  return a.bbox.y - b.bbox.y || a.bbox.x - b.bbox.x;
}

/** Whether two masks stand on one line and at most `tolerance` apart. */
export function rectsShouldMerge(first: PixelRect, second: PixelRect, tolerance = 0): boolean {
  const [a, b] = [first, second].map(({ left, top, width, height }) => ({ x: left, y: top, width, height }));
  const gap = Math.max(0, b.x - rightOf(a), a.x - rightOf(b));
  return gap <= tolerance && verticalOverlapRatio(a, b) >= 0.35;
}
