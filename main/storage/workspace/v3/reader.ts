/*
 * Opens a container with a zip archive inside, checks its manifest and index, and serves
 * documents, payloads, lists, lookups and source bytes from it. A reader exists only after the
 * container type, the scan of the entries, the manifest and index, and the project id have passed,
 * in that order. Its methods look up entry names in the manifest and hand the reader itself to
 * functions of the reading folder, which come back through its entry methods. That way
 * requireEntry is where a closed reader or an unknown name is refused. All reads share one
 * container, which close releases.
 */
import { createHash } from 'node:crypto';
import type { Readable } from 'node:stream';
import { finished } from 'node:stream/promises';
import { bufferSweeper } from '#main/base/forced-gc.ts';
import type { RangedZip } from '#main/base/zip/ranged-zip.ts';
import type { ZipEntry } from '#main/base/zip/zip-directory.ts';
import { ZipError } from '#main/base/zip/zip-error.ts';
import { SecureContainerError } from '#main/storage/container/container-error.ts';
import { SecureContainerReader } from '#main/storage/container/secure-container-reader.ts';
import type { DiskIndex } from '#main/storage/disk-index/disk-index.ts';
import { fieldsOf, isOneOf } from '#shared/unknown-values.ts';
import {
  allBuckets,
  allPayloads,
  allSegments,
  assertCount,
  assertSafeV3Entry,
  demand,
  documentEntries,
  fieldValue,
  listOf,
  projectLookupFolder,
  QavV3ArchiveError,
  type QavV3DocumentManifest,
  type QavV3Manifest,
  type QavV3WorkspaceIndex,
  V3_ENTRY_NAMES,
} from './layout.ts';
import type { ProjectMode } from './markers.ts';
import {
  type DocumentCollection,
  type PayloadField,
  type ProjectCollection,
  V3_PAYLOAD_FIELDS,
  V3_PROJECT_MODE_COLLECTIONS,
  V3_SEGMENTED_COLLECTIONS,
} from './primitives/fields.ts';
import { V3_LIMITS } from './primitives/limits.ts';
import type { PayloadChunk, PayloadManifest } from './primitives/payloads.ts';
import { attachReadAbort } from './primitives/read-abort.ts';
import { checkSegment, type SegmentDescriptor } from './primitives/segments.ts';
import {
  checkReadAbort,
  checkReadLimit,
  parseJson,
  readManifestJson,
  scanV3Entries,
} from './reading/archive.ts';
import { type DocumentReadOptions, readDocument, type StoredDocument } from './reading/document.ts';
import { readSegments } from './reading/lists.ts';
import { openLookup } from './reading/lookups.ts';
import { checkManifest } from './reading/manifest-check.ts';
import { readPayload, readVerifiedPayloadChunk } from './reading/payloads.ts';
import type { CollectionRange, PayloadWindow, TextRange } from './reading/pieces.ts';
import { type ProjectModeReadOptions, readProjectMode } from './reading/project-mode.ts';

/** What the application never asks for is loaded when somebody does. */
const loadPieces = () => import('./reading/pieces.ts');

/** Closes the container in every case. */
export async function probeQavLayoutVersion(secure: SecureContainerReader): Promise<2 | 3> {
  try {
    const zip = await scanV3Entries(secure);
    const entry = zip.entries.get(V3_ENTRY_NAMES.manifest);
    demand(entry, 'QAV_V3_ENTRY_MISSING', '缺少 QAV 清单');
    // Looks at two fields and leaves the rest of the manifest unchecked, so a version returned
    // here doesn't mean that the file will open.
    const { format, schemaVersion } = fieldsOf(await readManifestJson(zip, entry, 'QAV 清单'));
    demand(
      format === 'morvek-qav' && (schemaVersion === 2 || schemaVersion === 3),
      'QAV_V3_SCHEMA_UNSUPPORTED',
      '不支持的 QAV 版本，原件未修改',
    );
    return schemaVersion;
  } finally {
    // Runs after the return value is set and after a failed demand alike, so the caller must not
    // use the container again.
    await secure.close();
  }
}

/** An open file. Nothing is unpacked to disk, and any number of reads may run side by side. */
export class QavV3SecureReader {
  /**
   * Kept as the object that was parsed and checked at opening, not as a copy. Later reads take
   * entry names, sizes and digests from it, so whoever changes it changes what they ask for.
   */
  readonly manifest: QavV3Manifest;
  readonly workspaceIndex: QavV3WorkspaceIndex;
  readonly #secure: SecureContainerReader;
  readonly #zip: RangedZip;
  /**
   * Saves a search through the list on each read. A Map keeps the last of two equal keys, so
   * document ids have to be unique.
   */
  readonly #documents: Map<string, QavV3DocumentManifest>;
  #closed = false;

