import type { Readable } from 'node:stream';
import { finished } from 'node:stream/promises';
import { type RangedZip, readZipEntry } from '#main/base/zip/ranged-zip.ts';
import type { ZipEntry } from '#main/base/zip/zip-directory.ts';
import { ZipError, type ZipErrorCode } from '#main/base/zip/zip-error.ts';
import { SecureContainerError } from '#main/storage/container/container-error.ts';
import { isCount } from '#main/storage/container/container-format.ts';
import { SecureContainerReader } from '#main/storage/container/secure-container-reader.ts';
import { openContainerZip } from '../container-zip.ts';
import {
  assertSafeV2EntryName,
  demand,
  QAV_V2_LIMITS as LIMITS,
  QavV2ArchiveError,
  type QavV2DocumentManifest,
  type QavV2Manifest,
  type QavV2WorkspaceIndex,
  V2_ENTRIES,
  withinLimit,
} from './layout.ts';
import { checkManifest } from './manifest-check.ts';

type Code = QavV2ArchiveError['code'];

const ZIP_LIMITS = {
  maxEntries: LIMITS.maxEntries,
  maxTotalBytes: LIMITS.maxTotalBytes,
  maxRatio: LIMITS.maxCompressionRatio,
  checkName: assertSafeV2EntryName,
};

/** A text that ends in a colon is followed by the entry's name. */
const ZIP_FAULTS: Partial<Record<ZipErrorCode, [Code, string]>> = {
  ZIP_TOO_MANY_ENTRIES: ['QAV_V2_LIMIT_EXCEEDED', '归档条目数量超过安全上限'],
  ZIP_TOO_LARGE: ['QAV_V2_LIMIT_EXCEEDED', '归档解压总量超过安全上限'],
  ZIP_DUPLICATE_NAME: ['QAV_V2_DUPLICATE_ENTRY', '归档条目重复：'],
  ZIP_UNSAFE_NAME: ['QAV_V2_UNSAFE_ENTRY', '拒绝不安全归档条目：'],
  ZIP_ENCRYPTED: ['QAV_V2_INNER_ENCRYPTION_REJECTED', '内层 ZIP 不允许额外加密'],
  ZIP_UNSUPPORTED_METHOD: ['QAV_V2_COMPRESSION_UNSUPPORTED', '条目压缩算法不受支持：'],
  ZIP_RATIO_EXCEEDED: ['QAV_V2_COMPRESSION_RATIO_EXCEEDED', '条目压缩比超过安全上限：'],
};

/** An open file of the second layout. Opening reads the manifest and the index; all else is read when asked for. */
export class QavV2SecureReader {
  readonly manifest: QavV2Manifest;
  readonly workspaceIndex: QavV2WorkspaceIndex;
  readonly #secure: SecureContainerReader;
  readonly #zip: RangedZip;
  readonly #documents: Map<string, QavV2DocumentManifest>;
  #isClosed = false;

  private constructor(
    secure: SecureContainerReader,
    zip: RangedZip,
    heads: ReturnType<typeof checkManifest>,
  ) {
    this.#secure = secure;
    this.#zip = zip;
    this.manifest = heads.manifest;
    this.workspaceIndex = heads.workspaceIndex;
    this.#documents = new Map(heads.manifest.documents.map((document) => [document.id, document]));
  }

  static async open(filePath: string, dek: Uint8Array): Promise<QavV2SecureReader> {
    return QavV2SecureReader.openSecureReader(
      await SecureContainerReader.open(filePath, dek),
      'qav-workspace',
    );
  }

  /** Takes over the container, and closes it when it fails. */
  static async openSecureReader(
    secure: SecureContainerReader,
    objectType: 'qav-workspace' | 'qav-transfer',
  ): Promise<QavV2SecureReader> {
    try {
      const { header } = secure;
      demand(header.objectType === objectType, 'QAV_V2_CONTAINER_TYPE_INVALID', '安全容器对象类型不符合预期');
      const zip = await openContainerZip(secure, ZIP_LIMITS);
      const manifest = zip.entries.get(V2_ENTRIES.manifest);
      const index = zip.entries.get(V2_ENTRIES.index);
      demand(manifest && index, 'QAV_V2_ENTRY_MISSING', 'QAV V2 缺少清单或工作区索引');
      const heads = checkManifest(
        parse(await readText(zip, manifest), 'QAV V2 清单'),
        parse(await readText(zip, index), '工作区索引'),
        zip.entries,
      );
      const isOwn = header.objectId === heads.manifest.projectId;
      demand(isOwn, 'QAV_V2_MANIFEST_INVALID', '安全容器对象 ID 与 QAV 项目不一致');
      return new QavV2SecureReader(secure, zip, heads);
    } catch (error) {
      await secure.close().catch(() => undefined);
      throw openingError(error);
    }
  }

