// The user's decision about a finding, as it is noted in the finding's `meta`.
import { isUserAddedEntity } from '#shared/workspace/finding-origin.ts';
import { docxOccurrenceKey } from '../model/entities/entity-identity.ts';
import type { EntityReviewState, ReviewEntity, ReviewStatus } from '../model/review-entity.ts';

function derivedStatus(entity: ReviewEntity): ReviewStatus {
  if (entity.deleted) return 'rejected';
  if (!entity.confirmed) return 'pending';
  return isUserAddedEntity(entity) ? 'user-added' : 'confirmed';
}

export function reviewStatusOf(entity: ReviewEntity): ReviewStatus {
  return entity.meta.reviewState?.status ?? derivedStatus(entity);
}

function updateEntityReviewState(entity: ReviewEntity, change: EntityReviewState): ReviewEntity {
  const previous = entity.meta.reviewState;
  const operationSource = change.operationSource ?? previous?.operationSource ?? entity.meta.operationSource;
  const origin = operationSource ? { operationSource } : {};
  const reviewState = { ...previous, ...change, ...origin, entityId: entity.id };
  return { ...entity, meta: { ...entity.meta, ...origin, reviewState } };
}

/** Brings the record in line with the flags, which the workbench may have changed. */
export function hydrateEntityReviewState(entity: ReviewEntity, isMarkdown: boolean): ReviewEntity {
  const hydrated = updateEntityReviewState(entity, {
    status: derivedStatus(entity),
    operationSource: entity.meta.operationSource,
  });
  if (!isMarkdown) hydrated.meta.docxRecognitionOccurrenceKey ??= docxOccurrenceKey(entity);
  return hydrated;
}

export function asUserAdded(entity: ReviewEntity, note?: string): ReviewEntity {
  return updateEntityReviewState(
    { ...entity, deleted: false, confirmed: true },
    { status: 'user-added', operationSource: 'user', editedText: entity.text, editedType: entity.type, note },
  );
}

export function asRejected(
  entity: ReviewEntity,
  note: string,
  scope?: 'occurrence' | 'document' | 'project',
): ReviewEntity {
  const meta = scope ? { ...entity.meta, reviewDecisionScope: scope } : entity.meta;
  return updateEntityReviewState(
    { ...entity, meta, deleted: true },
    { status: 'rejected', operationSource: 'user', note },
  );
}
