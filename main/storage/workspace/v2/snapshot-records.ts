// How a snapshot is dealt out to the entries of the second layout, and whether it fits into them.

import { isRecord } from '#shared/unknown-values.ts';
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

/** Counts the bytes of the compact JSON text without ever holding more of it than one element of a list. */
export function exceedsJsonEntryLimit(value: unknown, limit: number = QAV_V2_LIMITS.maxJsonBytes): boolean {
  let total = 0;
  const add = (bytes: number) => {
    total += bytes;
    return total > limit;
  };
  function exceeds(part: unknown): boolean {
    if (Array.isArray(part))
      return add(1 + Math.max(1, part.length)) || part.some((item) => add(jsonBytes(item)));
    if (!isRecord(part)) return add(jsonBytes(part));
    const keys = Object.keys(part).filter((key) => part[key] !== undefined);
    return (
      add(1 + Math.max(1, keys.length)) || keys.some((key) => add(jsonBytes(key) + 1) || exceeds(part[key]))
    );
  }
  return exceeds(value);
}

function jsonBytes(value: unknown): number {
  try {
    return Buffer.byteLength(JSON.stringify(value) ?? 'null');
  } catch (error) {
    // Longer than a string can be.
    if (error instanceof RangeError) return Number.POSITIVE_INFINITY;
    throw error;
  }
}
