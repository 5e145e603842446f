import { readZipEntry, withZipFile } from '#main/base/zip/ranged-zip.ts';
import { messageOf } from '#shared/errors.ts';
import type { WorkspaceSnapshotV1 } from '#shared/workspace/snapshot.ts';
import {
  normalizeWorkspaceSnapshot,
  validateWorkspaceSnapshotV1,
} from '#shared/workspace/validate-snapshot.ts';
import { hasQavExtension } from '../qav-format.ts';
import {
  demand,
  QAV_V1_ARCHIVE_LIMITS,
  type QavV1Manifest,
  SNAPSHOT_ENTRY,
  WorkspaceArchiveError,
} from './layout.ts';
import type { OcrPageCache } from './ocr-exchange.ts';
import { type QavV1Content, readQavV1 } from './reader.ts';
import { type QavV1WriteRequest, writeQavV1 } from './writer.ts';

/** Workspace files of the first layout: plain ZIP archives, not encrypted. */
export class WorkspaceArchive {
  readonly #ocrPages: OcrPageCache;

  constructor(ocrPages: OcrPageCache) {
    this.#ocrPages = ocrPages;
  }

  /** Fails with "WORKSPACE_V1_REQUIRES_V2" for a project that this layout couldn't open again. */
  write(request: QavV1WriteRequest): Promise<QavV1Manifest> {
    return writeQavV1(request, this.#ocrPages);
  }

  readV2(filePath: string): Promise<QavV1Content> {
    return readQavV1(filePath, this.#ocrPages);
  }

  /** For callers that know only Word files, PDFs and pictures. */
  async read(
    filePath: string,
  ): Promise<Pick<QavV1Content, 'manifest' | 'sources'> & { snapshot: WorkspaceSnapshotV1 }> {
    const { manifest, snapshot, sources } = await this.readV2(filePath);
    demand(
      snapshot.documents.every(({ fileKind }) => fileKind !== 'markdown' && fileKind !== 'excel'),
      'WORKSPACE_RUNTIME_V2_REQUIRED',
      'Markdown/Excel workspace cannot be represented by the v1 runtime contract',
    );
    const older: unknown = { ...snapshot, schemaVersion: 1 };
    try {
      validateWorkspaceSnapshotV1(older);
    } catch (error) {
      throw new WorkspaceArchiveError(
        'WORKSPACE_RUNTIME_V2_REQUIRED',
        messageOf(error, '该审查文件需要 Markdown v2 审查界面'),
      );
    }
    return { manifest, snapshot: older, sources };
  }

  /** For callers outside the application that list such files. One that can't be read has none. */
  async countReusableCorrections(filePath: string): Promise<number> {
    if (!hasQavExtension(filePath)) return 0;
    return withZipFile(filePath, {}, async (zip) => {
      const entry = zip.entries.get(SNAPSHOT_ENTRY);
      if (!entry || entry.size > QAV_V1_ARCHIVE_LIMITS.maxJsonBytes) return 0;
      const snapshot = normalizeWorkspaceSnapshot(JSON.parse((await readZipEntry(zip, entry)).toString()));
      return snapshot.workspaceCorrections.filter(({ enabled }) => enabled === true).length;
    }).catch(() => 0);
  }
}
