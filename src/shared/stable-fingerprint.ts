// The page confirms a review and the back end checks that it received just that, so both take the same fingerprint
// of the same records, whatever order their fields came in.

import { FNV_BASIS, FNV_PRIME } from './fnv-hash.ts';
import { isObject } from './unknown-values.ts';

type Json = string | number | boolean | null | Json[] | { [key: string]: Json };

const SECOND_BASIS = 0x9e3779b9;
const SECOND_PRIME = 0x85ebca6b;

function withSortedKeys(value: Json): string {
  if (Array.isArray(value)) return `[${value.map(withSortedKeys).join(',')}]`;
  if (!isObject(value)) return JSON.stringify(value);
  const fields = Object.keys(value)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${withSortedKeys(value[key])}`);
  return `{${fields.join(',')}}`;
}

/** Two hashes of the record's JSON text and the text's length. No protection against a forger. */
export function stableFingerprint(value: unknown): string {
  const plain = JSON.stringify(value) as string | undefined;
  const text = plain === undefined ? '' : withSortedKeys(JSON.parse(plain));
  let first = FNV_BASIS;
  let second = SECOND_BASIS;
  for (const character of text) {
    const unit = character.charCodeAt(0);
    first = Math.imul(first ^ unit, FNV_PRIME);
    second = Math.imul(second ^ unit, SECOND_PRIME);
  }
  const hex = (hash: number) => (hash >>> 0).toString(16);
  return `${hex(first)}:${hex(second)}:${text.length}`;
}
