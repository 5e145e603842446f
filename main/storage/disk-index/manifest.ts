// What is known of an index without opening one of its files.

import { isRecord } from '#shared/unknown-values.ts';
import { V3_LIMITS } from '../workspace/v3/primitives/limits.ts';
import { isHex256, isWithin } from '../workspace/v3/primitives/records.ts';
import { demand } from './index-error.ts';

export const MAX_BUCKET_RECORDS = 20_000;

/** 0b9c6f0e-6c3e-4b53-9d1e-2f6a7c1d8e90.bin */
export const FILE_NAME = /^[0-9a-f-]{36}\.bin$/;
/** page:3|<64 hexadecimal digits> */
const SORT_KEY = /^[a-zA-Z0-9.:-]{1,80}\|[0-9a-f]{64}$/;

/** Describes a run of the sort too. Size and digest are those of the plaintext. */
export interface BucketDescriptor {
  name: string;
  first: string;
  last: string;
  count: number;
  bytes: number;
  sha256: string;
}

export type BucketList = readonly BucketDescriptor[];

export interface PersistedIndexManifest {
  schemaVersion: 1;
  hashKey: string;
  records: number;
  buckets: BucketDescriptor[];
}

/** Holds the key to the files: its owner protects it as he would the records. */
export interface MutableIndexState {
  schemaVersion: 1;
  encryptionKey: string;
  manifest: PersistedIndexManifest;
}

function matches(form: RegExp, value: unknown): boolean {
  return typeof value === 'string' && form.test(value);
}

export function isDescriptor(file: unknown): file is BucketDescriptor {
  return (
    isRecord(file) &&
    matches(FILE_NAME, file.name) &&
    isWithin(file.count, 1) &&
    isWithin(file.bytes, 1) &&
    isHex256(file.sha256) &&
    matches(SORT_KEY, file.first) &&
    matches(SORT_KEY, file.last)
  );
}

export function countRecords(buckets: BucketList): number {
  return buckets.reduce((sum, { count }) => sum + count, 0);
}

export function copyBuckets(buckets: BucketList): BucketDescriptor[] {
  return buckets.map((bucket) => ({ ...bucket }));
}

export function manifestOf(hashKey: Buffer, buckets: BucketList): PersistedIndexManifest {
  return {
    schemaVersion: 1,
    hashKey: hashKey.toString('hex'),
    records: countRecords(buckets),
    buckets: copyBuckets(buckets),
  };
}

export function validatePersisted(manifest: unknown): asserts manifest is PersistedIndexManifest {
  demand(
    isRecord(manifest) &&
      manifest.schemaVersion === 1 &&
      isHex256(manifest.hashKey) &&
      Array.isArray(manifest.buckets) &&
      manifest.buckets.length <= V3_LIMITS.maxEntries &&
      isWithin(manifest.records, 0),
    'INTEGRITY',
    '持久化磁盘索引声明无效',
  );
  const names = new Set<string>();
  let previous = '';
  for (const bucket of manifest.buckets) {
    demand(
      isDescriptor(bucket) &&
        !names.has(bucket.name) &&
        bucket.count <= MAX_BUCKET_RECORDS &&
        bucket.bytes <= V3_LIMITS.maxLineBytes &&
        previous < bucket.first &&
        bucket.first <= bucket.last,
      'INTEGRITY',
      '持久化磁盘索引桶声明无效',
    );
    names.add(bucket.name);
    previous = bucket.last;
  }
  demand(countRecords(manifest.buckets) === manifest.records, 'INTEGRITY', '持久化磁盘索引计数不一致');
}

/** The place of the first bucket that doesn't end before the sort key; the number of buckets beyond the last. */
export function find(buckets: BucketList, sortKey: string): number {
  let [low, high] = [0, buckets.length];
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (buckets[middle].last < sortKey) low = middle + 1;
    else high = middle;
  }
  return low;
}

export function bucketsOfNamespace(buckets: BucketList, namespace: string): BucketList {
  const end = `${namespace}|\uffff`;
  return buckets
    .slice(find(buckets, `${namespace}|`), find(buckets, end) + 1)
    .filter(({ first }) => first <= end);
}
