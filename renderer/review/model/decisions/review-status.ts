// What the user has decided about a finding, read from wherever its view noted it.

import { isOneOf } from '#shared/unknown-values.ts';
import { isUserAddedEntity } from '#shared/workspace/finding-origin.ts';
import { type IncomingEntity, REVIEW_STATUSES } from '../review-entity.ts';

const USER_ID = /^entity-(?:manual|batch|project-add)-/;

type Stated = Pick<IncomingEntity, 'meta' | 'deleted'>;

/** The review state outranks the flag. */
export function isRejectedEntity(entity: Stated): boolean {
  const status = entity.meta?.reviewState?.status;
  return isOneOf(status, REVIEW_STATUSES) ? status === 'rejected' : !!entity.deleted;
}

export function isLiveReviewEntity(entity: Stated): boolean {
  return !isRejectedEntity(entity);
}

/** A later detection must leave it as it is. */
export function isDecidedEntity(entity: IncomingEntity): boolean {
  const state = entity.reviewState ?? entity.meta?.reviewState;
  return (
    entity.deleted === true ||
    entity.confirmed === true ||
    isUserAddedEntity(entity) ||
    state?.status === 'rejected' ||
    state?.status === 'confirmed' ||
    isOneOf(state?.operationSource, ['user', 'manual'])
  );
}

/** Added or last changed by the user. */
export function isUserOriginEntity({ id, meta }: Pick<IncomingEntity, 'id' | 'meta'>): boolean {
  return (
    (meta?.operationSource || meta?.reviewState?.operationSource) === 'user' ||
    meta?.reviewState?.status === 'user-added' ||
    USER_ID.test(id ?? '')
  );
}
