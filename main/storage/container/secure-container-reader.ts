/*
 * Opens a container with its data key and hands out its plaintext by chunk, by range or as a
 * stream. Opening checks the structure of the header and then its tag; each later read fetches a
 * sealed chunk from disk and deciphers it in a separate step. Open readers stand in a shared set,
 * so that their file handles can be given up while a file is replaced and opened again by the next
 * read. Closing zeroes the key, and reads still under way then end with CLOSED.
 */
import { type FileHandle, open } from 'node:fs/promises';
import { Readable } from 'node:stream';
import { canonicalBytes } from './canonical-json.ts';
import { asContainerError, containerError } from './container-error.ts';
import {
  chunkAad,
  chunkOffset,
  copyDataKey,
  isCount,
  readExactly,
  readSecureContainerHeader,
  SECURE_CONTAINER_CONSTANTS,
  type SecureContainerHeader,
} from './container-format.ts';
import { decodeStrictBase64, NONCE_BYTES, TAG_BYTES, unseal } from './sealing.ts';

const { chunkSize, chunkOverhead, maxRangeBytes } = SECURE_CONTAINER_CONSTANTS;

export interface PlaintextRange {
  start: number;
  length: number;
}

/** Random access to the plaintext of one container. Every byte that it hands out is authenticated. */
export class SecureContainerReader {
  /**
   * A reader stays here until close(), so each successful open needs a close, or the set keeps the
   * reader and its key alive.
   */
  static readonly #opened = new Set<SecureContainerReader>();
  readonly header: SecureContainerHeader;
  readonly #path: string;
  readonly #key: Buffer;
  /**
   * Undefined while the reader is suspended, and afterwards until a read opens the file again.
   */
  #file: FileHandle | undefined;
  /** Readers wait for it. */
  #resumption: Promise<void> | undefined;
  #isClosed = false;

  private constructor(path: string, file: FileHandle, key: Buffer, header: SecureContainerHeader) {
    this.#path = path;
    this.#file = file;
    this.#key = key;
    this.header = header;
    SecureContainerReader.#opened.add(this);
  }

