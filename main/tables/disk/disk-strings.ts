// Shared strings on disk, many to a record: neighbouring cells mostly name neighbouring strings.
import { TABLE_STREAM_LIMITS, tableLimit } from '../table-limits.ts';
import type { SharedString, SharedStringRecord, SharedStringStore } from '../xlsx/shared-strings.ts';
import { CELL_LIMIT_TEXT } from './cell-store.ts';
import { DiskRecords, INVALID_INDEX_TEXT } from './disk-records.ts';
import { firstWhere } from './first-where.ts';

const PAGE_STRINGS = 256;
const PAGE_CHARACTERS = 16_384;
/** A list names the same clients and places from its first row to its last: without them in memory, each cell reads a page. */
const CACHE_BYTES = 64 * 1024 ** 2;

interface Page {
  /** In memory, one text takes a fraction of what many take. */
  texts: string;
  /** For each string where it ends in `texts`, and its weight. */
  numbers: Uint32Array;
}

export class DiskStrings implements SharedStringStore {
  readonly #pages: DiskRecords<Page>;
  /** The XML of formatted strings by the place in the page. Only a masked cell needs it again. */
  readonly #runs: DiskRecords<Map<number, string>>;
  /** For each page its record there: an export that asked the pages would hold all their texts. */
  readonly #runsOfPages: (number | undefined)[] = [];
  /** For each page, the index behind its last string. */
  readonly #ends: number[] = [];
  #pending: SharedStringRecord[] = [];
  #pendingWeight = 0;
  #count = 0;

  constructor(path: string) {
    this.#pages = new DiskRecords(path, CACHE_BYTES);
    this.#runs = new DiskRecords(`${path}-runs`, CACHE_BYTES);
  }

  add(record: SharedStringRecord): void {
    if (++this.#count > TABLE_STREAM_LIMITS.cells) tableLimit(CELL_LIMIT_TEXT);
    this.#pending.push(record);
    this.#pendingWeight += record.weight;
    if (this.#pending.length === PAGE_STRINGS || this.#pendingWeight >= PAGE_CHARACTERS) this.#storePage();
  }

  get(index: number): SharedString {
    const { number, place } = this.#find(index);
    const page = this.#pages.get(number);
    const start = place === 0 ? 0 : page.numbers[2 * place - 2];
    return {
      value: page.texts.slice(start, page.numbers[2 * place]),
      weight: page.numbers[2 * place + 1],
    };
  }

  runsOf(index: number): string | undefined {
    const { number, place } = this.#find(index);
    const record = this.#runsOfPages[number];
    return record === undefined ? undefined : this.#runs.get(record).get(place);
  }

  /** Leaves the memory to what follows the opening. */
  rest(): void {
    this.#pages.write();
    this.#runs.write();
    this.#pages.forget();
  }

  close(): void {
    this.#pages.close();
    this.#runs.close();
  }

  #find(index: number): { number: number; place: number } {
    if (!Number.isInteger(index) || index < 0 || index >= this.#count) throw new Error(INVALID_INDEX_TEXT);
    if (this.#pending.length > 0) this.#storePage();
    const number = firstWhere(this.#ends, (end) => end > index);
    return { number, place: number === 0 ? index : index - this.#ends[number - 1] };
  }

  #storePage(): void {
    const numbers = new Uint32Array(2 * this.#pending.length);
    const runs = new Map<number, string>();
    let texts = '';
    this.#pending.forEach(({ value, weight, xml }, place) => {
      texts += value;
      numbers[2 * place] = texts.length;
      numbers[2 * place + 1] = weight;
      if (xml) runs.set(place, xml);
    });
    this.#pages.append({ texts, numbers });
    this.#runsOfPages.push(runs.size > 0 ? this.#runs.append(runs) : undefined);
    this.#ends.push(this.#count);
    this.#pending = [];
    this.#pendingWeight = 0;
  }
}
