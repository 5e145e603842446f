// A large value that crosses to the back end again and again carries its JSON with it, so that it is encoded once.

import { doAtOnce, type LongWork } from './long-work.ts';
import { isObject } from './unknown-values.ts';

/** Registered, since the page and the bridge need not share this module. */
const ENCODED = Symbol.for('encoded-json');
const encoder = new TextEncoder();
const [OPEN, COMMA, CLOSE] = encoder.encode('[,]');
const encodedItems = new WeakMap<object, Uint8Array>();

/** A shallow copy that crosses as `value` is now. The records of a list must never change: their JSON is kept. */
export function withEncodedJson(value: object): object {
  const copy = Array.isArray(value) ? [...value] : { ...value };
  let bytes: Uint8Array | undefined;
  // Only when it crosses whole: a recovery point takes just what has changed.
  const encodeOnce = function* (): LongWork<Uint8Array> {
    bytes ??= Array.isArray(copy) ? yield* encodeList(copy) : encode(copy);
    return bytes;
  };
  return Object.defineProperty(copy, ENCODED, { value: encodeOnce });
}

export function encodedJsonOf(value: object): Uint8Array | undefined {
  const work = (value as { [ENCODED]?: () => LongWork<Uint8Array> })[ENCODED]?.();
  return work && doAtOnce(work);
}

/** What it holds never changes. */
export function isEncodedOnce(value: object): boolean {
  return ENCODED in value;
}

/** Of all such values in a message, so that packing it takes but a moment. */
export function* encodeAhead(value: unknown): LongWork<void> {
  if (!isObject(value)) return;
  const work = (value as { [ENCODED]?: () => LongWork<Uint8Array> })[ENCODED]?.();
  if (work) yield* work;
  else for (const member of Object.values(value)) yield* encodeAhead(member);
  yield;
}

const encode = (value: unknown): Uint8Array => encoder.encode(JSON.stringify(value ?? null));

function encodeItem(item: unknown): Uint8Array {
  if (typeof item !== 'object' || item === null) return encode(item);
  const bytes = encodedItems.get(item) ?? encode(item);
  encodedItems.set(item, bytes);
  return bytes;
}

function* encodeList(list: readonly unknown[]): LongWork<Uint8Array> {
  if (list.length === 0) return encode(list);
  const items: Uint8Array[] = [];
  let size = 1;
  for (const item of list) {
    const bytes = encodeItem(item);
    items.push(bytes);
    size += bytes.length + 1;
    yield;
  }
  const bytes = new Uint8Array(size);
  let at = 0;
  for (const item of items) {
    bytes[at] = at === 0 ? OPEN : COMMA;
    bytes.set(item, at + 1);
    at += item.length + 1;
    yield;
  }
  bytes[at] = CLOSE;
  return bytes;
}
