// The encrypted copies of a project's documents, beside its recovery point.

import { mkdir } from 'node:fs/promises';
import type { LegacyOfficeOrigin, SourceRef } from '#bridge/contract/sources.ts';
import type { RecoverySaveRequest } from '#bridge/contract/workspace.ts';
import { pathExists } from '#main/base/path-exists.ts';
import { sha256 } from '#main/base/sha256.ts';
import { readMarkdownDocument } from '#main/markdown/markdown-thread.ts';
import { peekSecureContainerHeader } from '#main/storage/container/secure-container.ts';
import type { ProtectedObjectStore } from '#main/storage/protected-object-store.ts';
import type { WorkspaceDocument } from '#shared/workspace/documents.ts';
import {
  keepStoredOcrPages,
  type OpenDocuments,
  referencedSource,
  sentBytes,
  sourceIdsOf,
  sourceOfBytes,
} from '../document-sources.ts';
import { demand } from '../v1/layout.ts';
import type { ProjectFolder } from './folders.ts';
import type { RecoveryPoint, SourceNote } from './point.ts';

const MAX_MARKDOWN_BYTES = 16 * 1024 ** 2;

export interface SourceServices {
  objects: ProtectedObjectStore;
  documents: OpenDocuments;
}

/** Writes only what `stored` doesn't have, and nothing when a source is missing. */
export async function writeSources(
  request: RecoverySaveRequest,
  folder: ProjectFolder,
  stored: RecoveryPoint | undefined,
  { objects, documents }: SourceServices,
): Promise<Record<string, SourceNote>> {
  const inputs = request.snapshot.documents.map(({ id }) => ({
    id,
    object: folder.source(id),
    ...sourceInput(request, id, documents),
  }));
  await mkdir(folder.sourcesPath, { recursive: true, mode: 0o700 });
  for (const { id, object, fingerprint, source } of inputs) {
    if (stored?.meta.sources?.[id]?.fingerprint === fingerprint && (await pathExists(object.filePath)))
      continue;
    await objects.write({ ...object, plaintext: await source.open() });
  }
  return Object.fromEntries(
    inputs.map(({ id, fingerprint, source }) => [
      id,
      { fingerprint, plaintextBytes: source.uncompressedBytes },
    ]),
  );
}

function sourceInput(request: RecoverySaveRequest, documentId: string, documents: OpenDocuments) {
  const bytes = sentBytes(request, documentId);
  if (bytes) return { source: sourceOfBytes(bytes), fingerprint: `inline:${sha256(bytes)}` };
  const source = referencedSource(request, documentId, documents);
  demand(source, 'WORKSPACE_SOURCE_MISSING', '自动恢复记录缺少有效的文档源引用');
  return { source, fingerprint: referenceFingerprint(source.sourceId, source.uncompressedBytes) };
}

export const referenceFingerprint = (sourceId: string | undefined, size: number): string =>
  `source-ref:${sourceId}:${size}`;

/** Registers all sources of a point or none. They stay encrypted, and are read when they are needed. */
export async function registerSources(
  { meta, snapshot }: RecoveryPoint,
  folder: ProjectFolder,
  { objects, documents }: SourceServices,
): Promise<Record<string, SourceRef>> {
  const sourceRefs: Record<string, SourceRef> = {};
  try {
    for (const document of snapshot.documents) {
      const size = await checkSource(document, meta.sources?.[document.id], folder, objects);
      const { sourceRef } = await documents.registerProvider({
        fileName: document.fileName,
        size,
        legacyOffice: document.legacyOffice as LegacyOfficeOrigin | undefined,
        provider: providerOf(folder.source(document.id), objects),
      });
      sourceRefs[document.id] = sourceRef;
    }
  } catch (error) {
    await documents.release(sourceIdsOf(sourceRefs));
    throw error;
  }
  keepStoredOcrPages(snapshot, sourceRefs, documents);
  return sourceRefs;
}

/** Answers its size. */
async function checkSource(
  { id, fileName, fileKind, detection }: WorkspaceDocument,
  note: SourceNote | undefined,
  folder: ProjectFolder,
  objects: ProtectedObjectStore,
): Promise<number> {
  demand(note, 'WORKSPACE_SOURCE_MISSING', `自动恢复记录缺少源文件：${fileName}`);
  const demandSameMarkdown = (isSame: unknown) =>
    demand(
      isSame,
      'WORKSPACE_MARKDOWN_SOURCE_HASH_MISMATCH',
      `Markdown 自动恢复源码哈希或 offset 映射不一致：${fileName}`,
    );
  const { filePath, objectType, objectId } = folder.source(id);
  const header = await peekSecureContainerHeader(filePath).catch(() => undefined);
  if (fileKind === 'markdown') demandSameMarkdown(header);
  demand(header, 'WORKSPACE_RECOVERY_INVALID', `自动恢复源文件已损坏：${fileName}`);
  demand(
    header.plaintextLength === note.plaintextBytes,
    'WORKSPACE_RECOVERY_INVALID',
    '自动恢复源文件长度不一致',
  );
  const sidecar = detection.markdownSourceSidecar;
  if (fileKind === 'markdown' && sidecar) {
    // The review's offsets are good only for the text that they were taken from.
    const reading = await objects
      .readBuffer(filePath, objectType, objectId, MAX_MARKDOWN_BYTES)
      .then((bytes) => readMarkdownDocument(fileName, bytes, { expectedHash: sidecar.scanTextSha256 }))
      .catch(() => undefined);
    demandSameMarkdown(reading?.sidecar.sourceSha256 === sidecar.sourceSha256);
  }
  return note.plaintextBytes;
}

function providerOf(
  { filePath, objectType, objectId }: ReturnType<ProjectFolder['source']>,
  objects: ProtectedObjectStore,
) {
  return {
    openReadStream: () => objects.createReadStream(filePath, objectType, objectId),
    async readRange(start: number, length: number) {
      const reader = await objects.open(filePath, objectType, objectId);
      try {
        return await reader.readRange({ start, length });
      } finally {
        await reader.close();
      }
    },
    close: async () => undefined,
  };
}
