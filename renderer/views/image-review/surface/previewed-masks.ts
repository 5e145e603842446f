/*
 * Leaves out findings with only an approximate fallback box, joins the boxes of each other finding
 * by line, then fits them to one height. That height is worked out from the joined boxes of all
 * painted findings together, so joining has to come first.
 */
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import {
  isApproximateFallbackBox,
  pageBoxesOf,
  withPageBoxes,
} from '#renderer/review/pages/geometry/entity-boxes.ts';
import type { MetricsByPage } from '#renderer/review/pages/surface-contract.ts';
import { joinBoxesByLine } from '#shared/geometry/joined-boxes.ts';
import { normalizeMaskRect, resolveUniformMaskHeight } from '#shared/geometry/uniform-height.ts';

/** For drawing only: with the boxes that the export makes of theirs. */
export function withPaintedBoxes(entities: readonly ReviewEntity[], metrics: MetricsByPage): ReviewEntity[] {
  // `boxes` is matched to this list by index, so both must keep the same order.
  const painted = entities.filter((entity) => !isApproximateFallbackBox(entity));
  const boxes = painted.map((entity) => joinBoxesByLine(pageBoxesOf(entity, metrics)));
  const height = resolveUniformMaskHeight(boxes.flat());
  return painted.map((entity, index) =>
    withPageBoxes(
      entity,
      boxes[index].map((box) => normalizeMaskRect(box, height)),
    ),
  );
}
