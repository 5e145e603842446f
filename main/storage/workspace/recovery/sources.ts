// The encrypted copies of a project's documents, beside its recovery point.

import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import type { Readable } from 'node:stream';
import { finished } from 'node:stream/promises';
import type { LegacyOfficeOrigin, SourceRef } from '#bridge/contract/sources.ts';
import type { DamagedDocument, RecoverySaveRequest } from '#bridge/contract/workspace.ts';
import { pathExists } from '#main/base/path-exists.ts';
import { sha256 } from '#main/base/sha256.ts';
import { readMarkdownDocument } from '#main/markdown/markdown-thread.ts';
import { peekSecureContainerHeader } from '#main/storage/container/secure-container.ts';
import type { ProtectedObjectStore } from '#main/storage/protected-object-store.ts';
import { codedError, codeOf } from '#shared/errors.ts';
import type { WorkspaceDocument } from '#shared/workspace/documents.ts';
import type { WorkspaceSource } from '../container-zip.ts';
import {
  keepStoredOcrPages,
  type OpenDocuments,
  referencedSource,
  sentBytes,
  sourceIdsOf,
  sourceOfBytes,
} from '../document-sources.ts';
import { isDamage } from '../qav-format.ts';
import { demand } from '../v1/layout.ts';
import type { ProjectFolder } from './folders.ts';
import type { RecoveryPoint, SourceNote } from './point.ts';

const MAX_MARKDOWN_BYTES = 16 * 1024 ** 2;
/** The point beside it was written by this version, under the same name. */
const DAMAGED_HEADER =
  /^(?:PROTECTED_OBJECT_(?:MISMATCH|KEY_SLOT_INVALID)|SECURE_CONTAINER_UNSUPPORTED_VERSION)$/;

export interface SourceServices {
  objects: ProtectedObjectStore;
  documents: OpenDocuments;
}

export type SourceNotes = Record<string, SourceNote>;

/**
 * Writes only what `stored` doesn't have, over nothing that it has, and nothing when a source is missing. The review of
 * an opened point reads its sources from there. A document's id is made of its path, so whoever has a guess at a party's
 * name could try it on a file that is called by the id.
 */
export async function writeSources(
  request: RecoverySaveRequest,
  folder: ProjectFolder,
  { stored = {}, opened = {} }: Partial<Record<'stored' | 'opened', SourceNotes>>,
  { objects, documents }: SourceServices,
): Promise<SourceNotes> {
  const inputs = request.snapshot.documents.map(({ id }) => ({
    id,
    ...sourceInput(request, id, documents),
  }));
  await mkdir(folder.sourcesPath, { recursive: true, mode: 0o700 });
  const notes: SourceNotes = {};
  for (const { id, fingerprint, source } of inputs) {
    const known = [opened[id], stored[id]].find((note) => note?.fingerprint === fingerprint);
    if (known && (await pathExists(sourceFile(folder, id, known).filePath))) {
      notes[id] = known;
      continue;
    }
    const file = randomUUID();
    await writeSource(source, folder.source(file), objects);
    notes[id] = { fingerprint, plaintextBytes: source.uncompressedBytes, file };
  }
  return notes;
}

/** A source that can't be read is as good as none: the page may still have its bytes. */
async function writeSource(
  source: WorkspaceSource,
  target: ReturnType<ProjectFolder['source']>,
  objects: ProtectedObjectStore,
): Promise<void> {
  let unreadable: unknown;
  async function* plaintext() {
    try {
      yield* await source.open();
    } catch (error) {
      unreadable = error;
      throw error;
    }
  }
  try {
    await objects.write({ ...target, plaintext: plaintext() });
  } catch (error) {
    throw unreadable
      ? codedError('WORKSPACE_SOURCE_MISSING', '文档的原件已无法读取', { cause: unreadable })
      : error;
  }
}

export const sourceFile = (folder: ProjectFolder, documentId: string, note?: Pick<SourceNote, 'file'>) =>
  folder.source(note?.file ?? documentId);

