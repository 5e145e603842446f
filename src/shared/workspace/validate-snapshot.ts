// Each validator throws a plain error with the first fault that it finds, and repairs nothing.

import {
  demand,
  demandNumber,
  demandTexts,
  isAbsentOr,
  isAbsentOrOneOf,
  isBoolean,
  isList,
  isListOf,
  isText,
} from '../demand.ts';
import { validateDesensitizationProfileV1 } from '../profiles/desensitization-profile.ts';
import { type Fields, isObject, isOneOf, isRecord } from '../unknown-values.ts';
import { validateOccurrenceAnchorV1, validateOccurrenceAnchorV2 } from './anchors.ts';
import { validateInheritedPseudonymProfile } from './pseudonyms.ts';
import {
  CORRECTION_ORIGINS,
  DECISION_ACTIONS,
  type WorkspaceSnapshotV1,
  type WorkspaceSnapshotV2,
} from './snapshot.ts';
import { validateDocumentV1 } from './validate-document-v1.ts';
import { validateDocumentV2 } from './validate-document-v2.ts';

/**
 * A missing selection passes, and null does not.
 */
export function validateEntitySelection(selection: unknown): asserts selection is string[] | undefined {
  demand(
    selection === undefined || isListOf(selection, isText),
    'Workspace entitySelection must be a string array if present',
  );
}

/**
 * Both schemas share these fields. After this call the snapshot counts as a record for the
 * compiler, which is why it has to come first in each validator.
 */
function checkHead(snapshot: unknown, version: 1 | 2): asserts snapshot is Fields {
  // The selection is looked at before the version, so a snapshot with both faults is refused for
  // its selection.
  if (isObject(snapshot)) validateEntitySelection(snapshot.entitySelection);
  demand(
    isRecord(snapshot) && snapshot.schemaVersion === version,
    `WorkspaceSnapshotV${version}.schemaVersion must be ${version}`,
  );
  demandTexts(snapshot, 'projectId', 'projectName', 'createdAt', 'updatedAt');
  demandNumber(snapshot, 'contentRevision');
}

/**
 * The message takes the version from the snapshot, so checkHead must have confirmed it before.
 */
function collectionsOf(snapshot: Fields) {
  const { documents, reviewDecisionEvents: events, workspaceCorrections: corrections } = snapshot;
  demand(
    isList(documents) && isList(events) && isList(corrections),
    `WorkspaceSnapshotV${snapshot.schemaVersion} document and decision collections are required`,
  );
  return { documents, events, corrections };
}

/**
 * The order of the checks decides which fault is reported when there are several: head,
 * pseudonyms, profile, documents, folder batch, events, corrections.
 */
export function validateWorkspaceSnapshotV1(snapshot: unknown): asserts snapshot is WorkspaceSnapshotV1 {
  checkHead(snapshot, 1);
  const { documents, events, corrections } = collectionsOf(snapshot);
  // The default makes a missing profile equal to null, and both mean that there is none. The
  // folder batch has no such default: null is passed on to its check and refused.
  const { profileSnapshot = null, folderBatch } = snapshot;
  validateInheritedPseudonymProfile(snapshot.inheritedPseudonymProfile);
  if (profileSnapshot !== null) validateDesensitizationProfileV1(profileSnapshot);
  documents.forEach(validateDocumentV1);
  if (folderBatch !== undefined) checkFolderBatch(folderBatch);
  events.forEach(checkEventV1);
  corrections.forEach(checkCorrection);
}

function checkFolderBatch(batch: unknown): void {
  demand(isRecord(batch) && batch.schemaVersion === 1, 'Workspace folderBatch is invalid');
  demandTexts(batch, 'sourceRootName', 'scannedAt');
  demand(isList(batch.skippedItems), 'Workspace folderBatch skippedItems must be an array');
}

function checkEventV1(event: unknown): void {
  demand(isRecord(event), 'Review decision event must be an object');
  demandTexts(event, 'id', 'workspaceId', 'documentId', 'text', 'normalizedText', 'entityType', 'createdAt');
  demand(isOneOf(event.action, DECISION_ACTIONS), 'Review decision event action is invalid');
  validateOccurrenceAnchorV1(event.occurrenceAnchor);
}

/**
 * The match mode is tested together with the shape, so something that is not a record gets the
 * message about exact matching too.
 */
