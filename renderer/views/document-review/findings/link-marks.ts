// A bare address in Markdown is found twice, as the label of its link and as the target. Both are masked, but the
// user sees one mark.
import { entityGroupKey } from '#renderer/review/model/entities/entity-identity.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { isLiveReviewEntity } from '#shared/workspace/finding-origin.ts';

/** Findings with one key are one mark on the screen. */
export const markKey = (entity: ReviewEntity) =>
  `${entity.startOffset}|${entity.endOffset}|${entityGroupKey(entity)}`;

/** Without the targets for which a label stands. Offsets count in the source. */
export function oneForEachMark(entities: readonly ReviewEntity[]): readonly ReviewEntity[] {
  const labels = new Set(
    entities.filter((entity) => entity.region === 'link_label' && isLiveReviewEntity(entity)).map(markKey),
  );
  if (labels.size === 0) return entities;
  return entities.filter((entity) => entity.region !== 'link_destination' || !labels.has(markKey(entity)));
}