  /**
   * Private, so that a reader can only come from openSecureReader, with its checks done.
   */
  private constructor(
    secure: SecureContainerReader,
    zip: RangedZip,
    manifest: QavV3Manifest,
    index: QavV3WorkspaceIndex,
  ) {
    this.manifest = manifest;
    this.workspaceIndex = index;
    this.#secure = secure;
    this.#zip = zip;
    this.#documents = new Map(manifest.documents.map((document) => [document.id, document]));
  }

  static async open(filePath: string, dek: Uint8Array): Promise<QavV3SecureReader> {
    return QavV3SecureReader.openSecureReader(
      await SecureContainerReader.open(filePath, dek),
      'qav-workspace',
    );
  }

  /** Takes over the container, and closes it when it fails. */
  static async openSecureReader(
    secure: SecureContainerReader,
    objectType: 'qav-workspace' | 'qav-transfer',
  ): Promise<QavV3SecureReader> {
    try {
      // Comes first because it needs nothing but the header: a container of the wrong kind is
      // refused before its archive is scanned.
      demand(
        secure.header.objectType === objectType,
        'QAV_V3_CONTAINER_TYPE_INVALID',
        '安全容器对象类型不符合预期',
      );
      const zip = await scanV3Entries(secure);
      // The result keeps the order of the names, so the manifest has to stay first in both
      // brackets.
      const [manifestEntry, indexEntry] = [V3_ENTRY_NAMES.manifest, V3_ENTRY_NAMES.index].map((name) =>
        zip.entries.get(name),
      );
      demand(manifestEntry && indexEntry, 'QAV_V3_ENTRY_MISSING', '缺少清单或索引');
      // The casts promise more than is known: until checkManifest has passed, these are just
      // parsed JSON, so nothing should rely on their fields before it.
      const manifest = (await readManifestJson(zip, manifestEntry, 'QAV V3 清单')) as QavV3Manifest;
      const index = (await readManifestJson(zip, indexEntry, 'QAV V3 索引')) as QavV3WorkspaceIndex;
      checkManifest(manifest, index, zip.entries);
      // Ties the outer container to the project inside it, so that a manifest can't be read under
      // the header of another project.
      demand(
        secure.header.objectId === manifest.projectId,
        'QAV_V3_MANIFEST_INVALID',
        '容器对象 ID 与项目不一致',
      );
      return new QavV3SecureReader(secure, zip, manifest, index);
    } catch (cause) {
      // An error from closing is dropped, so that the caller learns why the opening failed and not
      // what went wrong afterwards.
      await secure.close().catch(() => undefined);
      // Errors that already carry a code of the archive or the container pass unchanged. Anything
      // else, such as a TypeError from a manifest whose global is null, becomes QAV_V3_OPEN_FAILED
      // with the cause kept.
      if (cause instanceof QavV3ArchiveError || cause instanceof SecureContainerError) throw cause;
      throw new QavV3ArchiveError('QAV_V3_OPEN_FAILED', '打开 QAV V3 失败', { cause });
    }
  }