function checkCorrection(correction: unknown): void {
  demand(
    isRecord(correction) && correction.matchMode === 'exact',
    'Workspace corrections must use exact matching in V1',
  );
  demandTexts(correction, 'id', 'pattern', 'normalizedPattern', 'entityType', 'createdAt', 'updatedAt');
  demand(isOneOf(correction.kind, ['forceDetect', 'forceSkip']), 'Workspace correction kind is invalid');
  demand(isOneOf(correction.risk, ['normal', 'high']), 'Workspace correction risk is invalid');
  demand(isAbsentOrOneOf(correction.origin, CORRECTION_ORIGINS), 'Workspace correction origin is invalid');
  demand(
    isAbsentOr(correction.sourceWorkspaceId, isText),
    'Workspace correction sourceWorkspaceId must be a string',
  );
  demand(isBoolean(correction.enabled), 'Workspace correction enabled must be boolean');
  // The list is required but may be empty, for a correction that comes from no decision.
  demand(
    isListOf(correction.sourceDecisionIds, isText),
    'Workspace correction sourceDecisionIds must be a string array',
  );
}

/**
 * Accepts, for example, { categoryOverrides: { a: true }, restoredNames: ['b'] }. Both fields are
 * required, and both may be empty.
 */
const isOrgExemptions = (value: unknown) =>
  isRecord(value) &&
  isRecord(value.categoryOverrides) &&
  Object.values(value.categoryOverrides).every(isBoolean) &&
  isListOf(value.restoredNames, isText);

export function validateWorkspaceSnapshotV2(snapshot: unknown): asserts snapshot is WorkspaceSnapshotV2 {
  checkHead(snapshot, 2);
  demand(isAbsentOr(snapshot.orgExemptions, isOrgExemptions), 'Workspace orgExemptions is invalid');
  demand(isAbsentOr(snapshot.aiJobId, isText), 'Workspace aiJobId is invalid');
  validateInheritedPseudonymProfile(snapshot.inheritedPseudonymProfile);
  const { documents, events } = collectionsOf(snapshot);
  // Shared by all calls of the document validator, which is how a repeated id is noticed. The same
  // set then answers whether the active document exists, so the documents must be checked before
  // it.
  const ids = new Set<string>();
  for (const document of documents) validateDocumentV2(document, ids);
  const active = snapshot.activeDocumentId;
  // Null stands for no active document and is the only value that passes when there are no
  // documents. A missing field is refused.
  demand(
    active === null || (isText(active) && ids.has(active)),
    'WorkspaceSnapshotV2 activeDocumentId is invalid',
  );
  // Here only the shape of an event and its anchor are checked, not the texts and the action that
  // the first schema asks for.
  for (const event of events) {
    demand(isRecord(event), 'Workspace v2 review decision event is invalid');
    validateOccurrenceAnchorV2(event.occurrenceAnchor);
  }
}

/** A deep copy. The second schema checks more than the first, so the copy need not pass its validator. */
export function upgradeWorkspaceSnapshotToV2(snapshot: WorkspaceSnapshotV1): WorkspaceSnapshotV2 {
  // JSON drops fields that are undefined. The version is written after the spread, otherwise the
  // old 1 would win.
  const copy: Fields = { ...JSON.parse(JSON.stringify(snapshot)), schemaVersion: 2 };
  demand(
    isList(copy.documents) && isList(copy.reviewDecisionEvents),
    'WorkspaceSnapshotV1 document and decision collections are required',
  );
  for (const document of copy.documents) {
    // Gives false as soon as a level is not a record, and the list check below then refuses it.
    const entities = isRecord(document) && isRecord(document.detection) && document.detection.entities;
    demand(isList(entities), 'Workspace v2 detection snapshot is invalid');
    // An anchor that is present stays. A missing or null one becomes an empty object, which has no
    // kind and is therefore refused by the validator of the second schema.
    for (const entity of entities) if (isRecord(entity)) entity.anchor ??= {};
  }
  return copy as unknown as WorkspaceSnapshotV2;
}

/** Checks a snapshot of either schema. One of the second is answered itself, not a copy. */
export function normalizeWorkspaceSnapshot(snapshot: unknown): WorkspaceSnapshotV2 {
  // Only the exact number 1 takes this way. Any other version, or something that is no record,
  // goes on to the check of the second schema, which refuses whatever is not 2.
  if (isRecord(snapshot) && snapshot.schemaVersion === 1) {
    validateWorkspaceSnapshotV1(snapshot);
    return upgradeWorkspaceSnapshotToV2(snapshot);
  }
  validateWorkspaceSnapshotV2(snapshot);
  return snapshot;
}
