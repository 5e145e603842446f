// Saves a project as an encrypted file, and moves its sources over to that file.

import { access, realpath } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { Readable } from 'node:stream';
import { finished } from 'node:stream/promises';
import type { SourceRef } from '#bridge/contract/sources.ts';
import type { DamagedDocument, WorkspaceSaveRequest } from '#bridge/contract/workspace.ts';
import { codedError } from '#shared/errors.ts';
import { trimmedTextOf } from '#shared/unknown-values.ts';
import { normalizeWorkspaceSnapshot } from '#shared/workspace/validate-snapshot.ts';
import { SecureContainerReader } from '../container/secure-container-reader.ts';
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
import { HydratedWorkspace } from './hydrated-workspace.ts';
import { sniffQavFormat } from './qav-format.ts';
import { snapshotNeedsV3 } from './v2/snapshot-records.ts';

const IS_WINDOWS = process.platform === 'win32';

/** The recovery points, which lie on the machine's own disk. */
export interface SourceCopies {
  copiesOf(request: WorkspaceSaveRequest): Promise<Sources>;
}

type Sources = Record<string, WorkspaceSource>;

export async function saveV2(
  request: WorkspaceSaveRequest,
  manager: QavContainerManager,
  documents: OpenDocuments,
  copies: SourceCopies,
): Promise<{ sourceRefs: Record<string, SourceRef>; format: 'v2' | 'v3' }> {
  const { filePath, snapshot } = request;
  // The writer would make a folder that was renamed or unplugged anew, and leave an older review in the real one.
  await access(dirname(filePath));
  const { old, isInPlace } = await openOrigin(request, manager);
  // To be released is to be forgotten.
  const origins = Object.entries(request.sourceRefs ?? {}).map(
    ([documentId, reference]) => [documentId, documents.importedFrom.get(reference.id)] as const,
  );
  let takeUpAgain = () => {};
  try {
    const wasV3 = old?.manifest.schemaVersion === 3;
    const isV3 = wasV3 || request.format === 'v3' || snapshotNeedsV3(snapshot);
    if (isInPlace && old && !wasV3 && isV3) {
      throw codedError(
        'WORKSPACE_V3_SAVE_AS_REQUIRED',
        '审查内容需升级存储格式，请另存到其他路径；原文件未修改',
      );
    }
    // The references stay good until the new ones are there, also when the save fails at its last step.
    const beforeReplace = async () => {
      const target = await identityOf(filePath);
      takeUpAgain = await SecureContainerReader.suspend(async (path) => (await identityOf(path)) === target);
    };
    const format = await withReadableSources(
      request,
      chooseSources(request, old, documents),
      copies,
      (sources) =>
        manager.saveSnapshot(
          filePath,
          snapshot,
          sources,
          IS_WINDOWS && isInPlace ? beforeReplace : undefined,
          isV3,
        ),
    );
    // It has been read back, and holds this snapshot.
    const written = await manager.openCompatible(filePath, true);
    const sourceRefs = await registerOpened(
      new HydratedWorkspace(written, normalizeWorkspaceSnapshot(snapshot)),
      documents,
      (id) => (sentBytes(request, id) ? undefined : request.sourceRefs?.[id]?.id),
    );
    for (const [documentId, path] of origins) {
      if (path && sourceRefs[documentId]) documents.importedFrom.set(sourceRefs[documentId].id, path);
    }
    // The file is saved, and the page needs the new references, also when the old file's drive has gone.
    await documents.release(sourceIdsOf(request.sourceRefs)).catch(() => undefined);
    return { sourceRefs, format };
  } finally {
    takeUpAgain();
    await old?.close().catch(() => undefined);
  }
}

/** From here on the file stays open for as long as one of its sources is held. */
export async function registerOpened(
  opened: HydratedWorkspace,
  documents: OpenDocuments,
  formerIdOf: (documentId: string) => string | undefined = () => undefined,
): Promise<Record<string, SourceRef>> {
  const sourceRefs = await opened.registerSources(documents);
  for (const [documentId, { id }] of Object.entries(sourceRefs))
    documents.keepCopy(id, formerIdOf(documentId));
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

/** The drive of an opened review may have gone, with the documents that are read from there. */
async function withReadableSources<Result>(
  request: WorkspaceSaveRequest,
  sources: Sources,
  copies: SourceCopies,
  save: (sources: Sources) => Promise<Result>,
): Promise<Result> {
  let hasFailed = false;
  async function* bytesOf(source: WorkspaceSource) {
    try {
      yield* await source.open();
    } catch (error) {
      hasFailed = true;
      throw error;
    }
  }
  const watched = Object.entries(sources).map(([id, source]) => [
    id,
    { ...source, open: () => bytesOf(source) },
  ]);
  try {
    return await save(Object.fromEntries(watched));
  } catch (cause) {
    if (!hasFailed) throw cause;
    const readable: Sources = {};
    const lost: DamagedDocument[] = [];
    const copied = await copies.copiesOf(request);
    for (const { id, fileName } of request.snapshot.documents) {
      const source = (await canBeRead(sources[id])) ? sources[id] : copied[id];
      if (source) readable[id] = source;
      else lost.push({ id, fileName, size: sources[id].uncompressedBytes, isReviewLost: false });
    }
    if (lost.length === 0) return save(readable);
    const names = lost.map(({ fileName }) => `“${fileName}”`).join('、');
    throw codedError(
      'WORKSPACE_SOURCE_UNREADABLE',
      `无法读取${names}的原件，请重新连接审查文件所在的磁盘后再保存`,
      { cause, details: lost },
    );
  }
}

async function canBeRead(source: WorkspaceSource): Promise<boolean> {
  try {
    await finished(Readable.from(await source.open()).resume());
    return true;
  } catch {
    return false;
  }
}

function chooseSources(
  request: WorkspaceSaveRequest,
  old: QavReader | undefined,
  documents: OpenDocuments,
): Sources {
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
        : // A document that was corrected and added again may have the id of its old version.
          (referencedSource(request, id, documents) ?? stored.get(id));
      if (!source) throw codedError('QAV_V2_SOURCE_MISSING', `缺少文档源引用：${fileName}`);
      return [id, source];
    }),
  );
}
