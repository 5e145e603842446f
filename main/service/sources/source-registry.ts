// Every document that the page works with is registered here once and named by its id from then on.
import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { basename, normalize } from 'node:path';
import { Readable } from 'node:stream';
import type {
  LegacyOfficeOrigin,
  RegisterSourceRequest,
  SourceBytes,
  SourceRef,
} from '#bridge/contract/sources.ts';
import { oneAtATime } from '#main/base/one-at-a-time.ts';
import { hashFile, sha256 } from '#main/base/sha256.ts';
import { codedError } from '#shared/errors.ts';
import { SealedCopy } from './sealed-copy.ts';

const UNNAMED_FILE = '未命名文件';
const REFERENCE_EXPIRED = 'sourceRef 已失效，请重新选择文件';

/** Where the bytes of a source come from that has no file of its own. */
export interface SourceProvider {
  openReadStream(): Readable | Promise<Readable>;
  readRange?(offset: number, length: number): Uint8Array | Promise<Uint8Array>;
  close?(): void | Promise<void>;
}

export interface SourceRecord {
  readonly id: string;
  readonly filePath?: string;
  /** Of the file. Bytes and streamed sources have a provider instead, and those of a review file both. */
  copy?: SealedCopy;
  fileName: string;
  size: number;
  /** SHA-256 of the content; a streamed source has it after its first whole read. */
  bufferHash?: string;
  readonly createdAt: number;
  lastUsedAt: number;
  legacyOffice?: LegacyOfficeOrigin;
  readonly provider?: SourceProvider;
  /** What detection has read in the pictures of a Word file. */
  docxPictures?: DocxPictures;
  /** The user has been told that its names were looked for without the name model. */
  hasOnlyRules?: boolean;
}

export interface DocxPictures {
  infos: readonly unknown[];
  /** The parts that were read well, with or without text in them. */
  readPaths?: readonly string[];
}

export interface RegisteredSource {
  sourceRef: SourceRef;
  /** false: the path was registered already. */
  created: boolean;
}

export interface ResolvedSource {
  buffer: Buffer;
  fileName: string;
  sourceRefId: string;
  filePath?: string;
}

export interface SourceRegistryOptions {
  /** Where the copies lie. */
  rootPath?: string;
  now?: () => number;
  idFactory?: () => string;
}

function toSourceRef(record: SourceRecord): SourceRef {
  const { id, fileName, legacyOffice } = record;
  return legacyOffice ? { id, fileName, legacyOffice: { ...legacyOffice } } : { id, fileName };
}

/** The visible bytes of whatever form a caller hands over. */
export function toBuffer(bytes: SourceBytes | null | undefined): Buffer {
  if (!bytes) return Buffer.alloc(0);
  if (ArrayBuffer.isView(bytes)) return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (bytes instanceof ArrayBuffer) return Buffer.from(bytes);
  return Buffer.from(bytes);
}

async function isRegularFile(path: string): Promise<boolean> {
  try {
    return (await stat(path)).isFile();
  } catch {
    return false;
  }
}

/** A file that changed becomes a new source; the review of its old version keeps the old one. */
export async function hasChanged(
  filePath: string,
  { bufferHash }: Pick<SourceRecord, 'bufferHash'>,
): Promise<boolean> {
  return (await isRegularFile(filePath)) && (await hashFile(filePath)) !== bufferHash;
}

export class SourceRegistry {
  readonly #rootPath: string | undefined;
  readonly #now: () => number;
  readonly #idFactory: () => string;
  readonly #records = new Map<string, SourceRecord>();
  readonly #idByPath = new Map<string, string>();
  /** By the id of a source that a save releases: a request made before its answer still names that one. */
  readonly #successors = new Map<string, string>();
  readonly #copying = oneAtATime();

  constructor(options: SourceRegistryOptions = {}) {
    this.#rootPath = options.rootPath;
    this.#now = options.now ?? Date.now;
    this.#idFactory = options.idFactory ?? (() => `source_${this.#now()}_${randomUUID()}`);
  }

  async register(input: RegisterSourceRequest): Promise<RegisteredSource> {
    const filePath = input.filePath?.trim();
    return filePath ? this.#registerPath(normalize(filePath), input) : this.#registerBytes(input);
  }

