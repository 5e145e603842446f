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
    aiJobId: snapshot.aiJobId,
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

/** Of each list, to tell roughly how long its text is. */
const SAMPLE_ITEMS = 20;

/** Counts the bytes of the compact JSON text without ever holding more than a few elements of a list. */
export function exceedsJsonEntryLimit(value: unknown, limit: number = QAV_V2_LIMITS.maxJsonBytes): boolean {
  let total = 0;
  try {
    // Most values beyond the limit are told by their least length, in a sixth of the time.
    if (leastJsonBytes(value, SAMPLE_ITEMS) > limit && leastJsonBytes(value) > limit) return true;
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

/** The text has as many bytes or a few more. With `mostItems`, an estimate from so many elements of each list. */
function leastJsonBytes(value: unknown, mostItems = Number.POSITIVE_INFINITY): number {
  if (typeof value === 'string') return value.length + 2;
  if (!isObject(value)) return 1;
  if (Array.isArray(value)) {
    const step = Math.max(1, Math.ceil(value.length / mostItems));
    let bytes = 0;
    for (let index = 0; index < value.length; index += step)
      bytes += leastJsonBytes(value[index], mostItems) + 1;
    return 1 + step * bytes;
  }
  let bytes = 1;
  for (const name in value)
    if (value[name] !== undefined) bytes += name.length + 4 + leastJsonBytes(value[name], mostItems);
  return bytes;
}
