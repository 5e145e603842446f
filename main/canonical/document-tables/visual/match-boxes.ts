import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { bottomOf, intersectionArea, isValidRect } from '#shared/geometry/box-math.ts';
import type { PageBox, Rect } from '#shared/geometry/boxes.ts';

/** The boxes that a match has itself count before those in its meta data. */
export function collectValidMatchBoxes({ bbox, bboxes, meta }: PIIMatch): PageBox[] {
  const single = (box: PageBox | undefined) => (box ? [box] : []);
  const lists = [bboxes ?? [], single(bbox), meta.bboxes ?? [], single(meta.bbox)];
  return lists.find((list) => list.length > 0)?.filter(isValidRect) ?? [];
}

/** The share of a box that lies in any of the others, which must not overlap each other. */
export function coverageOf(box: Rect, others: readonly Rect[]): number {
  const covered = others.reduce((area, other) => area + intersectionArea(box, other), 0);
  return covered / Math.max(1, box.width * box.height);
}

/** Lets boxes be looked up by the height at which they stand on their page. */
export function heightSpanOf(box: Rect): TextSpan {
  return { start: box.y, end: bottomOf(box) };
}
