/*
 * Defines what an index record may be, how it is ordered and how it becomes a line of text. An
 * incoming record is tested and given a sort key made of its namespace and a keyed hash of its
 * key; the comparison and the searches in the bucket list rest on that string. Encoding and
 * parsing turn the stored form into a JSON line and back.
 */
import { createHmac } from 'node:crypto';
import { isRecord } from '#shared/unknown-values.ts';
import { V3_LIMITS } from '../workspace/v3/primitives/limits.ts';
import { demand, indexError } from './index-error.ts';

/** page:12, sharedMapping */
const NAMESPACE = /^[a-zA-Z0-9.:-]{1,80}$/;
const MAX_KEY_LENGTH = 1_000_000;
/**
 * undefined, functions and symbols have no JSON text, and a bigint makes JSON.stringify throw.
 * null passes, as its typeof is object.
 */
const JSON_TYPES = new Set(['object', 'string', 'number', 'boolean']);

export interface IndexKey {
  namespace: string;
  key: string;
}

export interface IndexRecord extends IndexKey {
  value: unknown;
}

export interface StoredIndexRecord extends IndexRecord {
  sortKey: string;
}

export type RecordComparison = (a: StoredIndexRecord, b: StoredIndexRecord) => number;

export function isNamespace(value: unknown): value is string {
  return typeof value === 'string' && NAMESPACE.test(value);
}

export function isKey(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value.length <= MAX_KEY_LENGTH;
}

export function isIndexRecord(record: unknown): record is IndexRecord {
  return (
    isRecord(record) &&
    isNamespace(record.namespace) &&
    isKey(record.key) &&
    JSON_TYPES.has(typeof record.value)
  );
}

/**
 * The namespace stands in front in the clear, so its records lie together, while the hash decides
 * their order within it. For page:3 the result has 6 + 1 + 64 = 71 characters.
 */
export function sortKeyOf(hashKey: Uint8Array, { namespace, key }: IndexKey): string {
  return `${namespace}|${createHmac('sha256', hashKey).update(key).digest('hex')}`;
}

export function toStored(hashKey: Uint8Array, record: IndexRecord): StoredIndexRecord {
  demand(isIndexRecord(record), 'RECORD', '磁盘索引键无效');
  // Picks the fields one by one, so other properties of the caller's object don't get into the
  // file.
  const { namespace, key, value } = record;
  return { namespace, key, value, sortKey: sortKeyOf(hashKey, record) };
}

export function withoutSortKey({ namespace, key, value }: IndexRecord): IndexRecord {
  return { namespace, key, value };
}

/** Tells records apart in a map: a namespace has no bar in it. */
export function identityOf({ namespace, key }: IndexKey): string {
  // The first bar therefore ends the namespace: a|b|c can only mean key b|c in namespace a.
  return `${namespace}|${key}`;
}

export function compareIndexRecords(a: StoredIndexRecord, b: StoredIndexRecord): number {
  // Compares by code units, as the binary search in find does. A locale's order would make that
  // search miss records.
  if (a.sortKey !== b.sortKey) return a.sortKey < b.sortKey ? -1 : 1;
  if (a.key !== b.key) return a.key < b.key ? -1 : 1;
  return 0;
}

export function encodeIndexLine({ namespace, key, value, sortKey }: StoredIndexRecord): Buffer {
  // JSON escapes line breaks inside strings, so the one at the end is the only one in the line. It
  // counts towards the limit.
  const line = Buffer.from(`${JSON.stringify({ namespace, key, value, sortKey })}\n`);
  demand(line.length <= V3_LIMITS.maxLineBytes, 'ITEM_LIMIT', '磁盘索引单条记录超过安全上限');
  return line;
}

/** The caller still has to test what the line claims to be. */
export function parseIndexLine(line: Buffer, damagedText: string): StoredIndexRecord {
  try {
    return JSON.parse(line.toString());
  } catch {
    // Without the cause, whose message quotes the record.
    throw indexError('INTEGRITY', damagedText);
  }
}
