// An encrypted copy of a table's file, readable from any place: the user may move or change the file meanwhile.
import { createHash } from 'node:crypto';
import { type FileHandle, open } from 'node:fs/promises';
import { throwIfAborted } from '#shared/abort-error.ts';
import { TABLE_STREAM_LIMITS, tableLimit } from '../table-limits.ts';
import { progressReporter, type TableOperationTask } from '../table-task.ts';
import { FILE_CUT_TEXT, PieceCipher, TAG_BYTES } from './piece-cipher.ts';

const PAGE_BYTES = 65_536;
const MAX_RANGE_BYTES = 1024 ** 2;
const SPOOL_CLOSED_TEXT = '磁盘表格原件已关闭';

export type ReadSource = (start: number, length: number) => Promise<Uint8Array>;

/** The pieces end where the pages do, so that none is decrypted twice. */
export async function* sourcePieces(
  read: ReadSource,
  start: number,
  end: number,
): AsyncGenerator<Uint8Array> {
  for (let from = start; from < end; ) {
    const length = Math.min(end - from, PAGE_BYTES - (from % PAGE_BYTES));
    yield await read(from, length);
    from += length;
  }
}

export class EncryptedSourceSpool {
  readonly size: number;
  /** SHA-256 of the source. */
  fingerprint = '';
  readonly #cipher = new PieceCipher();
  readonly #file: FileHandle;
  #isClosed = false;

  private constructor(file: FileHandle, size: number) {
    this.#file = file;
    this.size = size;
  }

  static async spool(
    path: string,
    chunks: AsyncIterable<Uint8Array>,
    size: number,
    task?: TableOperationTask,
  ): Promise<EncryptedSourceSpool> {
    if (!Number.isSafeInteger(size) || size <= 0 || size > TABLE_STREAM_LIMITS.sourceBytes)
      tableLimit(`表格原件需大于 0 且不超过 ${TABLE_STREAM_LIMITS.sourceBytes / 1024 ** 3} GiB`);
    const spool = new EncryptedSourceSpool(await open(path, 'wx+', 0o600), size);
    try {
      await spool.#fill(chunks, task);
      return spool;
    } catch (error) {
      await spool.close();
      throw error;
    }
  }

  /** The bytes have a buffer of their own, which may be moved to another thread. */
  async read(start: number, length: number): Promise<Uint8Array<ArrayBuffer>> {
    const areCounts = [start, length].every((number) => Number.isSafeInteger(number) && number >= 0);
    if (!areCounts || start + length > this.size || length > MAX_RANGE_BYTES)
      throw new Error('表格原件范围读取无效');
    const bytes = new Uint8Array(length);
    for (let done = 0; done < length; ) {
      const page = await this.#page(Math.floor((start + done) / PAGE_BYTES));
      done += page.copy(bytes, done, (start + done) % PAGE_BYTES);
      page.fill(0);
    }
    return bytes;
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    this.#cipher.wipe();
    await this.#file.close();
  }

  async #fill(chunks: AsyncIterable<Uint8Array>, task?: TableOperationTask): Promise<void> {
    const report = progressReporter('正在读取文件', task?.onProgress);
    const hash = createHash('sha256');
    let carried = Buffer.alloc(0);
    let received = 0;
    const writePage = async () => {
      await this.#file.writeFile(Buffer.concat(this.#cipher.seal(carried.subarray(0, PAGE_BYTES))));
      carried = carried.subarray(PAGE_BYTES);
    };
    for await (const chunk of chunks) {
      throwIfAborted(task?.signal, '已取消导入');
      report(received, this.size);
      received += chunk.length;
      if (received > this.size) throw new Error('表格原件在导入期间发生变化，请重新选择');
      hash.update(chunk);
      carried = Buffer.concat([carried, chunk]);
      while (carried.length >= PAGE_BYTES) await writePage();
    }
    if (received < this.size) throw new Error('表格原件读取不完整，请重新选择');
    if (carried.length > 0) await writePage();
    this.fingerprint = hash.digest('hex');
  }

  async #page(index: number): Promise<Buffer> {
    const sealed = Buffer.allocUnsafe(Math.min(PAGE_BYTES, this.size - index * PAGE_BYTES) + TAG_BYTES);
    const offset = index * (PAGE_BYTES + TAG_BYTES);
    for (let done = 0; done < sealed.length && !this.#isClosed; ) {
      const { bytesRead } = await this.#file.read(sealed, done, sealed.length - done, offset + done);
      if (bytesRead === 0) throw new Error(FILE_CUT_TEXT);
      done += bytesRead;
    }
    if (this.#isClosed) throw new Error(SPOOL_CLOSED_TEXT);
    return this.#cipher.unseal(index, sealed);
  }
}