  /** For callers outside the application. */
  listEntryNames(): string[] {
    return [...this.#entries().keys()];
  }

  requireEntry(name: string): ZipEntry {
    const entry = this.#entries().get(assertSafeV2EntryName(name));
    demand(entry, 'QAV_V2_ENTRY_MISSING', `归档条目不存在：${name}`);
    return entry;
  }

  async openEntryStream(name: string): Promise<Readable> {
    return this.#zip.stream(this.requireEntry(name));
  }

  /** Reads them to their end, where a change shows. */
  async verifyEntries(names: readonly string[]): Promise<void> {
    for (const name of names) await finished((await this.openEntryStream(name)).resume());
  }

  async readJsonEntry(name: string): Promise<unknown> {
    return parse(await readText(this.#zip, this.requireEntry(name)), name);
  }

  async readJsonLinesEntry(name: string): Promise<unknown[]> {
    return linesOf(await readText(this.#zip, this.requireEntry(name))).map((line, index) => {
      const label = `${name} 第 ${index + 1} 行`;
      demand(line.trim(), 'QAV_V2_JSON_INVALID', `${label}为空`);
      return parse(line, label);
    });
  }

  async openDocumentSource(documentId: string): Promise<Readable> {
    return this.openEntryStream(this.#document(documentId).sourceEntry);
  }

  async openDocumentSourceRange(documentId: string, start: number, length: number): Promise<Readable> {
    const { sourceEntry, sourceBytes } = this.#document(documentId);
    demand(isCount(start) && isCount(length), 'QAV_V2_SOURCE_RANGE_INVALID', '源文件读取范围无效');
    demand(length <= sourceBytes - start, 'QAV_V2_SOURCE_RANGE_INVALID', '源文件读取范围越界');
    return this.#zip.streamRange(this.requireEntry(sourceEntry), start, length);
  }

  async readDocumentMeta(documentId: string): Promise<unknown> {
    return this.readJsonEntry(this.#document(documentId).metaEntry);
  }

  async readDocumentState(documentId: string): Promise<unknown> {
    return this.readJsonEntry(this.#document(documentId).stateEntry);
  }

  async readOcrSegment(documentId: string, segmentIndex: number): Promise<unknown[]> {
    const { ocrSegments } = this.#document(documentId);
    demand(isCount(segmentIndex), 'QAV_V2_OCR_INVALID', 'OCR 分段索引无效');
    const segment = ocrSegments[segmentIndex];
    demand(segment, 'QAV_V2_OCR_INVALID', `OCR 分段不存在：${segmentIndex}`);
    const lines = linesOf(
      await readText(this.#zip, this.requireEntry(segment.entry), LIMITS.maxOcrSegmentBytes),
    );
    demand(lines.length === segment.pageCount, 'QAV_V2_OCR_INVALID', 'OCR 分段实际页数与清单不一致');
    return lines.map((line, index) => {
      const label = `OCR 第 ${index + 1} 页`;
      withinLimit(Buffer.byteLength(line), LIMITS.maxOcrPageBytes, `${label}超过 8 MiB 安全上限`);
      return parse(line, label, 'QAV_V2_OCR_INVALID');
    });
  }

  async close(): Promise<void> {
    if (this.#isClosed) return;
    this.#isClosed = true;
    await this.#secure.close();
  }

  #entries(): RangedZip['entries'] {
    demand(!this.#isClosed, 'QAV_V2_CLOSED', 'QAV V2 归档已关闭');
    return this.#zip.entries;
  }

  #document(documentId: string): QavV2DocumentManifest {
    const document = this.#documents.get(documentId);
    demand(document, 'QAV_V2_DOCUMENT_MISSING', `文档不存在：${documentId}`);
    return document;
  }
}

/** The declared size is the real bound: the archive gives no byte beyond it. */
async function readText(
  zip: RangedZip,
  entry: ZipEntry,
  limit: number = LIMITS.maxJsonBytes,
): Promise<string> {
  withinLimit(entry.size, limit, `条目超过读取上限：${entry.name}`);
  return (await readZipEntry(zip, entry)).toString();
}

function linesOf(text: string): string[] {
  const lines = text.split('\n');
  if (lines.at(-1) === '') lines.pop();
  return lines;
}

function parse(text: string, label: string, code: Code = 'QAV_V2_JSON_INVALID'): unknown {
  try {
    return JSON.parse(text);
  } catch {
    // Without the cause, whose message quotes the text of a document.
    throw new QavV2ArchiveError(code, `${label} JSON 损坏`);
  }
}

function openingError(cause: unknown): Error {
  if (cause instanceof QavV2ArchiveError || cause instanceof SecureContainerError) return cause;
  const [code, text] = (cause instanceof ZipError && ZIP_FAULTS[cause.code]) || [
    'QAV_V2_OPEN_FAILED',
    '打开 QAV V2 归档失败',
  ];
  const name = cause instanceof ZipError && text.endsWith('：') ? cause.entryName : '';
  return new QavV2ArchiveError(code, text + name, { cause });
}
