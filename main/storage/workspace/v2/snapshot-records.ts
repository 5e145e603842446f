// How a snapshot is dealt out to the entries of the second layout, and whether it fits into them.

import { jsonPieces } from '#main/base/json-blocks.ts';
import type { WorkspaceDocument } from '#shared/workspace/documents.ts';
import type { WorkspaceSnapshot } from '#shared/workspace/snapshot.ts';
import { QAV_V2_LIMITS, type QavV2WorkspaceIndex } from './layout.ts';

export function projectRecordsOf(snapshot: WorkspaceSnapshot) {
  const { rulesetSnapshot, workspaceCorrections, inheritedPseudonymProfile } = snapshot;
  const workspaceIndex: QavV2WorkspaceIndex = {
    schemaVersion: 2,
    workspaceSchemaVersion: snapshot.schemaVersion,
    projectId: snapshot.projectId,
    projectName: snapshot.projectName,
    createdAt: snapshot.createdAt,
    updatedAt: snapshot.updatedAt,
    activeDocumentId: snapshot.activeDocumentId || null,
    contentRevision: snapshot.contentRevision,
    documentIds: snapshot.documents.map(({ id }) => id),
    entitySelection: snapshot.entitySelection,
    orgExemptions: snapshot.orgExemptions,
    folderBatch: snapshot.folderBatch,
  };
  return {
    workspaceIndex,
    projectMode: snapshot.projectModeSnapshot,
    rules: { rulesetSnapshot, workspaceCorrections, inheritedPseudonymProfile },
    profile: snapshot.profileSnapshot,
    decisions: snapshot.reviewDecisionEvents,
  };
}

export function documentMetaOf({ relativePath, route, legacyOffice }: WorkspaceDocument) {
  return { relativePath: relativePath ?? null, route, legacyOffice };
}

/** The recognised pages stand in entries of their own. */
export function documentStateOf({ detection, review, exportState }: WorkspaceDocument) {
  return { detection: detection && { ...detection, ocrCachePages: undefined }, review, exportState };
}

export function snapshotNeedsV3(snapshot: WorkspaceSnapshot): boolean {
  const records = [
    ...snapshot.documents.flatMap((document) => [documentStateOf(document), documentMetaOf(document)]),
    ...Object.values(projectRecordsOf(snapshot)),
  ];
  return records.some((record) => exceedsJsonEntryLimit(record));
}

/** Counts the bytes of the compact JSON text without ever holding more than a few elements of a list. */
export function exceedsJsonEntryLimit(value: unknown, limit: number = QAV_V2_LIMITS.maxJsonBytes): boolean {
  let total = 0;
  try {
    for (const piece of jsonPieces(value)) {
      total += Buffer.byteLength(piece);
      if (total > limit) return true;
    }
    return false;
  } catch (error) {
    // Longer than a string can be.
    if (error instanceof RangeError) return true;
    throw error;
  }
}
