import { entityPageNumber } from '#renderer/review/model/entities/pages/unlocated.ts';
import type { IncomingEntity, ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { toPageEntity } from '#renderer/review/pages/findings/page-entity.ts';
import { groupBy } from '#shared/group-by.ts';

import { entityIdentityKey, isDecidedBy, isUserReviewedPdfEntity } from './same-place.ts';

/** A final result takes the place of what was found on its pages before. What the user decided always stays. */
export function mergePageFindings(
  current: readonly ReviewEntity[],
  findings: readonly IncomingEntity[],
  isFinal: boolean,
  pageNumbers?: readonly number[],
): ReviewEntity[] {
  const idPrefix = `entity-page-${crypto.randomUUID()}`;
  const found = findings.map((finding, at) => toPageEntity(finding, `${idPrefix}-${at}`));
  const readPages = pageNumbers && new Set(pageNumbers);
  // The run did not look for the types that were added in the review, nor does it know what a re-check found.
  const isReplaced = (entity: ReviewEntity) =>
    isFinal &&
    (readPages?.has(entityPageNumber(entity)) ?? true) &&
    !isUserReviewedPdfEntity(entity) &&
    !entity.meta.reviewTypeAdded;
  const kept = current.filter((entity) => !isReplaced(entity));

  const pages = new Set(found.map(entityPageNumber));
  const neighbours = kept.filter((entity) => pages.has(entityPageNumber(entity)));
  const known = new Set(neighbours.map(entityIdentityKey));
  const reviewed = groupBy(neighbours.filter(isUserReviewedPdfEntity), entityPageNumber);
  // The selection names its finding by id.
  const earlierIds = new Map(
    current.filter(isReplaced).map((entity) => [entityIdentityKey(entity), entity.id]),
  );

  const added = found.flatMap((entity) => {
    const key = entityIdentityKey(entity);
    const isDecided = reviewed.get(entityPageNumber(entity))?.some((other) => isDecidedBy(other, entity));
    if (known.has(key) || isDecided) return [];
    known.add(key);
    return { ...entity, id: earlierIds.get(key) ?? entity.id };
  });
  return [...kept, ...added];
}
