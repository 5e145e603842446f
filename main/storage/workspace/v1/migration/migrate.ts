/*
 * Turns a plain archive of the oldest layout into an encrypted file of the next one, without
 * holding the sources in memory. The snapshot is parsed and checked first, then the entries that
 * no document uses, and the writer is started last and pulls each source through its checksum as
 * it copies. All of this runs inside the callback of `withOldArchive`, because the sources are
 * still read from the old file while the new one is written.
 */
import { access } from 'node:fs/promises';
import { resolve } from 'node:path';
import { hasQavExtension } from '#main/storage/workspace/qav-format.ts';
import {
  QAV_V2_LIMITS,
  QavV2ArchiveError,
  type QavV2DocumentPlan,
  type QavV2Manifest,
} from '#main/storage/workspace/v2/layout.ts';
import { cutOcrSegments } from '#main/storage/workspace/v2/ocr-segments.ts';
import {
  documentMetaOf,
  documentStateOf,
  projectRecordsOf,
} from '#main/storage/workspace/v2/snapshot-records.ts';
import { type QavV2WriteRequest, writeQavV2 } from '#main/storage/workspace/v2/writer.ts';
import { messageOf } from '#shared/errors.ts';
import { type Fields, isRecord, textOf } from '#shared/unknown-values.ts';
import type { WorkspaceSnapshotV1 } from '#shared/workspace/snapshot.ts';
import { validateWorkspaceSnapshotV1 } from '#shared/workspace/validate-snapshot.ts';
import { demand, QavV1MigrationError } from './migration-error.ts';
import {
  assertSafeV1ArchiveEntry,
  type CheckedEntry,
  type OldArchive,
  withOldArchive,
} from './old-archive.ts';
import { readDocuments, readTopLevelFields } from './snapshot-stream.ts';

export interface QavMigrationRequest extends Pick<QavV2WriteRequest, 'dek' | 'keySlots' | 'appVersion'> {
  sourcePath: string;
  targetPath: string;
}

/**
 * Held in a list parallel to the snapshot's documents: `parts[i]` belongs to `documents[i]`.
 */
interface DocumentParts {
  source: CheckedEntry;
  ocrSegments: QavV2DocumentPlan['ocrSegments'];
}

/** Makes an encrypted file of one of the oldest generation, which is only read, and never as a whole. */
export async function migrateQavV1ToV2({
  sourcePath,
  targetPath,
  ...writing
}: QavMigrationRequest): Promise<QavV2Manifest> {
  // Resolved first, so that a relative and an absolute spelling of one path compare as equal
  // below.
  const [source, target] = [resolve(sourcePath), resolve(targetPath)];
  demand(
    hasQavExtension(source) && hasQavExtension(target),
    'QAV_V1_EXTENSION_REQUIRED',
    '源文件和目标文件都必须使用 .qav 扩展名',
  );
  // Case is ignored because `A.qav` and `a.qav` are one file on many systems, and writing the
  // target would then hit the source.
  demand(
    source.toLowerCase() !== target.toLowerCase(),
    'QAV_V1_TARGET_MUST_DIFFER',
    '迁移必须另存为新文件，不能覆盖旧版 QAV',
  );
  // Stands outside the try, so a missing file keeps its own file system error instead of becoming
  // QAV_V1_MIGRATION_FAILED.
  await access(source);
  try {
    // Without the await here a rejection would bypass the catch below.
    return await withOldArchive(source, async (archive) => {
      const { snapshot, parts } = await readSnapshot(archive);
      await verifyUnusedEntries(archive, parts);
      return writeQavV2({
        ...writing,
        ...projectRecordsOf(snapshot),
        filePath: target,
        documents: snapshot.documents.map((document, index) => ({
          id: document.id,
          fileName: document.fileName,
          fileKind: document.fileKind,
          meta: { ...documentMetaOf(document), legacyOffice: undefined },
          state: documentStateOf(document),
          source: { uncompressedBytes: parts[index].source.size, open: parts[index].source.open },
          ocrSegments: parts[index].ocrSegments,
        })),
        auditEvents: [{ event: 'qav_v1_migrated', at: new Date().toISOString(), sourceSchemaVersion: 1 }],
      });
    });
  } catch (cause) {
    // Errors that already carry a code of either layout pass through; others, such as a JSON
    // syntax error, are wrapped with their cause.
    if (cause instanceof QavV1MigrationError || cause instanceof QavV2ArchiveError) throw cause;
    throw new QavV1MigrationError('QAV_V1_MIGRATION_FAILED', 'QAV V1 迁移失败', { cause });
  }
}