  /**
   * The closed check comes first, so after close even a wrong or missing name reports
   * QAV_V3_CLOSED.
   */
  requireEntry(name: string): ZipEntry {
    demand(!this.#closed, 'QAV_V3_CLOSED', 'QAV V3 已关闭');
    assertSafeV3Entry(name);
    const entry = this.#zip.entries.get(name);
    demand(entry, 'QAV_V3_ENTRY_MISSING', `条目不存在：${name}`);
    return entry;
  }

  /**
   * A signal that has already been aborted fails before the stream is opened; attachReadAbort
   * takes care of one that is aborted later.
   */
  async openEntryStream(name: string, signal?: AbortSignal): Promise<Readable> {
    checkReadAbort(signal);
    return attachReadAbort(this.#zip.stream(this.requireEntry(name)), signal);
  }

  /**
   * Compares the declared size with the limit before it opens the stream, so an entry that is too
   * large costs no unpacking. What passes is held in memory whole.
   */
  async readEntry(name: string, limit: number, signal?: AbortSignal): Promise<Buffer> {
    checkReadLimit(this.requireEntry(name), limit);
    return Buffer.concat(await (await this.openEntryStream(name, signal)).toArray());
  }

  /**
   * A caller can lower the limit but not raise it: anything above maxBaseStateBytes is cut down to
   * that value.
   */
  async readJsonEntry(
    name: string,
    limit = V3_LIMITS.maxBaseStateBytes,
    signal?: AbortSignal,
  ): Promise<unknown> {
    return parseJson(await this.readEntry(name, Math.min(limit, V3_LIMITS.maxBaseStateBytes), signal), name);
  }

  /**
   * For callers to whom an unknown id is an ordinary answer; documentManifest throws instead.
   */
  findDocument(id: string): QavV3DocumentManifest | undefined {
    return this.#documents.get(id);
  }

  documentManifest(id: string): QavV3DocumentManifest {
    const document = this.findDocument(id);
    demand(document, 'QAV_V3_DOCUMENT_MISSING', `文档不存在：${id}`);
    return document;
  }

  async readDocument(id: string, options?: DocumentReadOptions): Promise<StoredDocument> {
    return readDocument(this, this.documentManifest(id), options);
  }

  async openDocumentSource(id: string): Promise<Readable> {
    return this.openEntryStream(this.documentManifest(id).sourceEntry);
  }

  /**
   * The range is checked against the size in the manifest. With 10 bytes and a start of 8, a
   * length of 2 passes and 3 is refused. A start beyond the end makes the right side negative, so
   * that even a length of 0 fails.
   */
  async openDocumentSourceRange(id: string, start: number, length: number): Promise<Readable> {
    const { sourceEntry, sourceBytes } = this.documentManifest(id);
    assertCount(start, 'QAV_V3_SOURCE_RANGE_INVALID', '起始位置');
    assertCount(length, 'QAV_V3_SOURCE_RANGE_INVALID', '读取长度');
    demand(length <= sourceBytes - start, 'QAV_V3_SOURCE_RANGE_INVALID', '源文件读取越界');
    // Goes past openEntryStream because only a part is wanted, but still through requireEntry,
    // which keeps the closed check.
    return this.#zip.streamRange(this.requireEntry(sourceEntry), start, length);
  }

  /**
   * The name inside the body is the imported function, not this method, so the call doesn't
   * recurse. The same holds for the other methods that share a name with their import.
   */
  readPayload(payload: PayloadManifest): Promise<unknown> {
    return readPayload(this, payload);
  }

  readVerifiedPayloadChunk(chunk: PayloadChunk): Promise<Buffer> {
    return readVerifiedPayloadChunk(this, chunk);
  }

  readSegments(
    segments: readonly SegmentDescriptor[],
    label: string,
    signal?: AbortSignal,
  ): Promise<unknown[]> {
    return readSegments(this, segments, label, signal);
  }

  readProjectMode(options?: ProjectModeReadOptions): Promise<ProjectMode | null> {
    return readProjectMode(this, this.manifest, options);
  }

  async readDocumentTextRange(id: string, start: number, end: number): Promise<TextRange> {
    const { readTextRange } = await loadPieces();
    return readTextRange(this, this.documentManifest(id).payloads['detection.documentText'], start, end);
  }

  async readDocumentPayloadChunk(id: string, field: PayloadField, index: number): Promise<PayloadWindow> {
    // The type of field is gone at run time, so the list is asked before the name is used as a key
    // of payloads.
    demand(isOneOf(field, V3_PAYLOAD_FIELDS), 'QAV_V3_PAYLOAD_INVALID', '文档载荷类型无效');
    const { readPayloadWindow } = await loadPieces();
    return readPayloadWindow(this, this.documentManifest(id).payloads[field], index);
  }

  async readDocumentCollectionRange(
    id: string,
    collection: DocumentCollection,
    start: number,
    count: number,
    signal?: AbortSignal,
  ): Promise<CollectionRange> {
    // The collection name and the id are checked here, before the module with the range readers is
    // loaded.
    const segments = this.#documentSegments(id, collection) ?? [];
    const { readSegmentRange } = await loadPieces();
    return readSegmentRange(this, segments, { start, count }, `文档 ${id} ${collection}`, signal);
  }

  async readProjectCollectionRange(
    collection: ProjectCollection,
    start: number,
    count: number,
    signal?: AbortSignal,
  ): Promise<CollectionRange> {
    const segments = this.#projectSegments(collection);
    const { readSegmentRange } = await loadPieces();
    return readSegmentRange(this, segments, { start, count }, `项目模式 ${collection}`, signal);
  }

  /**
   * A generator: nothing in it runs before the first record is asked for, so a wrong id or
   * collection shows only then and not at the call.
   */
  async *iterateDocumentCollection(
    id: string,
    collection: DocumentCollection,
    signal?: AbortSignal,
  ): AsyncGenerator<unknown> {
    const segments = this.#documentSegments(id, collection);
    const { iterateSegments } = await loadPieces();
    // An empty array counts as present, so a list that was emptied yields nothing and doesn't fall
    // back to records of the base state. The return keeps the lines below for collections without
    // segments.
    if (segments) return yield* iterateSegments(this, segments, `文档集合 ${collection}`, signal);
    // Here the whole base state is parsed at once, and undefined keeps the default limit.
    const base = await this.readJsonEntry(this.documentManifest(id).baseStateEntry, undefined, signal);
    for (const record of listOf(fieldValue(base, collection))) {
      // The records are already in memory and no stream is left to abort, so the signal is looked
      // at between them.
      checkReadAbort(signal);
      yield record;
    }
  }

  /**
   * The last argument gives an aborted read of a project list its own message. As with documents,
   * the collection name is checked only when the first record is asked for.
   */
  async *iterateProjectCollection(
    collection: ProjectCollection,
    signal?: AbortSignal,
  ): AsyncGenerator<unknown> {
    const segments = this.#projectSegments(collection);
    const { iterateSegments } = await loadPieces();
    yield* iterateSegments(this, segments, `项目模式 ${collection}`, signal, '项目集合读取已经取消');
  }

  /**
   * Gives undefined when the document has no lookup, so callers need another way to find their
   * records.
   */
  async openReviewLookup(id: string, signal?: AbortSignal): Promise<DiskIndex | undefined> {
    const { reviewLookup } = this.documentManifest(id);
    return openLookup(this, reviewLookup, documentEntries(id).lookupFolder, signal);
  }

  async openProjectLookup(
    collection: ProjectCollection,
    signal?: AbortSignal,
  ): Promise<DiskIndex | undefined> {
    checkProjectCollection(collection);
    const lookup = this.manifest.global.projectModeLookups?.[collection];
    return openLookup(this, lookup, projectLookupFolder(collection), signal);
  }

  /** In the order of the archive, so that each chunk of the container is decrypted once. */
  async verifyAllEntries(): Promise<void> {
    // First gathers the checks by entry name from the manifest, then runs them in the order of the
    // archive below. Each is a function, so that no stream is opened before its turn.
    const checks = new Map<string, () => Promise<unknown>>();
    for (const segment of allSegments(this.manifest))
      checks.set(segment.entry, async () =>
        checkSegment(await this.openEntryStream(segment.entry), segment, segment.entry),
      );
    // A payload kept in one entry has no chunks and gets no check here; its entry is read through
    // with the others below.
    for (const chunk of allPayloads(this.manifest).flatMap(({ chunks }) => chunks ?? [])) {
      checks.set(chunk.entry, () => readVerifiedPayloadChunk(this, chunk));
    }
    for (const { entry, sha256: digest } of allBuckets(this.manifest)) {
      checks.set(entry, async () => {
        const hash = createHash('sha256');
        // Hashes block by block, so a bucket is never joined into one buffer.
        for await (const block of await this.openEntryStream(entry)) hash.update(block);
        demand(hash.digest('hex') === digest, 'QAV_V3_VERIFY_FAILED', '查询索引写后摘要校验失败');
      });
    }
    const sweep = bufferSweeper();
    for (const [name, { size }] of this.#zip.entries) {
      try {
        // A check returns a promise, which is never nullish, so the right side runs just for
        // entries without one. There resume discards the content and finished waits for the end or
        // an error, so these entries are unpacked in full too.
        await (checks.get(name)?.() ?? finished((await this.openEntryStream(name)).resume()));
      } catch (cause) {
        // Only errors of the zip layer are wrapped, to add the entry name. Others, such as a
        // digest mismatch of a segment, keep their own code.
        throw cause instanceof ZipError
          ? new QavV3ArchiveError('QAV_V3_VERIFY_FAILED', `条目写后校验失败：${name}`, { cause })
          : cause;
      }
      // Told the size of each entry once it has been read, since a full pass leaves many buffers
      // behind.
      sweep(size);
    }
  }

  async close(): Promise<void> {
    if (this.#closed) return;
    // Set before the wait, so new reads are refused at once and a second call returns without
    // closing the container again. That second call doesn't wait for the first to finish.
    this.#closed = true;
    await this.#secure.close();
  }

  /**
   * Undefined and an empty array differ: undefined means that the records, if there are any, lie
   * in the base state, while an empty array is a list with nothing in it.
   */
  #documentSegments(id: string, collection: DocumentCollection): SegmentDescriptor[] | undefined {
    demand(isOneOf(collection, V3_SEGMENTED_COLLECTIONS), 'QAV_V3_COLLECTION_INVALID', '文档集合类型无效');
    return this.documentManifest(id).collections[collection];
  }

  /**
   * Project lists have no base state to fall back on, so a missing list and an empty one come out
   * the same.
   */
  #projectSegments(collection: ProjectCollection): SegmentDescriptor[] {
    checkProjectCollection(collection);
    return this.manifest.global.projectModeCollections[collection] ?? [];
  }
}

/**
 * Runs before the name is used as a key or becomes part of a folder name, because the type alone
 * doesn't hold at run time.
 */
function checkProjectCollection(collection: string): void {
  demand(isOneOf(collection, V3_PROJECT_MODE_COLLECTIONS), 'QAV_V3_COLLECTION_INVALID', '项目集合类型无效');
}
