// An append-only file of encrypted values. It blocks, which only the table worker may: a record is small, and waiting
// for the thread pool would cost more than reading it.
import { closeSync, openSync, readSync, writeFileSync } from 'node:fs';
import { deserialize, serialize } from 'node:v8';
import { FILE_CUT_TEXT, PieceCipher, TAG_BYTES } from './piece-cipher.ts';

/** A record is small, and to write each by itself takes longer than to encrypt it. */
const WRITTEN_AT_ONCE = 256 * 1024;

export const INVALID_INDEX_TEXT = '表格磁盘索引无效，请先保存审查进度，再重新打开';

interface Decoded<Value> {
  value: Value | undefined;
  bytes: number;
  /** Since it was last in line to leave the cache: then it gets another round. */
  wasUsed: boolean;
}

export class DiskRecords<Value> {
  readonly #cipher = new PieceCipher();
  readonly #file: number;
  /** Record n lies between offsets n and n + 1. */
  readonly #offsets = [0];
  /** The last ones, which the file doesn't hold yet. */
  #waiting: Buffer[] = [];
  #writtenBytes = 0;
  readonly #cache = new Map<number, Decoded<Value>>();
  #cacheRoom: number;
  /** Each record is read into it: millions of bytes that nobody needs would wait for the garbage collector. */
  #sealed = Buffer.alloc(0);
  #isClosed = false;

  /** Never replaces a file. The cache is measured in bytes as they are stored. */
  constructor(path: string, cacheBytes: number) {
    this.#file = openSync(path, 'wx+', 0o600);
    this.#cacheRoom = cacheBytes;
  }

  /** Answers the record's number. The value must not be changed afterwards: as long as there is room, the cache holds it. */
  append(value: Value): number {
    const number = this.#offsets.length - 1;
    const plain = serialize(value);
    this.#waiting.push(...this.#cipher.seal(plain));
    if (plain.length <= this.#cacheRoom) {
      this.#cacheRoom -= plain.length;
      this.#cache.set(number, { value, bytes: plain.length, wasUsed: false });
    }
    const end = this.#offsets[number] + plain.length + TAG_BYTES;
    this.#offsets.push(end);
    if (end - this.#writtenBytes >= WRITTEN_AT_ONCE) this.write();
    return number;
  }

  /** Due when all have been added, so that a full disk shows at once. */
  write(): void {
    const records = Buffer.concat(this.#waiting);
    this.#waiting = [];
    writeFileSync(this.#file, records);
    this.#writtenBytes += records.length;
  }

  /** Callers share the value, and must not change it. */
  get(number: number): Value {
    let entry = this.#cache.get(number);
    if (!entry) {
      entry = this.#read(number);
      this.#makeRoom(entry.bytes);
      this.#cache.set(number, entry);
    } else entry.wasUsed = true;
    return entry.value as Value;
  }

  /** For a pass over all records. None comes back before the others have filled the cache, so that it keeps no more of them. */
  getOnce(number: number): Value {
    return (this.#cache.get(number) ?? this.#read(number)).value as Value;
  }

  /** Empties the cache. */
  forget(): void {
    for (const entry of this.#cache.values()) {
      this.#cacheRoom += entry.bytes;
      entry.value = undefined;
    }
    this.#cache.clear();
  }

  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.forget();
    this.#cipher.wipe();
    closeSync(this.#file);
  }

  #read(number: number): Decoded<Value> {
    const length = this.#offsets[number + 1] - this.#offsets[number];
    if (this.#isClosed || Number.isNaN(length)) throw new Error(INVALID_INDEX_TEXT);
    if (this.#offsets[number + 1] > this.#writtenBytes) this.write();
    if (this.#sealed.length < length) this.#sealed = Buffer.allocUnsafeSlow(length);
    const record = this.#sealed.subarray(0, length);
    for (let done = 0; done < length; ) {
      const read = readSync(this.#file, record, done, length - done, this.#offsets[number] + done);
      if (read === 0) throw new Error(FILE_CUT_TEXT);
      done += read;
    }
    const plain = this.#cipher.unseal(number, record);
    return { value: deserialize(plain), bytes: plain.length, wasUsed: false };
  }

  #makeRoom(needed: number): void {
    this.#cacheRoom -= needed;
    for (const [number, entry] of this.#cache) {
      if (this.#cacheRoom >= 0) return;
      this.#cache.delete(number);
      if (entry.wasUsed) {
        entry.wasUsed = false;
        this.#cache.set(number, entry);
        continue;
      }
      this.#cacheRoom += entry.bytes;
      // What a map has deleted can stay reachable until a full garbage collection: a pass would pile up the whole table.
      entry.value = undefined;
    }
  }
}
