/*
 * Keeps index records as encrypted files in one folder and tests them when they are read back.
 * Writing streams each record as a JSON line through a hash and a cipher, and returns a descriptor
 * with the plaintext's size, count and digest; reading takes that descriptor and holds the file
 * against it. The file's name is handed to sealing and unsealing alike, so a file can't simply be
 * renamed. Encoded lines are kept per record between measuring and writing, which spares a second
 * encoding. Both keys stay in memory until they are wiped, and that has to be the last step.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import { type FileHandle, lstat, mkdir, open, readdir, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { KEY_BYTES, NONCE_BYTES } from '../container/sealing.ts';
import { V3_LIMITS } from '../workspace/v3/primitives/limits.ts';
import { LineBatcher, LineSplitter } from '../workspace/v3/primitives/lines.ts';
import type { RecordStream } from '../workspace/v3/primitives/records.ts';
import {
  readAt,
  SEALED_HEADER_BYTES,
  startSealing,
  startUnsealing,
  unsealedBlocks,
} from '../workspace/v3/primitives/sealed-file.ts';
import { checkAbort, demand, indexError } from './index-error.ts';
import { type BucketDescriptor, type BucketList, FILE_NAME } from './manifest.ts';
import { type IndexOptions, type IndexSettings, settingsOf } from './options.ts';
import {
  encodeIndexLine,
  isIndexRecord,
  parseIndexLine,
  type StoredIndexRecord,
  sortKeyOf,
} from './records.ts';

/** The keys and the encrypted files of one index or sort. It knows nothing of which files are current. */
export class IndexFolder {
  readonly root: string;
  readonly settings: IndexSettings;
  readonly encryptionKey: Buffer;
  readonly hashKey: Buffer;
  /**
   * Filled by lineBytes and #recordOf, used up by #fill. The keys are weak, so a record that
   * nobody holds takes its line with it. A record must not be changed while its line is here, or
   * the old text would be written.
   */
  readonly #encodedLines = new WeakMap<StoredIndexRecord, Buffer>();

  constructor(root: string, options: IndexOptions, keys?: { encryptionKey: string; hashKey: string }) {
    this.settings = settingsOf(options);
    this.root = resolve(root);
    this.encryptionKey = keys ? Buffer.from(keys.encryptionKey, 'hex') : randomBytes(KEY_BYTES);
    // Buffer.from copies a Uint8Array, so wipeKeys clears the folder's own copy and leaves the
    // caller's bytes alone.
    if (keys) this.hashKey = Buffer.from(keys.hashKey, 'hex');
    else this.hashKey = options.hashKey ? Buffer.from(options.hashKey) : randomBytes(KEY_BYTES);
  }

  filename(name: string): string {
    demand(FILE_NAME.test(name), 'PATH', '磁盘索引条目标识无效');
    return join(this.root, name);
  }

  /** Makes the folder and fills it. After a failure it is gone again, unless it was there before. */
  async build<Result>(fill: () => Promise<Result>): Promise<Result> {
    let isOurs = false;
    try {
      // Not recursive: an existing folder makes this fail while isOurs is still false, and so its
      // content is left alone.
      await mkdir(this.root, { mode: 0o700 });
      isOurs = true;
      return await fill();
    } catch (error) {
      this.wipeKeys();
      // A failure of the cleanup is dropped, so the caller sees the error that stopped the build.
      if (isOurs) await this.removeAll().catch(() => undefined);
      throw error;
    }
  }

  /** For a folder of an earlier run. A link could lead the later deletions anywhere. */
  async checkExisting(files: BucketList, texts: { folder: string; file: string }): Promise<void> {
    try {
      demand((await lstat(this.root).catch(() => undefined))?.isDirectory(), 'PATH', texts.folder);
      for (const { name, bytes } of files) {
        checkAbort(this.settings.signal);
        const status = await lstat(this.filename(name)).catch(() => undefined);
        // lstat doesn't follow a link, so a link fails isFile. The descriptor counts plaintext,
        // which encryption doesn't lengthen: 1000 bytes of lines need a file of 1000 +
        // SEALED_HEADER_BYTES.
        demand(status?.isFile() && status.size === bytes + SEALED_HEADER_BYTES, 'INTEGRITY', texts.file);
      }
    } catch (error) {
      this.wipeKeys();
      throw error;
    }
  }

  /**
   * Gives the size of the line as #fill will write it, so that boundedGroups can measure a group
   * beforehand. Clearing the buffer when it isn't kept doesn't change its length.
   */
  lineBytes(record: StoredIndexRecord): number {
    const line = this.#encodedLines.get(record) ?? encodeIndexLine(record);
    if (this.settings.reuseEncodedLines) this.#encodedLines.set(record, line);
    else line.fill(0);
    return line.length;
  }

