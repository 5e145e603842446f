// Saves a project as an encrypted file, and moves its sources over to that file.

import { realpath } from 'node:fs/promises';
import { resolve } from 'node:path';
import type { SourceRef } from '#bridge/contract/sources.ts';
import type { WorkspaceSaveRequest } from '#bridge/contract/workspace.ts';
import { codedError } from '#shared/errors.ts';
import { trimmedTextOf } from '#shared/unknown-values.ts';
import type { QavContainerManager, QavReader } from './container-manager.ts';
import type { WorkspaceSource } from './container-zip.ts';
import {
  keepStoredOcrPages,
  type OpenDocuments,
  referencedSource,
  sentBytes,
  sourceIdsOf,
  sourceOfBytes,
} from './document-sources.ts';
import type { HydratedWorkspace } from './hydrated-workspace.ts';
import { QavHydrator } from './hydrator.ts';
import { sniffQavFormat } from './qav-format.ts';
import { snapshotNeedsV3 } from './v2/snapshot-records.ts';

const IS_WINDOWS = process.platform === 'win32';

export async function saveV2(
  request: WorkspaceSaveRequest,
  manager: QavContainerManager,
  documents: OpenDocuments,
): Promise<{ sourceRefs: Record<string, SourceRef>; format: 'v2' | 'v3' }> {
  const { filePath, snapshot } = request;
  const { old, isInPlace } = await openOrigin(request, manager);
  // To be released is to be forgotten.
  const origins = Object.entries(request.sourceRefs ?? {}).map(
    ([documentId, reference]) => [documentId, documents.importedFrom.get(reference.id)] as const,
  );
  const release = async () => {
    await documents.release(sourceIdsOf(request.sourceRefs));
    await old?.close();
  };
  try {
    const wasV3 = old?.manifest.schemaVersion === 3;
    if (isInPlace && old && !wasV3 && (request.format === 'v3' || snapshotNeedsV3(snapshot))) {
      throw codedError(
        'WORKSPACE_V3_SAVE_AS_REQUIRED',
        '审查内容需升级存储格式，请另存到其他路径；原文件未修改',
      );
    }
    // Windows replaces no open file. Elsewhere the references stay good until the new ones are there, also when
    // the save fails at its last step.
    const beforeReplace = IS_WINDOWS && isInPlace ? release : undefined;
    const sources = chooseSources(request, old, documents);
    const format = await manager.saveSnapshot(
      filePath,
      snapshot,
      sources,
      beforeReplace,
      request.format === 'v3' || wasV3,
    );
    const sourceRefs = await registerOpened(
      await new QavHydrator(manager).openForProtectedWrite(filePath),
      documents,
    );
    for (const [documentId, path] of origins) {
      if (path && sourceRefs[documentId]) documents.importedFrom.set(sourceRefs[documentId].id, path);
    }
    // The file is saved, and the page needs the new references, also when the old file's drive has gone.
    await release().catch(() => undefined);
    return { sourceRefs, format };
  } finally {
    await old?.close().catch(() => undefined);
  }
}

/** From here on the file stays open for as long as one of its sources is held. */
export async function registerOpened(
  opened: HydratedWorkspace,
  documents: OpenDocuments,
): Promise<Record<string, SourceRef>> {
  const sourceRefs = await opened.registerSources(documents);
  keepStoredOcrPages(opened.snapshot, sourceRefs, documents);
  return sourceRefs;
}

/** The file that the project came from, if that is an encrypted one. */
async function openOrigin(
  { filePath, sourceFilePath = filePath }: WorkspaceSaveRequest,
  manager: QavContainerManager,
): Promise<{ old?: QavReader; isInPlace: boolean }> {
  const path = trimmedTextOf(sourceFilePath);
  const format = path && (await sniffQavFormat(path).catch(() => undefined));
  if (!format) return { isInPlace: false };
  const isInPlace = (await identityOf(path)) === (await identityOf(filePath));
  if (format === 'v1') {
    if (isInPlace)
      throw codedError('WORKSPACE_LEGACY_SAVE_AS_REQUIRED', '旧版审查文件需另存到其他路径，原文件未修改');
    return { isInPlace };
  }
  const opening = manager.openCompatible(path, true);
  // Saving under another name is the way out when the own file has been damaged.
  return { old: await (isInPlace ? opening : opening.catch(() => undefined)), isInPlace };
}

async function identityOf(path: string): Promise<string> {
  const real = await realpath(path).catch(() => resolve(path));
  return IS_WINDOWS ? real.toLowerCase() : real;
}

function chooseSources(
  request: WorkspaceSaveRequest,
  old: QavReader | undefined,
  documents: OpenDocuments,
): Record<string, WorkspaceSource> {
  const stored = new Map<string, WorkspaceSource>();
  // The file of another project may have other documents under the same ids.
  if (old?.workspaceIndex.projectId === request.projectId) {
    for (const { id, sourceBytes } of old.manifest.documents) {
      stored.set(id, { uncompressedBytes: sourceBytes, open: () => old.openDocumentSource(id) });
    }
  }
  return Object.fromEntries(
    request.snapshot.documents.map(({ id, fileName }) => {
      const bytes = sentBytes(request, id);
      const source = bytes
        ? sourceOfBytes(bytes)
        : (stored.get(id) ?? referencedSource(request, id, documents));
      if (!source) throw codedError('QAV_V2_SOURCE_MISSING', `缺少文档源引用：${fileName}`);
      return [id, source];
    }),
  );
}
