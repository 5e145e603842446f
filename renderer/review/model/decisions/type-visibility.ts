// Switching a whole type off and on again. That is no verdict on any one text, so nothing is learned from it.

import { HIDDEN_BY_TYPE_NOTE, isOccurrenceScoped } from '#shared/workspace/finding-origin.ts';
import type { EntityReviewState, ReviewEntity } from '../review-entity.ts';

type Hideable = Pick<ReviewEntity, 'deleted' | 'hiddenByType' | 'reviewState'> &
  Partial<Pick<ReviewEntity, 'meta'>> & { hiddenTypeWasUserAdded?: boolean };

function withoutOwnMarks<T extends Hideable>(entity: T): T {
  const copy = { ...entity };
  delete copy.hiddenByType;
  delete copy.hiddenTypeWasUserAdded;
  return copy;
}

export function hideEntityByType<T extends Hideable>(entity: T, wasUserAdded = false): T {
  const reviewState: EntityReviewState = {
    ...entity.meta?.reviewState,
    status: 'rejected',
    operationSource: 'user',
  };
  return {
    ...withoutOwnMarks(entity),
    deleted: true,
    meta: { ...entity.meta, hiddenByType: true, hiddenTypeWasUserAdded: wasUserAdded, reviewState },
  };
}

export function unhideEntityByType<T extends Hideable>(entity: T): T {
  const { hiddenByType: _hidden, hiddenTypeWasUserAdded, ...meta } = entity.meta ?? {};
  // The text is wanted again, also where a deletion would reach documents to come.
  if (!isOccurrenceScoped(entity)) delete meta.reviewDecisionScope;
  const wasUserAdded = hiddenTypeWasUserAdded ?? entity.hiddenTypeWasUserAdded;
  const reviewState: EntityReviewState = {
    ...meta.reviewState,
    status: wasUserAdded ? 'user-added' : 'pending',
    operationSource: 'user',
  };
  if (reviewState.note === HIDDEN_BY_TYPE_NOTE) delete reviewState.note;
  const shown: T = { ...withoutOwnMarks(entity), deleted: false, meta: { ...meta, reviewState } };
  if (entity.reviewState) {
    shown.reviewState = { ...entity.reviewState, status: wasUserAdded ? 'user_added' : 'pending' };
  }
  return shown;
}