  /**
   * For a record whose line was kept but won't be written: clears the plaintext now instead of
   * leaving it to the garbage collector.
   */
  forgetLine(record: StoredIndexRecord): void {
    this.#encodedLines.get(record)?.fill(0);
    this.#encodedLines.delete(record);
  }

  async write(records: RecordStream<StoredIndexRecord>): Promise<BucketDescriptor> {
    const name = `${randomUUID()}.bin`;
    // With wx an existing file makes this fail, and as it stands before the try, the cleanup below
    // can't delete that file.
    const file = await open(this.filename(name), 'wx', 0o600);
    try {
      // Closes the file before the catch removes it. A failed close counts as a failed write.
      return await this.#fill(file, name, records).finally(() => file.close());
    } catch (error) {
      await this.remove(name).catch(() => undefined);
      throw error;
    }
  }

  /** Records are handed on before the tag is tested: what is made of them counts only when the stream has ended. */
  async *read(run: BucketDescriptor): AsyncGenerator<StoredIndexRecord> {
    const path = this.filename(run.name);
    const size = run.bytes + SEALED_HEADER_BYTES;
    const texts = { size: '磁盘索引条目长度不一致', content: '磁盘索引条目校验失败' };
    demand((await lstat(path)).size === size, 'INTEGRITY', texts.size);
    const file = await open(path);
    try {
      // Asked again of the open handle, because the path may have come to name another file since
      // lstat.
      demand((await file.stat()).size === size, 'INTEGRITY', '磁盘索引条目长度改变');
      for await (const lines of this.#checkedLines(file, run, texts)) {
        for (const line of lines) yield this.#recordOf(line, texts.content);
      }
    } finally {
      // Also reached when the consumer stops early, since return() on the generator runs this
      // block. merge relies on that.
      await file.close();
    }
  }

