// In a document that mixes its own text with recognised pages, detection may give a finding its whole line.
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import {
  boxToPageRect,
  isApproximateFallbackBox,
  storedBoxesOf,
  withPageBoxes,
} from '#renderer/review/pages/geometry/entity-boxes.ts';
import type { PageMetrics } from '#renderer/review/pages/surface-contract.ts';
import { hasOnlyLabel } from '#shared/entities/only-label.ts';
import { areaOf, boundingBoxOfBoxes, shareWithin } from '#shared/geometry/box-math.ts';
import { isUserAddedEntity } from '#shared/workspace/finding-origin.ts';
import { boxesOfSpan, findOnPage, type PageText, piecesOfSpan, rectOfPiece } from './page-text.ts';

function mayBeRefined(entity: ReviewEntity): boolean {
  const { meta } = entity;
  if (meta.textLayerRefined || meta.no_text_replace || meta.rangeAdjusted || meta.userAdjusted) return false;
  if (meta.ocrImageWidth || hasOnlyLabel(entity) || isUserAddedEntity(entity)) return false;
  return storedBoxesOf(entity).length === 1 && !isApproximateFallbackBox(entity);
}

/** The finding narrowed to the whole pieces that spell it, whose edges are known and not estimated. */
export function refineEntityBoxFromTextLayer(
  entity: ReviewEntity,
  page: PageText,
  metrics: PageMetrics,
): ReviewEntity | undefined {
  const box = mayBeRefined(entity) && boxToPageRect(storedBoxesOf(entity)[0], entity, metrics);
  if (!box) return undefined;
  const under = findOnPage(page, entity.original ?? entity.text).filter((span) =>
    boxesOfSpan(page, span).some((line) => shareWithin(line, box) >= 0.5),
  );
  // Narrowing to one of two would uncover the other.
  if (under.length !== 1) return undefined;
  const tight = boundingBoxOfBoxes(piecesOfSpan(page, under[0]).map((piece) => rectOfPiece(piece)));
  if (tight.width > box.width + 10 || Math.abs(tight.y - box.y) > box.height + 20) return undefined;
  const isTighter = areaOf(tight) < 0.9 * areaOf(box) || tight.x > box.x + 2 || tight.width < box.width - 2;
  if (!isTighter) return undefined;
  return withPageBoxes({ ...entity, meta: { ...entity.meta, textLayerRefined: true } }, [
    { ...box, ...tight },
  ]);
}
