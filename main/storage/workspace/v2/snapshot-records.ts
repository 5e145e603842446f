// How a snapshot is dealt out to the entries of the second layout, and whether it fits into them.

import { jsonPieces } from '#main/base/json-blocks.ts';
import { isObject } from '#shared/unknown-values.ts';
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

/** Below this, writing the text takes no time worth saving. */
const QUICKLY_WRITTEN_BYTES = 8 * 1024 ** 2;

/** Counts the bytes of the compact JSON text without ever holding more than a few elements of a list. */
export function exceedsJsonEntryLimit(value: unknown, limit: number = QAV_V2_LIMITS.maxJsonBytes): boolean {
  let total = 0;
  let isLarge = false;
  try {
    for (const piece of jsonPieces(value)) {
      total += Buffer.byteLength(piece);
      if (total > limit) return true;
      if (isLarge || total < QUICKLY_WRITTEN_BYTES) continue;
      isLarge = true;
      if (leastJsonBytes(value) > limit) return true;
    }
    return false;
  } catch (error) {
    // Longer than a string can be.
    if (error instanceof RangeError) return true;
    throw error;
  }
}

/** The text has as many bytes or a few more. Most large values are told by it, in a sixth of the time. */
function leastJsonBytes(value: unknown): number {
  if (typeof value === 'string') return value.length + 2;
  if (!isObject(value)) return 1;
  let bytes = 1;
  if (Array.isArray(value)) for (const member of value) bytes += leastJsonBytes(member) + 1;
  else
    for (const name in value)
      if (value[name] !== undefined) bytes += name.length + 4 + leastJsonBytes(value[name]);
  return bytes;
}
