// Questions to one list of buckets. Each loads only the buckets that can hold its answer, and has a budget in bytes.

import { isWithin } from '../workspace/v3/primitives/records.ts';
import type { BucketCache } from './bucket-cache.ts';
import { demand } from './index-error.ts';
import { type BucketDescriptor, type BucketList, bucketsOfNamespace, find } from './manifest.ts';
import {
  type IndexKey,
  type IndexRecord,
  identityOf,
  isKey,
  isNamespace,
  sortKeyOf,
  withoutSortKey,
} from './records.ts';

const DEFAULT_BUDGET = 4 * 1024 ** 2;
const MAX_BUDGET = 8 * 1024 ** 2;
const MAX_KEYS = 20_000;
const MAX_KEY_BYTES = 4 * 1024 ** 2;
const MAX_PAGE_ITEMS = 2000;
const LOADS_AT_ONCE = 4;
const KEYS_TOO_LARGE = '磁盘索引查询键超过安全上限';
const ANSWER_TOO_LARGE = '磁盘索引查询结果超过安全上限，请缩小查询范围';

export type LookupQuery = [
  namespace: string,
  keys: readonly string[],
  budget?: number,
  transform?: (value: unknown, key: string) => unknown,
];
export type RecordsQuery = [
  keys: readonly IndexKey[],
  budget?: number,
  transform?: (value: unknown, record: IndexRecord) => unknown,
];
export type PageQuery = [namespace: string, start: number, limit: number, budget?: number];

export interface IndexPage {
  start: number;
  total: number;
  items: IndexRecord[];
}

/**
 * A key without a record is absent from the map. A key given twice yields one entry, though both
 * count towards the limits on the keys.
 */
export async function lookup(
  cache: BucketCache,
  buckets: BucketList,
  ...[namespace, keys, budget = DEFAULT_BUDGET, transform]: LookupQuery
): Promise<Map<string, unknown>> {
  demand(isNamespace(namespace), 'RECORD', '磁盘索引键无效');
  checkSizes(keys.length, budget);
  demand(keys.every(isKey), 'RECORD', '磁盘索引查询键无效');
  demand(totalBytes(keys) <= MAX_KEY_BYTES, 'QUERY_LIMIT', KEYS_TOO_LARGE);
  const wanted = new Set(keys);
  const needed = bucketsFor(
    cache,
    buckets,
    keys.map((key) => ({ namespace, key })),
  );
  const found = new Map<string, unknown>();
  let bytes = 0;
  // With 10 needed buckets the rounds load 4, 4 and 2. The budget is tested between rounds, so an
  // answer that is too large stops further loading.
  for (let start = 0; start < needed.length; start += LOADS_AT_ONCE) {
    // Settled, so that no load is still running when the next operation starts.
    const loads = await Promise.allSettled(
      needed.slice(start, start + LOADS_AT_ONCE).map((bucket) => cache.load(bucket)),
    );
    for (const load of loads) {
      if (load.status === 'rejected') throw load.reason;
      for (const record of load.value) {
        if (record.namespace !== namespace || !wanted.has(record.key)) continue;
        const value = transform ? transform(record.value, record.key) : record.value;
        // Measured after the transform, so one that shortens the values lets more of them fit into
        // the budget.
        bytes += jsonBytes([record.key, value]);
        demand(bytes <= budget, 'QUERY_LIMIT', ANSWER_TOO_LARGE);
        found.set(record.key, value);
      }
    }
  }
  return found;
}

/**
 * Like lookup, but the keys may belong to several namespaces and the buckets are loaded one by
 * one. The answer follows the order of the buckets and of the records in them, so callers can't
 * match it to their keys by position.
 */
