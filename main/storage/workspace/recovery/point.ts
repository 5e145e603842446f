// A recovery point: the snapshot of a project, and what says which source files belong to it.

import { constants } from 'node:buffer';
import { Readable } from 'node:stream';
import type { RecoveryItem } from '#bridge/contract/workspace.ts';
import type { ProtectedObjectStore } from '#main/storage/protected-object-store.ts';
import { codeOf } from '#shared/errors.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { normalizeWorkspaceSnapshot } from '#shared/workspace/validate-snapshot.ts';
import { demand, WorkspaceArchiveError } from '../v1/layout.ts';
import type { ProjectFolder } from './folders.ts';

/** What can be read back as one text. */
const MAX_POINT_BYTES = constants.MAX_STRING_LENGTH;

export interface SourceNote {
  /** Only tells whether the file has to be written again. */
  fingerprint: string;
  plaintextBytes: number;
}

export interface RecoveryPoint {
  schemaVersion: 2;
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
  try {
    const point: RecoveryPoint = JSON.parse(
      (await read.call(objects, filePath, objectType, objectId, MAX_POINT_BYTES)).toString(),
    );
    demand(
      point.schemaVersion === 2 && point.meta?.schemaVersion === 2,
      'WORKSPACE_RECOVERY_UNSUPPORTED',
      '不支持的自动恢复记录版本',
    );
    const snapshot = normalizeWorkspaceSnapshot(point.snapshot);
    demand(
      snapshot.projectId === point.meta.projectId && snapshot.projectId === folder.projectId,
      'WORKSPACE_RECOVERY_MISMATCH',
      '自动恢复记录元数据不一致',
    );
    return { ...point, snapshot };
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