  /** Lets go of a file, for a system that replaces no open one. Answers how to take it up again, if it is still there. */
  static async suspend(isFile: (path: string) => Promise<boolean>): Promise<() => void> {
    // The executor runs at once, so the real resolver is in place before the loop. The caller must
    // call the returned function even when its replacement failed, or reads of the suspended
    // readers wait forever.
    let takeUpAgain = () => {};
    const resumption = new Promise<void>((resolve) => (takeUpAgain = resolve));
    // Iterates over a copy, because readers may be opened or closed during the awaits.
    for (const reader of [...SecureContainerReader.#opened]) {
      if (!(await isFile(reader.#path))) continue;
      // Set before the handle is dropped, so a read that finds no handle has a promise to wait
      // for.
      reader.#resumption = resumption;
      const file = reader.#file;
      // Cleared before closing: new reads can't pick up the dying handle, and a read that fails on
      // it can tell that the handle was replaced.
      reader.#file = undefined;
      await file?.close();
    }
    return takeUpAgain;
  }

  static async open(path: string, dek: Uint8Array): Promise<SecureContainerReader> {
    const key = copyDataKey(dek);
    let file: FileHandle | undefined;
    try {
      file = await open(path, 'r');
      const header = await readSecureContainerHeader(file);
      authenticateHeader(header, key);
      return new SecureContainerReader(path, file, key, header);
    } catch (error) {
      // Wipes the copied key on failure. An error from closing is swallowed so that it doesn't
      // hide the first one.
      key.fill(0);
      await file?.close().catch(() => undefined);
      throw asContainerError(error, 'OPEN_FAILED', '打开安全容器失败');
    }
  }

  async readChunk(index: number): Promise<Buffer> {
    return this.#unsealChunk(index, await this.#readSealedChunk(index));
  }

  async readRange(range: PlaintextRange): Promise<Buffer> {
    this.#checkRange(range, maxRangeBytes);
    const slices: Buffer[] = [];
    for await (const slice of this.#slices(range)) slices.push(slice);
    return Buffer.concat(slices);
  }

  createReadStream(range: PlaintextRange = { start: 0, length: this.header.plaintextLength }): Readable {
    // A bad range throws here at once; later failures arrive as errors of the stream.
    this.#checkRange(range, Number.POSITIVE_INFINITY);
    return Readable.from(this.#slices(range), { objectMode: false });
  }

  async close(): Promise<void> {
    if (this.#isClosed) return;
    // Set before the first await, so a second call returns at once and waiting reads notice it.
    this.#isClosed = true;
    SecureContainerReader.#opened.delete(this);
    this.#key.fill(0);
    await this.#file?.close();
  }

  async #openFile(): Promise<FileHandle> {
    if (this.#file) return this.#file;
    // Once resolved, the promise lets later reads pass without delay.
    await this.#resumption;
    this.#assertOpen();
    const file = await open(this.#path, 'r');
    // Two reads may have waited, and the reader may have been closed meanwhile.
    if (this.#file || this.#isClosed) {
      // Another read has stored its handle first, or the reader is closed; this surplus handle
      // must not leak.
      await file.close();
      this.#assertOpen();
    } else this.#file = file;
    return this.#file as FileHandle;
  }

  async *#slices({ start, length }: PlaintextRange): AsyncGenerator<Buffer> {
    // Ten bytes from 4,194,299 end at 4,194,309. Chunk 0 gives its last five, position moves on to
    // 4,194,304, and chunk 1 gives its first five.
    const end = start + length;
    let ahead: Promise<Buffer> | undefined;
    for (let position = start; position < end; ) {
      const index = Math.floor(position / chunkSize);
      const chunkEnd = (index + 1) * chunkSize;
      const sealed = await (ahead ?? this.#readSealedChunk(index));
      // The disk works while this chunk is deciphered and used. A failure is thrown when its turn comes, if it does.
      ahead = chunkEnd < end ? this.#readSealedChunk(index + 1) : undefined;
      // Only prevents an unhandled rejection when the consumer stops early; awaiting the promise
      // still throws.
      ahead?.catch(() => undefined);
      const chunkStart = index * chunkSize;
      yield this.#unsealChunk(index, sealed).subarray(position - chunkStart, end - chunkStart);
      position = chunkEnd;
    }
  }

  async #readSealedChunk(index: number): Promise<Buffer> {
    this.#assertOpen();
    if (!isCount(index) || index >= this.header.chunkCount)
      throw containerError('RANGE_INVALID', '分块索引越界');
    const length = chunkOverhead + this.#plainLength(index);
    let file: FileHandle | undefined;
    try {
      file = await this.#openFile();
      return await readExactly(file, chunkOffset(index), length);
    } catch (error) {
      // When close() took the handle away, the read reports CLOSED and not a file error.
      this.#assertOpen();
      // Suspended under the read.
      if (file && file !== this.#file) return this.#readSealedChunk(index);
      throw asContainerError(error, 'OPEN_FAILED', '打开安全容器失败');
    }
  }

  #unsealChunk(index: number, stored: Buffer): Buffer {
    // Closing has zeroed the key, and an intact file must not be called damaged for that.
    this.#assertOpen();
    const sealed = {
      nonce: stored.subarray(0, NONCE_BYTES),
      tag: stored.subarray(NONCE_BYTES, chunkOverhead),
      ciphertext: stored.subarray(chunkOverhead),
    };
    const plaintext = unseal(this.#key, sealed, chunkAad(this.header, index, this.#plainLength(index)));
    if (!plaintext) throw containerError('AUTH_FAILED', `第 ${index + 1} 个数据块认证失败`);
    return plaintext;
  }

  #plainLength(index: number): number {
    // Only the last chunk can be shorter: of 4,194,305 bytes, chunk 1 holds one.
    return Math.min(chunkSize, this.header.plaintextLength - index * chunkSize);
  }

  #checkRange({ start, length }: PlaintextRange, limit: number): void {
    this.#assertOpen();
    if (!isCount(start)) throw containerError('RANGE_INVALID', '读取起点 不是安全的非负整数');
    if (!isCount(length)) throw containerError('RANGE_INVALID', '读取长度 不是安全的非负整数');
    if (length > limit) throw containerError('RANGE_TOO_LARGE', '单次随机读取不能超过 64 MiB');
    // Subtracting avoids a sum beyond the exact integers. A start past the end makes the
    // difference negative, so even length 0 is refused.
    if (length > this.header.plaintextLength - start)
      throw containerError('RANGE_INVALID', '读取范围超出容器明文边界');
  }

  #assertOpen(): void {
    if (this.#isClosed) throw containerError('CLOSED', '安全容器已关闭');
  }
}

/**
 * The members left after taking out headerAuth must be just those that sealHeader() sealed.
 */
function authenticateHeader({ headerAuth, ...header }: SecureContainerHeader, key: Buffer): void {
  const nonce = decodeAuthField(headerAuth.nonceBase64, NONCE_BYTES, 'header nonce');
  const tag = decodeAuthField(headerAuth.tagBase64, TAG_BYTES, 'header tag');
  // The ciphertext is empty: the tag protects the header purely as additional data.
  if (!unseal(key, { nonce, tag, ciphertext: Buffer.alloc(0) }, canonicalBytes(header))) {
    throw containerError('AUTH_FAILED', '容器头认证失败，密钥错误或文件已被篡改');
  }
}

function decodeAuthField(text: unknown, length: number, label: string): Buffer {
  const bytes = decodeStrictBase64(text, length);
  if (!bytes)
    throw containerError('INVALID_HEADER', `${label} ${typeof text === 'string' ? '格式错误' : '缺失'}`);
  return bytes;
}
