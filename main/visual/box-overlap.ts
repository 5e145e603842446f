// How the boxes of detectors are compared and thinned out. All boxes of one call are in the same space.
import {
  areaOf,
  bottomOf,
  intersectionArea,
  intersectionOf,
  isValidRect,
  rightOf,
} from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';

export interface ScoredBox extends Rect {
  confidence: number;
}

export const isValidBox = isValidRect;

/**
 * Looks at the left and right sides only. With a `pageWidth` of 1000 the margin is 40, so a box at
 * x 39 counts and one at x 40 doesn't. On narrow pages the margin stays at least 1.
 */
export function isEdgeBox(box: Rect, pageWidth: number, marginShare = 0.04): boolean {
  const margin = Math.max(1, marginShare * pageWidth);
  return box.x < margin || pageWidth - rightOf(box) < margin;
}

export function intersectionOverUnion(first: Rect, second: Rect): number {
  const common = intersectionArea(first, second);
  return common > 0 ? common / (areaOf(first) + areaOf(second) - common) : 0;
}

/**
 * Cuts the plane into vertical strips at every left and right side, then adds up the covered
 * height in each. Two 2×2 boxes at (0,0) and (1,1) give strips of 2, 3 and 2, so 7.
 */
export function unionArea(boxes: readonly Rect[]): number {
  const edges = [...new Set(boxes.flatMap((box) => [box.x, rightOf(box)]))].sort((a, b) => a - b);
  const fromTop = boxes.toSorted((a, b) => a.y - b.y);
  let area = 0;
  for (let strip = 1; strip < edges.length; strip++) {
    const [left, right] = [edges[strip - 1], edges[strip]];
    let reached = Number.NEGATIVE_INFINITY;
    for (const box of fromTop) {
      // No side falls inside a strip, so a box spans it fully or not at all. One that ends above
      // `reached` adds nothing.
      if (box.x > left || rightOf(box) < right || bottomOf(box) <= reached) continue;
      area += (right - left) * (bottomOf(box) - Math.max(box.y, reached));
      reached = bottomOf(box);
    }
  }
  return area;
}

/** How many of `boxes` touch `box`, and which share of it they cover together. */
export function boxCoverage(box: Rect, boxes: readonly Rect[]): { count: number; ratio: number } {
  // Clipped to `box` first, so that what sticks out doesn't raise the ratio.
  const pieces = boxes.filter(isValidBox).flatMap((other) => intersectionOf(box, other) ?? []);
  return { count: pieces.length, ratio: pieces.length > 0 ? unionArea(pieces) / areaOf(box) : 0 };
}

/** The most confident first; a box goes when it repeats one that stays. */
export function suppressDuplicates<Box extends ScoredBox>(
  boxes: readonly Box[],
  repeats: (box: Box, kept: Box) => boolean,
): Box[] {
  const kept: Box[] = [];
  for (const box of boxes.toSorted((a, b) => b.confidence - a.confidence)) {
    // Compared only with boxes that stay: one that repeats nothing but a dropped box survives.
    if (!kept.some((other) => repeats(box, other))) kept.push(box);
  }
  return kept;
}

export function nms<Box extends ScoredBox>(boxes: readonly Box[], threshold: number): Box[] {
  return suppressDuplicates(boxes, (box, kept) => intersectionOverUnion(box, kept) >= threshold);
}

/**
 * A 10×10 box inside a 100×100 one gives 1, where `intersectionOverUnion` gives 0.01.
 */
export function overlapOverSmaller(first: Rect, second: Rect): number {
  const common = intersectionArea(first, second);
  return common > 0 ? common / Math.min(areaOf(first), areaOf(second)) : 0;
}

export function nmsByMinArea<Box extends ScoredBox>(boxes: readonly Box[], threshold = 0.5): Box[] {
  return suppressDuplicates(boxes, (box, kept) => overlapOverSmaller(box, kept) >= threshold);
}
