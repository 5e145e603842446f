// 32-bit FNV-1a over UTF-16 code units. Stored ids are made of it, so it must never change.

export const FNV_BASIS = 0x811c9dc5;
export const FNV_PRIME = 0x01000193;
const FIELD_END = 255;

export function fnv1a(text: string, from = FNV_BASIS): number {
  let hash = from;
  for (let index = 0; index < text.length; index++)
    hash = Math.imul(hash ^ text.charCodeAt(index), FNV_PRIME);
  return hash >>> 0;
}

export function fnv1aBase36(text: string): string {
  return fnv1a(text).toString(36);
}

/** Mixes in one field of a record and a mark for its end, so that fields can't run into each other. */
export function fnvMixText(hash: number, value: string | number | boolean | null | undefined): number {
  return Math.imul(fnv1a(String(value ?? ''), hash) ^ FIELD_END, FNV_PRIME) >>> 0;
}