function sourceInput(request: RecoverySaveRequest, documentId: string, documents: OpenDocuments) {
  const bytes = sentBytes(request, documentId);
  if (bytes) return { source: sourceOfBytes(bytes), fingerprint: `inline:${sha256(bytes)}` };
  const source = referencedSource(request, documentId, documents);
  demand(source, 'WORKSPACE_SOURCE_MISSING', '自动恢复记录缺少有效的文档源引用');
  return { source, fingerprint: referenceFingerprint(source.sourceId, source.uncompressedBytes) };
}

/** No password is needed: the user goes on with an opened review while the keys are locked. */
export async function openSource(
  { filePath, objectType, objectId }: ReturnType<ProjectFolder['source']>,
  objects: ProtectedObjectStore,
): Promise<Readable> {
  const reader = await objects.openWithAccess(filePath, objectType, objectId, true);
  return reader.createReadStream().once('close', () => void reader.close().catch(() => undefined));
}

export const referenceFingerprint = (sourceId: string | undefined, size: number): string =>
  `source-ref:${sourceId}:${size}`;

/** Registers the sources of a point. They stay encrypted, and are read when they are needed. */
export async function registerSources(
  { meta, snapshot }: Pick<RecoveryPoint, 'meta' | 'snapshot'>,
  folder: ProjectFolder,
  { objects, documents }: SourceServices,
): Promise<{
  damagedDocuments: DamagedDocument[];
  sourceRefs: Record<string, SourceRef>;
  notes: SourceNotes;
}> {
  const notes: SourceNotes = {};
  const sourceRefs: Record<string, SourceRef> = {};
  const damagedDocuments: DamagedDocument[] = [];
  try {
    for (const document of snapshot.documents) {
      const { id, fileName, legacyOffice } = document;
      const { plaintextBytes: size = 0, file } = meta.sources?.[id] ?? {};
      const source = sourceFile(folder, id, { file });
      // A power failure may have taken one of them, and must not cost the review of the others.
      if (!(await isSound(document, size, source, objects))) {
        damagedDocuments.push({ id, fileName, size, isReviewLost: false });
        continue;
      }
      const { sourceRef } = await documents.registerProvider({
        fileName,
        size,
        legacyOffice: legacyOffice as LegacyOfficeOrigin | undefined,
        provider: providerOf(source, objects),
      });
      documents.keepCopy(sourceRef.id);
      sourceRefs[id] = sourceRef;
      notes[id] = {
        fingerprint: referenceFingerprint(sourceRef.id, size),
        plaintextBytes: size,
        file,
      };
    }
  } catch (error) {
    await documents.release(sourceIdsOf(sourceRefs));
    throw error;
  }
  keepStoredOcrPages(snapshot, sourceRefs, documents);
  return { sourceRefs, damagedDocuments, notes };
}

/** Fails when the source can't be read for now: it may be whole. */
async function isSound(
  { fileName, fileKind, detection }: WorkspaceDocument,
  size: number,
  { filePath, objectType, objectId }: ReturnType<ProjectFolder['source']>,
  objects: ProtectedObjectStore,
): Promise<boolean> {
  if (!(await pathExists(filePath))) return false;
  try {
    if ((await peekSecureContainerHeader(filePath)).plaintextLength !== size) return false;
    const sidecar = detection.markdownSourceSidecar;
    if (fileKind !== 'markdown' || !sidecar) {
      await finished((await objects.createReadStream(filePath, objectType, objectId)).resume());
      return true;
    }
    const bytes = await objects.readBuffer(filePath, objectType, objectId, MAX_MARKDOWN_BYTES);
    // The review's offsets are good only for the text that they were taken from.
    const reading = await readMarkdownDocument(fileName, bytes, {
      expectedHash: sidecar.scanTextSha256,
    }).catch(() => undefined);
    return reading?.sidecar.sourceSha256 === sidecar.sourceSha256;
  } catch (error) {
    if (isDamage(error) || DAMAGED_HEADER.test(codeOf(error) ?? '')) return false;
    throw error;
  }
}

function providerOf(source: ReturnType<ProjectFolder['source']>, objects: ProtectedObjectStore) {
  const { filePath, objectType, objectId } = source;
  return {
    openReadStream: () => openSource(source, objects),
    async readRange(start: number, length: number) {
      const reader = await objects.openWithAccess(filePath, objectType, objectId, true);
      try {
        return await reader.readRange({ start, length });
      } finally {
        await reader.close();
      }
    },
    close: async () => undefined,
  };
}