  async #registerPath(filePath: string, input: RegisterSourceRequest): Promise<RegisteredSource> {
    const fileName = input.fileName?.trim() || basename(filePath);
    const known = this.#records.get(this.#idByPath.get(filePath) ?? '');
    if (known && !(await hasChanged(filePath, known))) {
      known.lastUsedAt = this.#now();
      known.fileName = fileName;
      if (input.legacyOffice) known.legacyOffice = { ...input.legacyOffice };
      return { sourceRef: toSourceRef(known), created: false };
    }
    this.#idByPath.delete(filePath);
    if (!(await isRegularFile(filePath))) throw new Error('原始文件不存在，无法登记 sourceRef');
    const copy = await SealedCopy.of(filePath, this.#rootPath);
    const { size, sha256: bufferHash } = copy;
    const { legacyOffice } = input;
    const record = this.#newRecord({ filePath, copy, fileName, size, bufferHash, legacyOffice });
    this.#idByPath.set(filePath, record.id);
    return { sourceRef: toSourceRef(record), created: true };
  }

  async #registerBytes(input: RegisterSourceRequest): Promise<RegisteredSource> {
    const bytes = toBuffer(input.fileBuffer);
    if (bytes.length === 0) throw new Error('缺少文件路径或文件内容，无法登记 sourceRef');
    const registered = await this.registerProvider({
      fileName: input.fileName?.trim() || UNNAMED_FILE,
      size: bytes.length,
      provider: {
        openReadStream: () => Readable.from([bytes]),
        readRange: (offset, length) => Buffer.from(bytes.subarray(offset, offset + length)),
      },
      legacyOffice: input.legacyOffice,
    });
    const record = this.#records.get(registered.sourceRef.id);
    if (record) record.bufferHash = sha256(bytes);
    return registered;
  }

  async registerProvider(input: {
    fileName: string;
    size: number;
    provider: SourceProvider;
    legacyOffice?: LegacyOfficeOrigin;
  }): Promise<RegisteredSource> {
    const fileName = input.fileName?.trim();
    if (!fileName) throw new Error('流式 sourceRef 缺少文件名');
    if (!Number.isSafeInteger(input.size) || input.size < 0) throw new Error('流式 sourceRef 文件大小无效');
    if (typeof input.provider?.openReadStream !== 'function') {
      throw new Error('流式 sourceRef provider 无效');
    }
    const { size, provider, legacyOffice } = input;
    const record = this.#newRecord({ fileName, size, provider, legacyOffice });
    return { sourceRef: toSourceRef(record), created: true };
  }

  /**
   * For a source that is read from a review file, which another program may overwrite, and whose drive may go. When it
   * takes the place of another one with the same content, that one's copy and id serve on.
   */
  keepCopy(id: string, formerId = ''): void {
    const record = this.#records.get(id);
    const former = this.#records.get(formerId);
    if (formerId) this.#successors.set(formerId, id);
    if (record && former?.copy?.isThere()) {
      record.copy = former.copy;
      former.copy = undefined;
      return;
    }
    // A full disk keeps nobody from his review: it is read from its file.
    this.#copying(() => this.#copyProvided(id)).catch(() => undefined);
  }

  async #copyProvided(id: string): Promise<void> {
    const record = this.#records.get(id);
    if (!record?.provider) return;
    const copy = await SealedCopy.of(await record.provider.openReadStream(), this.#rootPath);
    if (this.#records.get(id) === record) record.copy = copy;
    else await copy.close();
  }

  #newRecord(fields: Omit<SourceRecord, 'id' | 'createdAt' | 'lastUsedAt'>): SourceRecord {
    const now = this.#now();
    const record: SourceRecord = {
      ...fields,
      id: this.#idFactory(),
      createdAt: now,
      lastUsedAt: now,
      legacyOffice: fields.legacyOffice ? { ...fields.legacyOffice } : undefined,
    };
    this.#records.set(record.id, record);
    return record;
  }

  /** A copy that has gone is made again from the original, if that is still the same. */
  async #contentOf(record: SourceRecord): Promise<SourceProvider> {
    if (record.copy?.isThere()) return record.copy;
    if (record.provider) return record.provider;
    if (!record.filePath || !(await isRegularFile(record.filePath))) {
      throw codedError('SOURCE_REF_EXPIRED', '临时源文件已失效，且原始文件已不可用，请重新选择文件');
    }
    await record.copy?.close();
    const copy = await SealedCopy.of(record.filePath, this.#rootPath);
    if (copy.sha256 !== record.bufferHash) {
      await copy.close();
      throw codedError('SOURCE_CONTENT_CHANGED', '原始文档与审查时的内容不一致');
    }
    if (this.#records.get(record.id) !== record) {
      // Released during the copy: nobody else would delete it.
      await copy.close();
      throw codedError('SOURCE_REF_EXPIRED', REFERENCE_EXPIRED);
    }
    record.copy = copy;
    return copy;
  }

  async resolve(request: {
    sourceRef?: { id?: string; fileName?: string } | null;
    fileName?: string;
  }): Promise<ResolvedSource> {
    const id = request.sourceRef?.id?.trim();
    if (!id) throw codedError('SOURCE_REF_EXPIRED', '缺少 sourceRef，请重新选择原始文件');
    const record = this.#require(id);
    const buffer = await this.#readWhole(record, await this.#contentOf(record));
    record.bufferHash ??= sha256(buffer);
    const names = [
      request.fileName,
      request.sourceRef?.fileName,
      record.fileName,
      basename(record.filePath ?? ''),
    ];
    const fileName = names.map((name) => name?.trim()).find(Boolean) ?? UNNAMED_FILE;
    return { buffer, fileName, sourceRefId: record.id, filePath: record.filePath };
  }

  async #readWhole(record: SourceRecord, provider: SourceProvider): Promise<Buffer> {
    const chunks: Buffer[] = [];
    let total = 0;
    for await (const chunk of await provider.openReadStream()) {
      total += (chunk as Buffer).length;
      if (total > record.size) throw new Error('流式 sourceRef 实际大小超过登记值');
      chunks.push(chunk as Buffer);
    }
    if (total !== record.size) throw new Error('流式 sourceRef 实际大小与登记值不一致');
    return Buffer.concat(chunks, total);
  }

  async readRange(source: string | { id: string }, offset: number, length: number): Promise<Buffer> {
    if (![offset, length].every((value) => Number.isSafeInteger(value) && value >= 0)) {
      throw new Error('sourceRef 读取范围无效');
    }
    const record = this.#require(typeof source === 'string' ? source : source.id);
    if (offset > record.size || length > record.size - offset) throw new Error('sourceRef 读取范围越界');
    if (length === 0) return Buffer.alloc(0);
    const content = await this.#contentOf(record);
    if (!content.readRange) return readRangeOfStream(await content.openReadStream(), offset, length);
    const bytes = toBuffer(await content.readRange(offset, length));
    if (bytes.length !== length) throw new Error('流式 sourceRef 范围读取长度与请求不一致');
    return bytes;
  }

  async openReadStream(source: string | { id: string }): Promise<Readable> {
    const record = this.#require(typeof source === 'string' ? source : source.id);
    return (await this.#contentOf(record)).openReadStream();
  }

  async release(ids: readonly string[]): Promise<SourceRecord[]> {
    const released: SourceRecord[] = [];
    for (const id of ids) {
      const record = this.#records.get(id.trim());
      if (!record) continue;
      this.#records.delete(record.id);
      if (record.filePath && this.#idByPath.get(record.filePath) === record.id) {
        this.#idByPath.delete(record.filePath);
      }
      await record.copy?.close();
      await record.provider?.close?.();
      released.push(record);
    }
    return released;
  }

  latestId(id: string): string {
    const successor = this.#successors.get(id);
    return successor ? this.latestId(successor) : id;
  }

  get(id: string): SourceRecord | undefined {
    return this.#records.get(id);
  }

  values(): SourceRecord[] {
    return [...this.#records.values()];
  }

  get size(): number {
    return this.#records.size;
  }

  managedPaths(): string[] {
    return this.values().flatMap(({ copy }) => copy?.path ?? []);
  }

  hasFileName(fileName: string): boolean {
    return this.values().some((record) => record.fileName === fileName);
  }

  /** For the end of the process, with which the copies go: closes everything, whatever fails on the way. */
  disposeSync(): void {
    for (const { provider } of this.#records.values()) {
      try {
        Promise.resolve(provider?.close?.()).catch(() => undefined);
      } catch {
        // The next one may still close.
      }
    }
    this.#records.clear();
    this.#idByPath.clear();
  }

  #require(id: string): SourceRecord {
    const record = this.#records.get(this.latestId(id.trim()));
    if (!record) throw codedError('SOURCE_REF_EXPIRED', REFERENCE_EXPIRED);
    record.lastUsedAt = this.#now();
    return record;
  }
}

async function readRangeOfStream(stream: Readable, offset: number, length: number): Promise<Buffer> {
  const range = Buffer.alloc(length);
  let position = 0;
  let filled = 0;
  // Leaving the loop closes the stream, so nothing is read beyond the range.
  for await (const chunk of stream as AsyncIterable<Buffer>) {
    const from = Math.max(0, offset - position);
    if (from < chunk.length) {
      const part = chunk.subarray(from, from + length - filled);
      range.set(part, filled);
      filled += part.length;
    }
    position += chunk.length;
    if (filled === length) return range;
  }
  throw new Error('流式 sourceRef 范围读取不完整');
}
