// Who decided about a finding. Each review view, and each generation of files, notes that in a place of its own.

import { fieldsOf, isOneOf } from '../unknown-values.ts';

const MANUAL_SOURCES = ['manual', 'manual_batch'];
const USER_OPERATIONS = ['user', ...MANUAL_SOURCES, 'project-panel'];
export const HIDDEN_BY_TYPE_NOTE = '用户取消展示：按类型隐藏';

export function isUserAddedEntity(finding: object): boolean {
  const entity = fieldsOf(finding);
  const meta = fieldsOf(entity.meta);
  const status = fieldsOf(entity.reviewState).status ?? fieldsOf(meta.reviewState).status;
  return (
    entity.userAdded === true ||
    (entity.manual === true && typeof entity.sheetId === 'string' && typeof entity.cellRef === 'string') ||
    meta.manual === true ||
    isOneOf(entity.source ?? meta.source, MANUAL_SOURCES) ||
    isOneOf(meta.operationSource, USER_OPERATIONS) ||
    (entity.userAdded !== false && isOneOf(status, ['user_added', 'user-added'])) ||
    meta.imageAnnotationSource === 'manual_input'
  );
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