  /**
   * Reads a stored bucket back through the same tests as read, but makes no records of it and
   * clears each line at once.
   */
  async verifyStored(bucket: BucketDescriptor): Promise<void> {
    const texts = { size: '新写索引桶长度不一致', content: '新写索引桶验证失败或读取期间变化' };
    const file = await open(this.filename(bucket.name));
    try {
      const before = await file.stat({ bigint: true });
      demand(
        before.isFile() && Number(before.size) === bucket.bytes + SEALED_HEADER_BYTES,
        'INTEGRITY',
        texts.size,
      );
      for await (const lines of this.#checkedLines(file, bucket, texts))
        for (const line of lines) line.fill(0);
      // Looks the path up again: the same size, device, inode and modification time show that the
      // name still leads to the file just read, and that nobody wrote to it meanwhile. mtimeNs
      // exists only in bigint stats.
      const after = await lstat(this.filename(bucket.name), { bigint: true });
      const isSame = (['size', 'dev', 'ino', 'mtimeNs'] as const).every(
        (mark) => before[mark] === after[mark],
      );
      demand(isSame, 'INTEGRITY', texts.content);
    } finally {
      await file.close();
    }
  }

  /**
   * Unlike read, this gives out plaintext only after the tag has been tested. It holds the file in
   * memory twice for that, once sealed and once plain.
   */
  async readWhole({ name, bytes }: BucketDescriptor): Promise<Buffer> {
    const size = bytes + SEALED_HEADER_BYTES;
    const file = await open(this.filename(name));
    let sealed: Buffer;
    try {
      demand((await file.stat()).size === size, 'INTEGRITY', '磁盘索引桶长度无效');
      sealed = await readAt(file, 0, size);
      demand(sealed.length === size, 'INTEGRITY', '磁盘索引桶读取不完整');
      demand((await file.stat()).size === size, 'INTEGRITY', '磁盘索引桶长度改变');
    } finally {
      await file.close();
    }
    const decipher = startUnsealing(this.encryptionKey, name, sealed);
    const plaintext = decipher.update(sealed.subarray(SEALED_HEADER_BYTES));
    try {
      decipher.final();
      return plaintext;
    } catch (cause) {
      // update has already decrypted everything, so the plaintext that failed its test is cleared
      // before the error leaves.
      plaintext.fill(0);
      throw indexError('INTEGRITY', '磁盘索引桶认证失败', { cause });
    }
  }

  async list(): Promise<string[]> {
    const entries = await readdir(this.root, { withFileTypes: true });
    return entries.filter((entry) => entry.isFile() && FILE_NAME.test(entry.name)).map(({ name }) => name);
  }

  remove(name: string): Promise<void> {
    return rm(this.filename(name), { force: true });
  }

  /** For files that nothing lists: one that stays costs only space. */
  async discard(files: BucketList): Promise<void> {
    for (const { name } of files) await this.remove(name).catch(() => undefined);
  }

  removeAll(): Promise<void> {
    return rm(this.root, { recursive: true, force: true, maxRetries: 5, retryDelay: 50 });
  }

  /**
   * Clears the bytes in place, for everyone who holds these buffers. Files sealed earlier can't be
   * opened through this folder afterwards.
   */
  wipeKeys(): void {
    this.encryptionKey.fill(0);
    this.hashKey.fill(0);
  }

  async #fill(
    file: FileHandle,
    name: string,
    records: RecordStream<StoredIndexRecord>,
  ): Promise<BucketDescriptor> {
    const { nonce, cipher } = startSealing(this.encryptionKey, name);
    const hash = createHash('sha256');
    const batcher = new LineBatcher();
    const written = { name, first: '', last: '', count: 0, bytes: 0 };
    async function append(batch: Buffer) {
      // Hash, length and cipher all need the plaintext, so they come before the batch is cleared.
      hash.update(batch);
      written.bytes += batch.length;
      const ciphertext = cipher.update(batch);
      batch.fill(0);
      await file.writeFile(ciphertext);
    }
    // The tag is known only at the end, so concat pads the nonce with zeros to the full header
    // length to hold its place. Writes on the handle go on from there, and the tag is later put
    // into the gap by position.
    await file.writeFile(Buffer.concat([nonce], SEALED_HEADER_BYTES));
    for await (const record of records) {
      checkAbort(this.settings.signal);
      const full = batcher.add(this.#encodedLines.get(record) ?? encodeIndexLine(record));
      this.#encodedLines.delete(record);
      // The first and last records become the bounds of the file, so the records must arrive
      // sorted. If none arrive, the count stays 0, which isDescriptor doesn't accept.
      written.first ||= record.sortKey;
      written.last = record.sortKey;
      written.count += 1;
      if (full) await append(full);
    }
    const rest = batcher.flush();
    if (rest) await append(rest);
    cipher.final();
    await file.write(cipher.getAuthTag(), 0, SEALED_HEADER_BYTES - NONCE_BYTES, NONCE_BYTES);
    // Waits until the data is on disk before the descriptor is returned, so a state that names
    // this file can't be stored ahead of its content.
    if (this.settings.commitState) await file.sync();
    return { ...written, sha256: hash.digest('hex') };
  }

  async *#checkedLines(
    file: FileHandle,
    expected: BucketDescriptor,
    texts: { size: string; content: string },
  ): AsyncGenerator<Buffer[]> {
    const blocks = unsealedBlocks(file, this.encryptionKey, expected.name, {
      noHeader: () => indexError('INTEGRITY', texts.size),
      forged: (cause) => indexError('INTEGRITY', texts.content, { cause }),
    });
    const splitter = new LineSplitter();
    const hash = createHash('sha256');
    let [bytes, count] = [0, 0];
    for await (const block of blocks) {
      checkAbort(this.settings.signal);
      hash.update(block);
      bytes += block.length;
      const lines = splitter.split(block);
      demand(
        lines.every((line) => line.length <= V3_LIMITS.maxLineBytes),
        'ITEM_LIMIT',
        '磁盘索引记录长度无效',
      );
      // The unfinished rest is limited as well, or a file without line ends would pile up in
      // memory.
      demand(splitter.pendingBytes <= V3_LIMITS.maxLineBytes, 'ITEM_LIMIT', '磁盘索引记录过大');
      count += lines.length;
      yield lines;
    }
    const isWhole = splitter.pendingBytes === 0 && bytes === expected.bytes && count === expected.count;
    // Runs only after the last lines were handed out, so a consumer that stops early never gets
    // this verdict. The digest is computed only if the lengths and the count fit.
    demand(isWhole && hash.digest('hex') === expected.sha256, 'INTEGRITY', texts.content);
  }

  #recordOf(line: Buffer, damagedText: string): StoredIndexRecord {
    const record = parseIndexLine(line, damagedText);
    // Computes the sort key anew from namespace and key, so a record that was sorted under another
    // hash key is refused.
    demand(
      isIndexRecord(record) && sortKeyOf(this.hashKey, record) === record.sortKey,
      'INTEGRITY',
      '磁盘索引排序键不一致',
    );
    if (this.settings.reuseEncodedLines) this.#encodedLines.set(record, line);
    else line.fill(0);
    return record;
  }
}