async function readSnapshot(
  archive: OldArchive,
): Promise<{ snapshot: WorkspaceSnapshotV1; parts: DocumentParts[] }> {
  // The snapshot is streamed twice, once for the small fields and once for the documents, and each
  // pass checks the checksum anew.
  const fields = await readTopLevelFields(archive.snapshot.open());
  const documents = new Map<string, Fields>();
  const parts: DocumentParts[] = [];
  for await (const document of readDocuments(archive.snapshot.open())) {
    demand(
      isRecord(document) && typeof document.id === 'string' && !documents.has(document.id),
      'QAV_V1_SNAPSHOT_INVALID',
      '旧版文档 ID 缺失或重复',
    );
    // The pages are taken out before the next document is assembled, so at most one document's
    // pages exist as records at a time.
    parts.push({ source: sourceOf(document, archive), ocrSegments: takeOcrPages(document) });
    documents.set(document.id, document);
  }
  const snapshot: unknown = { ...fields, documents: [...documents.values()] };
  try {
    validateWorkspaceSnapshotV1(snapshot);
  } catch (error) {
    throw new QavV1MigrationError('QAV_V1_SNAPSHOT_INVALID', messageOf(error, '旧版工作区结构无效'));
  }
  const { projectId, documentCount, activeDocumentId } = archive.manifest;
  // The manifest could be intact and still describe another project, so its identity, count and
  // active document must agree with what was parsed.
  demand(
    snapshot.projectId === projectId &&
      documents.size === documentCount &&
      snapshot.activeDocumentId === activeDocumentId,
    'QAV_V1_MANIFEST_MISMATCH',
    '旧版 manifest 与 workspace.json 不一致',
  );
  return { snapshot, parts };
}

function sourceOf({ id, sourceEntry }: Fields, archive: OldArchive): CheckedEntry {
  const name = assertSafeV1ArchiveEntry(textOf(sourceEntry));
  // Ties the entry to its own document: for id `b`, `documents/b/source.pdf` passes and
  // `documents/a/source.pdf` is refused.
  demand(
    name.startsWith(`documents/${id}/source`),
    'QAV_V1_SOURCE_ENTRY_INVALID',
    `文档 ${id} 的源文件路径无效`,
  );
  const source = archive.entries.get(name);
  demand(source, 'QAV_V1_SOURCE_MISSING', `文档 ${id} 缺少源文件或校验值`);
  demand(
    source.size <= QAV_V2_LIMITS.maxSourceBytes,
    'QAV_V1_LIMIT_EXCEEDED',
    `文档 ${id} 的源文件超过 4 GiB`,
  );
  return source;
}

/** As lines of text the pages take a fraction of the memory that they need as records. */
function takeOcrPages({ detection }: Fields): DocumentParts['ocrSegments'] {
  if (!isRecord(detection) || !Array.isArray(detection.ocrCachePages)) return [];
  const pages = detection.ocrCachePages;
  // Deleting the property releases the records, and keeps them out of the snapshot that is
  // validated and written.
  delete detection.ocrCachePages;
  return cutOcrSegments(
    pages,
    (page) => new QavV1MigrationError('QAV_V1_LIMIT_EXCEEDED', `OCR 第 ${page} 页超过 8 MiB 安全上限`),
  );
}

/** The sources are verified while they are copied. */
async function verifyUnusedEntries(archive: OldArchive, parts: readonly DocumentParts[]): Promise<void> {
  // Compared by object identity, which works because the snapshot and the sources are the very
  // objects in `archive.entries`.
  const used = new Set([archive.snapshot, ...parts.map(({ source }) => source)]);
  for (const entry of archive.entries.values()) {
    // The empty loop drains the stream, since a wrong checksum is reported only at its end.
    if (!used.has(entry)) for await (const _ of entry.open());
  }
}
