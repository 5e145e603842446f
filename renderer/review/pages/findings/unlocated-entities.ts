import { listPdfUnlocatedEntities } from '#renderer/review/model/entities/pages/unlocated.ts';
import type { IncomingEntity, ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { isUnlocated } from './page-entity.ts';

function withoutPlace({ type, text, original, pageNumber, meta }: ReviewEntity): IncomingEntity {
  const { anchorReason, forceDetectUnanchored, forceDetectPatternKey } = meta;
  return {
    type,
    text,
    original,
    pageNumber,
    meta: { anchorStatus: 'missing', anchorReason, forceDetectUnanchored, forceDetectPatternKey },
  };
}

/** What an export asks about: those that no mask of the user's has settled. */
export function openUnlocatedEntities(masked: readonly ReviewEntity[]): ReviewEntity[] {
  const records = listPdfUnlocatedEntities(
    masked.map((entity) => (isUnlocated(entity) ? withoutPlace(entity) : entity)),
  );
  // A record's id ends in the place that its finding has in the list.
  return records.map(({ id }) => masked[Number(id.slice(id.lastIndexOf('-') + 1))]);
}
