// Where boxes on a page lie to each other; y grows downwards.
import { type Rect, unionRect } from '#shared/pdf/page-geometry.ts';

export const centreXOf = ({ x, width }: Rect): number => x + width / 2;
export const centreYOf = ({ y, height }: Rect): number => y + height / 2;
export const rightOf = ({ x, width }: Rect): number => x + width;
export const bottomOf = ({ y, height }: Rect): number => y + height;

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

/** At least one box is expected. */
export function unionOf(boxes: readonly Rect[]): Rect {
  const [first, ...others] = boxes;
  const { x, y, width, height } = first!;
  return others.reduce(unionRect, { x, y, width, height });
}

export function byTopThenLeft(a: { bbox: Rect }, b: { bbox: Rect }): number {
  return a.bbox.y - b.bbox.y || a.bbox.x - b.bbox.x;
}

/** The common part of two boxes, if it has an area. */
export function intersectionOf(first: Rect, second: Rect): Rect | undefined {
  const x = Math.max(first.x, second.x);
  const y = Math.max(first.y, second.y);
  const width = Math.min(rightOf(first), rightOf(second)) - x;
  const height = Math.min(bottomOf(first), bottomOf(second)) - y;
  return width > 0 && height > 0 ? { x, y, width, height } : undefined;
}
