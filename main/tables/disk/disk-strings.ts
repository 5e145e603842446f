// Shared strings on disk, many to a record: neighbouring cells mostly name neighbouring strings.
import { TABLE_STREAM_LIMITS, tableLimit } from '../table-limits.ts';
import type { SharedStringRecord, SharedStringStore } from '../xlsx/shared-strings.ts';
import { CELL_LIMIT_TEXT } from './cell-store.ts';
import { DiskRecords, INVALID_INDEX_TEXT } from './disk-records.ts';
import { firstWhere } from './first-where.ts';

const PAGE_STRINGS = 256;
const PAGE_CHARACTERS = 16_384;
const CACHE_BYTES = 2 * 1024 ** 2;

/** A plain string stands for itself. */
type Page = (string | SharedStringRecord)[];

export class DiskStrings implements SharedStringStore {
  readonly #records: DiskRecords<Page>;
  /** For each stored page, the index behind its last string. */
  readonly #ends: number[] = [];
  #pending: Page = [];
  #pendingCharacters = 0;
  #count = 0;

  constructor(path: string) {
    this.#records = new DiskRecords(path, CACHE_BYTES);
  }

  add(record: SharedStringRecord): void {
    if (++this.#count > TABLE_STREAM_LIMITS.cells) tableLimit(CELL_LIMIT_TEXT);
    this.#pending.push(record.xml ? record : record.value);
    this.#pendingCharacters += (record.xml ?? record.value).length;
    if (this.#pending.length < PAGE_STRINGS && this.#pendingCharacters < PAGE_CHARACTERS) return;
    this.#records.append(this.#pending);
    this.#ends.push(this.#count);
    this.#pending = [];
    this.#pendingCharacters = 0;
  }

  get(index: number): SharedStringRecord {
    if (!Number.isInteger(index) || index < 0 || index >= this.#count) throw new Error(INVALID_INDEX_TEXT);
    const number = firstWhere(this.#ends, (end) => end > index);
    const page = number < this.#ends.length ? this.#records.get(number) : this.#pending;
    const found = page[number === 0 ? index : index - this.#ends[number - 1]];
    return typeof found === 'string' ? { value: found } : found;
  }

  close(): void {
    this.#records.close();
  }
}
