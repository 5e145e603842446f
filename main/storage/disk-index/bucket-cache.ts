/*
 * Hands out bucket contents as parsed records or as a copy, after checking length and SHA-256 on
 * each read from storage. Both loads share one path: take the cached bytes, or read, check and
 * offer them to the cache. The cache owns its buffers and zeroes them when they leave, so no
 * caller gets one directly. The Map's insertion order serves as the order of last use.
 */
import { sha256 } from '#main/base/sha256.ts';
import { LineSplitter } from '../workspace/v3/primitives/lines.ts';
import { demand } from './index-error.ts';
import type { BucketDescriptor } from './manifest.ts';
import {
  compareIndexRecords,
  isIndexRecord,
  parseIndexLine,
  type StoredIndexRecord,
  sortKeyOf,
} from './records.ts';

/** The bytes pass to the index, which wipes them. */
export type BucketRead = (bucket: BucketDescriptor) => Promise<Buffer>;

/** Loads and checks buckets, and keeps those used last. */
export class BucketCache {
  readonly hashKey: Buffer;
  readonly cacheLimit: number;
  cachedBytes = 0;
  readonly #read: BucketRead;
  readonly #cache = new Map<string, Buffer>();

  constructor(hashKey: Buffer, cacheLimit: number, read: BucketRead) {
    this.hashKey = hashKey;
    this.cacheLimit = cacheLimit;
    this.#read = read;
  }

  load(bucket: BucketDescriptor): Promise<StoredIndexRecord[]> {
    return this.#withPlaintext(bucket, (plaintext) => this.#parse(bucket, plaintext));
  }

  /** A copy. */
  loadPlain(bucket: BucketDescriptor): Promise<Buffer> {
    return this.#withPlaintext(bucket, (plaintext) => Buffer.from(plaintext));
  }

  /**
   * An unknown name subtracts 0, so dropping twice leaves the count right.
   */
  drop(name: string): void {
    this.cachedBytes -= this.#cache.get(name)?.fill(0).length ?? 0;
    this.#cache.delete(name);
  }

  clear(): void {
    for (const name of this.#cache.keys()) this.drop(name);
  }

  /** `use` may not wait: a load that runs beside this one could wipe the bytes meanwhile. */
  async #withPlaintext<Result>(
    bucket: BucketDescriptor,
    use: (plaintext: Buffer) => Result,
  ): Promise<Result> {
    const cached = this.#cache.get(bucket.name);
    if (cached) {
      // Setting it again moves the entry to the end of the Map, so `#keep` evicts it last.
      this.#cache.delete(bucket.name);
      this.#cache.set(bucket.name, cached);
      return use(cached);
    }
    const plaintext = await this.#read(bucket);
    try {
      demand(
        plaintext.length === bucket.bytes && sha256(plaintext) === bucket.sha256,
        'INTEGRITY',
        '磁盘索引桶校验失败',
      );
      this.#keep(bucket.name, plaintext);
      return use(plaintext);
    } finally {
      // Wipes bytes that failed the check or were too large to keep.
      if (!this.#cache.has(bucket.name)) plaintext.fill(0);
    }
  }

  #keep(name: string, plaintext: Buffer): void {
    if (plaintext.length > this.cacheLimit) return;
    // With a limit of 2500 and two buckets of 1000 held, a new one of 900 evicts one: 1000 + 900
    // fits.
    for (const oldest of this.#cache.keys()) {
      if (this.cachedBytes + plaintext.length <= this.cacheLimit) break;
      this.drop(oldest);
    }
    this.#cache.set(name, plaintext);
    this.cachedBytes += plaintext.length;
  }

  #parse(bucket: BucketDescriptor, plaintext: Buffer): StoredIndexRecord[] {
    const splitter = new LineSplitter();
    const records = splitter
      .split(plaintext)
      .filter((line) => line.length > 1)
      .map((line) => parseIndexLine(line, '磁盘索引桶记录编码损坏'));
    // Also fills in a missing sort key. `every` runs from the front, so the record before already
    // has its key when the two are compared.
    const isInPlace = (record: StoredIndexRecord, place: number) => {
      if (!isIndexRecord(record)) return false;
      const sortKey = sortKeyOf(this.hashKey, record);
      // An archive leaves it out.
      record.sortKey ??= sortKey;
      return (
        record.sortKey === sortKey && (place === 0 || compareIndexRecords(records[place - 1], record) < 0)
      );
    };
    demand(
      splitter.pendingBytes === 0 &&
        records.length === bucket.count &&
        records.every(isInPlace) &&
        records[0].sortKey === bucket.first &&
        records[records.length - 1].sortKey === bucket.last,
      'INTEGRITY',
      '磁盘索引桶记录不一致',
    );
    return records;
  }
}