export async function lookupRecords(
  cache: BucketCache,
  buckets: BucketList,
  ...[keys, budget = DEFAULT_BUDGET, transform]: RecordsQuery
): Promise<IndexRecord[]> {
  checkSizes(keys.length, budget);
  for (const key of keys) checkKey(key);
  demand(
    totalBytes(keys.map(({ namespace, key }) => namespace + key)) <= MAX_KEY_BYTES,
    'QUERY_LIMIT',
    KEYS_TOO_LARGE,
  );
  const wanted = new Set(keys.map(identityOf));
  const found: IndexRecord[] = [];
  let bytes = 0;
  for (const bucket of bucketsFor(cache, buckets, keys)) {
    for (const stored of await cache.load(bucket)) {
      if (!wanted.has(identityOf(stored))) continue;
      const record = withoutSortKey(stored);
      // record is a new object, so its changed value doesn't reach the loaded one.
      if (transform) record.value = transform(stored.value, stored);
      bytes += jsonBytes(record);
      demand(bytes <= budget, 'QUERY_LIMIT', ANSWER_TOO_LARGE);
      found.push(record);
    }
  }
  return found;
}

/** In the order of the keyed hashes, not of the keys. */
export async function page(
  cache: BucketCache,
  buckets: BucketList,
  ...[namespace, start, limit, budget = DEFAULT_BUDGET]: PageQuery
): Promise<IndexPage> {
  const isValid =
    isNamespace(namespace) &&
    isWithin(start, 0) &&
    isWithin(limit, 1, MAX_PAGE_ITEMS) &&
    isWithin(budget, 64, MAX_BUDGET);
  demand(isValid, 'QUERY_LIMIT', '磁盘索引分页范围无效');
  const items: IndexRecord[] = [];
  let [total, bytes] = [0, 0];
  // Once the bytes have passed the budget they stay above it, so no smaller record further on can
  // slip in and leave a gap in the page.
  const isFull = () => items.length === limit || bytes > budget;
  for (const bucket of bucketsOfNamespace(buckets, namespace)) {
    // Buckets are sorted, so if both bounds carry the namespace, everything between them does too,
    // and count can be added without loading. A bucket shared with another namespace has to be
    // loaded to be counted.
    const isUnmixed = [bucket.first, bucket.last].every((sortKey) => sortKey.startsWith(`${namespace}|`));
    if (isUnmixed && (isFull() || total + bucket.count <= start)) {
      total += bucket.count;
      continue;
    }
    for (const stored of await cache.load(bucket)) {
      if (stored.namespace !== namespace) continue;
      total += 1;
      // Counting goes on after the page is full, because total covers the whole namespace. With
      // two unmixed buckets of 5 records, start 7 and limit 2, the first is skipped, the 8th and
      // 9th records are taken, and total ends at 10.
      if (total <= start || isFull()) continue;
      const record = withoutSortKey(stored);
      bytes += jsonBytes(record);
      // A record that overflows the budget ends the page, and the next page can begin at start +
      // items.length. If it is the very first, no page could ever get past it, hence the error.
      if (bytes <= budget) items.push(record);
      else demand(items.length > 0, 'QUERY_LIMIT', '磁盘索引单条记录超过分页大小上限');
    }
  }
  return { start, total, items };
}

export function checkKey({ namespace, key }: IndexKey): void {
  demand(isNamespace(namespace), 'RECORD', '磁盘索引键无效');
  demand(isKey(key), 'RECORD', '磁盘索引查询键无效');
}

function checkSizes(keyCount: number, budget: number): void {
  demand(keyCount <= MAX_KEYS, 'QUERY_LIMIT', '磁盘索引查询条数过大');
  demand(isWithin(budget, 64, MAX_BUDGET), 'QUERY_LIMIT', '磁盘索引查询大小无效');
}

/**
 * Gives the one bucket per key whose range could hold it, each bucket once. The cache's hash key
 * must be the one the buckets were sorted with, or the search lands in the wrong place.
 */
function bucketsFor(cache: BucketCache, buckets: BucketList, keys: readonly IndexKey[]): BucketDescriptor[] {
  const places = new Set(keys.map((key) => find(buckets, sortKeyOf(cache.hashKey, key))));
  // A key beyond the last bucket gets the place buckets.length, where there is nothing, and
  // flatMap drops it.
  return [...places].flatMap((place) => buckets[place] ?? []);
}

function totalBytes(texts: readonly string[]): number {
  return texts.reduce((sum, text) => sum + Buffer.byteLength(text), 0);
}

/**
 * Counts UTF-8 bytes of the JSON text, not characters: ["a",1] makes 7. A bare undefined has no
 * JSON text and would throw here.
 */
export function jsonBytes(value: unknown): number {
  return Buffer.byteLength(JSON.stringify(value));
}
