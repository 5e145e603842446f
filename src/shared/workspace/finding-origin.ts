// Who made a finding, and what the user has decided about it. Each review view, the back end and each generation of files
// note that in a place of their own: whoever wants to know asks here.

import { type Fields, fieldsOf, isOneOf } from '../unknown-values.ts';
import { isRuleSetForceDetectMatch } from '../user-rules/forced-finding.ts';

/** As the source of a finding these say that he has added it. */
const ADDING_SOURCES = ['manual', 'manual_batch', 'project-panel'];
const USER_SOURCES = ['user', ...ADDING_SOURCES];
/** Additions have ids of their own, which outlive whatever is noted about them later. */
const ADDED_ID = /^(?:entity-(?:manual|batch|audit|project)|project-panel|manual)-/;
export const HIDDEN_BY_TYPE_NOTE = '用户取消展示：按类型隐藏';

/** Whether a source or an operation is the user's. That alone doesn't say that he added a finding. */
export function isUserSource(source: unknown): boolean {
  return isOneOf(source, USER_SOURCES);
}

/** The state that a view keeps in `meta` is newer than the one that came with a stored finding. */
function statusOf({ userAdded, reviewState }: Fields, meta: Fields): unknown {
  const stored = fieldsOf(reviewState).status;
  const isOutdated = userAdded === false && isOneOf(stored, ['user_added', 'user-added']);
  return fieldsOf(meta.reviewState).status ?? (isOutdated ? undefined : stored);
}

/** Its record began with the user's addition. One of another type than was found is his too, but began with detection. */
export function isUsersRecord(finding: object): boolean {
  const { id } = fieldsOf(finding);
  return typeof id === 'string' && ADDED_ID.test(id) && !isRuleSetForceDetectMatch(finding);
}

/**
 * The user put it there: by hand, wherever a text stands, or in all documents. Not what he only confirmed or corrected,
 * nor what one of his lists asked for.
 */
export function isUserAddedEntity(finding: object): boolean {
  const entity = fieldsOf(finding);
  const meta = fieldsOf(entity.meta);
  const status = statusOf(entity, meta);
  return (
    entity.userAdded === true ||
    (entity.manual === true && typeof entity.sheetId === 'string' && typeof entity.cellRef === 'string') ||
    [meta.manual, meta.isUserAdded, meta.hiddenTypeWasUserAdded].includes(true) ||
    [entity.source ?? meta.source, meta.operationSource].some((source) => isOneOf(source, ADDING_SOURCES)) ||
    isOneOf(status, ['user_added', 'user-added']) ||
    (status === undefined && meta.operationSource === 'user') ||
    meta.imageAnnotationSource === 'manual_input' ||
    isUsersRecord(finding)
  );
}

/** Added by the user, or last changed by him: where findings meet, his holds. */
export function isUserOriginEntity(finding: object): boolean {
  const entity = fieldsOf(finding);
  const meta = fieldsOf(entity.meta);
  const operations = [meta, fieldsOf(meta.reviewState), fieldsOf(entity.reviewState)];
  return (
    operations.some(({ operationSource }) => isUserSource(operationSource)) || isUserAddedEntity(finding)
  );
}

/** It stays readable. Either note is enough: nothing that was rejected comes back because the other one is missing. */
export function isRejectedEntity(finding: object): boolean {
  const entity = fieldsOf(finding);
  return !!entity.deleted || statusOf(entity, fieldsOf(entity.meta)) === 'rejected';
}

export function isLiveReviewEntity(finding: object): boolean {
  return !isRejectedEntity(finding);
}

/** The user has said whether it is masked. To switch its whole type off and on again says nothing about it. */
export function hasVerdict(finding: object): boolean {
  const entity = fieldsOf(finding);
  return (
    entity.confirmed === true ||
    statusOf(entity, fieldsOf(entity.meta)) === 'confirmed' ||
    isRejectedEntity(finding) ||
    isUserAddedEntity(finding)
  );
}

/** A later detection must leave it as it is, also when the user has only put back what he had taken out. */
export function isDecidedEntity(finding: object): boolean {
  return hasVerdict(finding) || isUserOriginEntity(finding);
}

/** Gone only because its whole type is switched off. */
export function isHiddenByType(finding: object): boolean {
  const entity = fieldsOf(finding);
  const meta = fieldsOf(entity.meta);
  const flag = [meta.hiddenByType, entity.hiddenByType].find((value) => typeof value === 'boolean');
  return flag ?? fieldsOf(meta.reviewState).note === HIDDEN_BY_TYPE_NOTE;
}

function hasDecisionScope(finding: object, scope: string): boolean {
  const entity = fieldsOf(finding);
  return [entity, fieldsOf(entity.meta)].some(({ reviewDecisionScope }) => reviewDecisionScope === scope);
}

/** The decision holds for this one place, not for the text. */
export const isOccurrenceScoped = (finding: object) => hasDecisionScope(finding, 'occurrence');

const isDeletedWith = (scope: string) => (finding: object) =>
  fieldsOf(finding).deleted === true && hasDecisionScope(finding, scope);

/** The user took the text out of all documents, which holds for those that are read later too. */
export const isDeletedInProject = isDeletedWith('project');
/** The user took the text out of one whole document, which holds for those that are added later. */
export const isDeletedInDocument = isDeletedWith('document');
/** It followed what the user had deleted elsewhere: he may not know of this place. */
export const isDeletedInTurn = isDeletedWith('inherited');
