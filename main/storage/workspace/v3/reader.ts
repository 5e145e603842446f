import type { Readable } from 'node:stream';
import { finished } from 'node:stream/promises';
import { bufferSweeper } from '#main/base/forced-gc.ts';
import type { RangedZip } from '#main/base/zip/ranged-zip.ts';
import type { ZipEntry } from '#main/base/zip/zip-directory.ts';
import { ZipError } from '#main/base/zip/zip-error.ts';
import { SecureContainerError } from '#main/storage/container/container-error.ts';
import { SecureContainerReader } from '#main/storage/container/secure-container-reader.ts';
import { type Fields, fieldsOf } from '#shared/unknown-values.ts';
import {
  allPayloads,
  allSegments,
  assertCount,
  assertSafeV3Entry,
  demand,
  QavV3ArchiveError,
  type QavV3DocumentManifest,
  type QavV3Manifest,
  type QavV3WorkspaceIndex,
  V3_ENTRY_NAMES,
} from './layout.ts';
import { V3_LIMITS } from './primitives/limits.ts';
import { checkSegment, type SegmentDescriptor } from './primitives/segments.ts';
import { checkReadLimit, parseJson, readManifestJson, scanV3Entries } from './reading/archive.ts';
import { readDocument, type StoredDocument } from './reading/document.ts';
import { readSegments } from './reading/lists.ts';
import { checkManifest } from './reading/manifest-check.ts';
import { readVerifiedPayloadChunk } from './reading/payloads.ts';
import { readProjectMode } from './reading/project-mode.ts';

/** Closes the container in every case. */
export async function probeQavLayoutVersion(secure: SecureContainerReader): Promise<2 | 3> {
  try {
    const zip = await scanV3Entries(secure);
    const entry = zip.entries.get(V3_ENTRY_NAMES.manifest);
    demand(entry, 'QAV_V3_ENTRY_MISSING', '缺少 QAV 清单');
    const { format, schemaVersion } = fieldsOf(await readManifestJson(zip, entry, 'QAV 清单'));
    demand(
      format === 'morvek-qav' && (schemaVersion === 2 || schemaVersion === 3),
      'QAV_V3_SCHEMA_UNSUPPORTED',
      '不支持的 QAV 版本，原件未修改',
    );
    return schemaVersion;
  } finally {
    await secure.close();
  }
}

/** An open file. Nothing is unpacked to disk, and any number of reads may run side by side. */
export class QavV3SecureReader {
  readonly manifest: QavV3Manifest;
  readonly workspaceIndex: QavV3WorkspaceIndex;
  readonly #secure: SecureContainerReader;
  readonly #zip: RangedZip;
  readonly #documents: Map<string, QavV3DocumentManifest>;
  #closed = false;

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
      demand(
        secure.header.objectType === objectType,
        'QAV_V3_CONTAINER_TYPE_INVALID',
        '安全容器对象类型不符合预期',
      );
      const zip = await scanV3Entries(secure);
      const [manifestEntry, indexEntry] = [V3_ENTRY_NAMES.manifest, V3_ENTRY_NAMES.index].map((name) =>
        zip.entries.get(name),
      );
      demand(manifestEntry && indexEntry, 'QAV_V3_ENTRY_MISSING', '缺少清单或索引');
      const manifest = (await readManifestJson(zip, manifestEntry, 'QAV V3 清单')) as QavV3Manifest;
      const index = (await readManifestJson(zip, indexEntry, 'QAV V3 索引')) as QavV3WorkspaceIndex;
      checkManifest(manifest, index, zip.entries);
      demand(
        secure.header.objectId === manifest.projectId,
        'QAV_V3_MANIFEST_INVALID',
        '容器对象 ID 与项目不一致',
      );
      return new QavV3SecureReader(secure, zip, manifest, index);
    } catch (cause) {
      await secure.close().catch(() => undefined);
      if (cause instanceof QavV3ArchiveError || cause instanceof SecureContainerError) throw cause;
      throw new QavV3ArchiveError('QAV_V3_OPEN_FAILED', '打开 QAV V3 失败', { cause });
    }
  }

  requireEntry(name: string): ZipEntry {
    demand(!this.#closed, 'QAV_V3_CLOSED', 'QAV V3 已关闭');
    assertSafeV3Entry(name);
    const entry = this.#zip.entries.get(name);
    demand(entry, 'QAV_V3_ENTRY_MISSING', `条目不存在：${name}`);
    return entry;
  }

  async openEntryStream(name: string): Promise<Readable> {
    return this.#zip.stream(this.requireEntry(name));
  }

  async readEntry(name: string, limit: number): Promise<Buffer> {
    checkReadLimit(this.requireEntry(name), limit);
    return Buffer.concat(await (await this.openEntryStream(name)).toArray());
  }

  async readJsonEntry(name: string, limit = V3_LIMITS.maxBaseStateBytes): Promise<unknown> {
    return parseJson(await this.readEntry(name, Math.min(limit, V3_LIMITS.maxBaseStateBytes)), name);
  }

  documentManifest(id: string): QavV3DocumentManifest {
    const document = this.#documents.get(id);
    demand(document, 'QAV_V3_DOCUMENT_MISSING', `文档不存在：${id}`);
    return document;
  }

  async readDocument(id: string): Promise<StoredDocument> {
    return readDocument(this, this.documentManifest(id));
  }

  async openDocumentSource(id: string): Promise<Readable> {
    return this.openEntryStream(this.documentManifest(id).sourceEntry);
  }

  async openDocumentSourceRange(id: string, start: number, length: number): Promise<Readable> {
    const { sourceEntry, sourceBytes } = this.documentManifest(id);
    assertCount(start, 'QAV_V3_SOURCE_RANGE_INVALID', '起始位置');
    assertCount(length, 'QAV_V3_SOURCE_RANGE_INVALID', '读取长度');
    demand(length <= sourceBytes - start, 'QAV_V3_SOURCE_RANGE_INVALID', '源文件读取越界');
    return this.#zip.streamRange(this.requireEntry(sourceEntry), start, length);
  }

  readSegments(segments: readonly SegmentDescriptor[], label: string): Promise<unknown[]> {
    return readSegments(this, segments, label);
  }

  readProjectMode(): Promise<Fields | null> {
    return readProjectMode(this, this.manifest);
  }

  /** In the order of the archive, so that each chunk of the container is decrypted once. */
  async verifyAllEntries(): Promise<void> {
    const checks = new Map<string, () => Promise<unknown>>();
    for (const segment of allSegments(this.manifest))
      checks.set(segment.entry, async () =>
        checkSegment(await this.openEntryStream(segment.entry), segment, segment.entry),
      );
    for (const chunk of allPayloads(this.manifest).flatMap(({ chunks }) => chunks ?? [])) {
      checks.set(chunk.entry, () => readVerifiedPayloadChunk(this, chunk));
    }
    const sweep = bufferSweeper();
    for (const [name, { size }] of this.#zip.entries) {
      try {
        await (checks.get(name)?.() ?? finished((await this.openEntryStream(name)).resume()));
      } catch (cause) {
        throw cause instanceof ZipError
          ? new QavV3ArchiveError('QAV_V3_VERIFY_FAILED', `条目写后校验失败：${name}`, { cause })
          : cause;
      }
      sweep(size);
    }
  }

  async close(): Promise<void> {
    if (this.#closed) return;
    this.#closed = true;
    await this.#secure.close();
  }
}
