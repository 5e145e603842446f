// A recovery point: the snapshot of a project, and what says which parts and source files belong to it.

import { constants } from 'node:buffer';
import { Readable } from 'node:stream';
import type { RecoveryItem } from '#bridge/contract/workspace.ts';
import type { ProtectedObjectStore } from '#main/storage/protected-object-store.ts';
import { codeOf } from '#shared/errors.ts';
import type { WorkspaceDocument } from '#shared/workspace/documents.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { fillGaps, type Gap } from '#shared/workspace/snapshot-parts.ts';
import { normalizeWorkspaceSnapshot } from '#shared/workspace/validate-snapshot.ts';
import { demand, WorkspaceArchiveError } from '../v1/layout.ts';
import type { ProjectFolder } from './folders.ts';
import { NO_PARTS, readParts, type StoredParts } from './parts.ts';

/** What can be read back as one text. */
const MAX_POINT_BYTES = constants.MAX_STRING_LENGTH;

export interface SourceNote {
  /** Only tells whether the file has to be written again. */
  fingerprint: string;
  plaintextBytes: number;
  /** The name of its file. Earlier versions gave it the document's id. */
  file?: string;
}

/** As it is stored: earlier ones, of the second schema, have their snapshot in one piece. */
export interface RecoveryPoint {
  schemaVersion: 2 | 3;
  meta: {
    schemaVersion: 2;
    projectId: string;
    projectName: string;
    updatedAt: string;
    savedAt: string;
    lastAutosavedRevision: number;
    formalFilePath: string | null;
    documentCount: number;
    documentNames: string[];
    /** By document id. */
    sources: Record<string, SourceNote>;
    sessionId?: string;
    format: 'v2' | 'v3';
  };
  snapshot: WorkspaceSnapshotV2;
  gaps?: Gap[];
  parts?: StoredParts;
}

export async function writePoint(
  objects: ProtectedObjectStore,
  folder: ProjectFolder,
  point: RecoveryPoint,
): Promise<void> {
  const bytes = Buffer.from(JSON.stringify(point));
  demand(
    bytes.length <= MAX_POINT_BYTES,
    'WORKSPACE_RECOVERY_TOO_LARGE',
    '审查内容过大，无法自动保存；请保存为审查文件',
  );
  await objects.write({ ...folder.point, plaintext: Readable.from([bytes]) });
}

/** With `protectedWrite` no password is needed; that is for bookkeeping, never for what the user gets to see. */
export async function readPoint(
  objects: ProtectedObjectStore,
  folder: ProjectFolder,
  protectedWrite: boolean,
): Promise<RecoveryPoint> {
  const { filePath, objectType, objectId } = folder.point;
  const read = protectedWrite ? objects.readBufferForProtectedWrite : objects.readBuffer;
  return explainingDamage(async () => {
    const point: RecoveryPoint = JSON.parse(
      (await read.call(objects, filePath, objectType, objectId, MAX_POINT_BYTES)).toString(),
    );
    demand(
      (point.schemaVersion === 2 || point.schemaVersion === 3) && point.meta?.schemaVersion === 2,
      'WORKSPACE_RECOVERY_UNSUPPORTED',
      '不支持的自动恢复记录版本',
    );
    const snapshot = point.gaps?.length ? point.snapshot : normalizeWorkspaceSnapshot(point.snapshot);
    demand(
      snapshot.projectId === point.meta.projectId && snapshot.projectId === folder.projectId,
      'WORKSPACE_RECOVERY_MISMATCH',
      '自动恢复记录元数据不一致',
    );
    return { ...point, snapshot };
  });
}

/** The snapshot in one piece, without the documents of which a part is damaged. */
export async function readWholeSnapshot(
  objects: ProtectedObjectStore,
  folder: ProjectFolder,
  { snapshot, gaps = [], parts = NO_PARTS }: RecoveryPoint,
): Promise<{ snapshot: WorkspaceSnapshotV2; lost: WorkspaceDocument[] }> {
  if (gaps.length === 0) return { snapshot, lost: [] };
  return explainingDamage(async () => {
    const needed = new Set(gaps.flatMap(([, ids]) => ids));
    const unfilled = fillGaps(snapshot, gaps, await readParts(parts, needed, folder, objects));
    const lost = new Set(unfilled.map(([[list, at]]) => (list === 'documents' ? at : undefined)));
    const documents = snapshot.documents.filter((_, at) => !lost.has(at));
    demand(
      !lost.has(undefined) && (lost.size === 0 || documents.length > 0),
      'WORKSPACE_RECOVERY_INVALID',
      '自动恢复记录无法读取或已经损坏',
    );
    const isActiveLost = !documents.some(({ id }) => id === snapshot.activeDocumentId);
    const activeDocumentId = isActiveLost ? (documents[0]?.id ?? null) : snapshot.activeDocumentId;
    return {
      snapshot: normalizeWorkspaceSnapshot({ ...snapshot, documents, activeDocumentId }),
      lost: snapshot.documents.filter((_, at) => lost.has(at)),
    };
  });
}

async function explainingDamage<Result>(read: () => Promise<Result>): Promise<Result> {
  try {
    return await read();
  } catch (cause) {
    if (cause instanceof WorkspaceArchiveError || codeOf(cause)?.startsWith('KEY_HIERARCHY_')) throw cause;
    throw new WorkspaceArchiveError('WORKSPACE_RECOVERY_INVALID', '自动恢复记录无法读取或已经损坏', {
      cause,
    });
  }
}

export function itemOf({ meta, snapshot }: RecoveryPoint): RecoveryItem {
  const { projectId, projectName, documentCount, documentNames, lastAutosavedRevision } = meta;
  return {
    projectId,
    projectName,
    updatedAt: meta.savedAt || snapshot.updatedAt,
    documentCount,
    documentNames,
    fileKinds: snapshot.documents.map(({ fileKind }) => fileKind),
    lastAutosavedRevision,
    hasFormalFile: !!meta.formalFilePath,
  };
}

/** Stands for a point until the password is given. */
export function lockedItem(projectId: string, modified: Date): RecoveryItem {
  return {
    projectId,
    projectName: '受保护的临时审查',
    updatedAt: modified.toISOString(),
    documentCount: 0,
    documentNames: [],
    fileKinds: [],
    lastAutosavedRevision: 0,
    hasFormalFile: false,
  };
}
