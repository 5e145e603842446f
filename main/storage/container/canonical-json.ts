/*
 * Turns a JSON-like value into one fixed sequence of bytes, so that writing and reading compute
 * the same authenticated data from equal values.
 */
import { isRecord } from '#shared/unknown-values.ts';
import { containerError } from './container-error.ts';

/** The one text of a value, whatever the order of its members: what a tag authenticates. */
function canonicalJson(value: unknown): string {
  if (value === null || typeof value === 'boolean' || typeof value === 'string') return JSON.stringify(value);
  if (typeof value === 'number') {
    // JSON.stringify would write NaN and Infinity as null, and different values would share one
    // text.
    if (!Number.isFinite(value)) throw containerError('INVALID_HEADER', '容器头包含非有限数值');
    return JSON.stringify(value);
  }
  if (Array.isArray(value)) return `[${value.map(canonicalJson).join(',')}]`;
  if (!isRecord(value)) throw containerError('INVALID_HEADER', '容器头包含不可序列化字段');
  // Sorting happens at each depth: { b: 1, a: [2] } becomes {"a":[2],"b":1}.
  const members = Object.keys(value)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${canonicalJson(value[key])}`);
  return `{${members.join(',')}}`;
}

export function canonicalBytes(value: unknown): Buffer {
  return Buffer.from(canonicalJson(value));
}
