// How messages cross the line between page and back end; both ends run this file. A message is a list that
// travels as one text, and every buffer in it as a binary frame of its own, sent before the text: no byte is
// copied or encoded. What JSON can't say is noted with the place where it belongs; what would not arrive
// as it was is refused. An instance of a class of our own arrives as the record of its fields.

import { encodedJsonOf } from '#shared/encoded-json.ts';
import { isObject } from '#shared/unknown-values.ts';

export const REQUEST = 0;
export const ANSWER = 1;
export const FAILURE = 2;
export const MESSAGE = 3;
/** The back end has a piece of this length, and the page may send on. */
export const GO_ON = 4;
/** Announces that the next buffer is the text of a long message. */
export const TEXT_FOLLOWS = 'text';

/** A browser lets its page do nothing else until the bytes of a frame are under way, or have all arrived. */
export const PIECE_BYTES = 1024 * 1024;

/** The frames in which a buffer travels: the first that is shorter, or empty, ends it. */
export function* piecesOf(buffer: Uint8Array): Generator<Uint8Array> {
  for (let start = 0; start <= buffer.length; start += PIECE_BYTES)
    yield buffer.subarray(start, start + PIECE_BYTES);
}

/** Requests and messages: kind, number, channel, arguments. Answers and failures: kind, number, value. */
export type WireMessage = [kind: number, id: number, ...rest: unknown[]];

export interface Frames {
  /** Empty for a long message, whose text is the last of the buffers. */
  text: string;
  buffers: Uint8Array[];
}

/** What crosses of an error; its stack stays behind. */
export interface ErrorRecord {
  name: string;
  message: string;
  code?: string;
}

interface Place {
  parent: Place | undefined;
  key: string | number;
}

/** Where something belongs, what it is, and its value unless that travels as a buffer or stands in its place. */
type Note = [path: (string | number)[], type: string, value?: string];

type TakeNote = (place: Place | undefined, type: string, value?: string | Uint8Array) => void;

const BUFFER_TYPES = {
  Uint8Array,
  Uint8ClampedArray,
  Int8Array,
  Uint16Array,
  Int16Array,
  Uint32Array,
  Int32Array,
  Float32Array,
  Float64Array,
  BigInt64Array,
  BigUint64Array,
  DataView,
};

/** Browsers take several times as long for a text as for the same bytes, which shows in long ones. */
const LONGEST_TEXT = 32 * 1024;
/** Of UTF-8, for a code unit of a string. */
const MOST_BYTES_PER_UNIT = 3;

export function pack(message: WireMessage): Frames {
  const notes: Note[] = [];
  const buffers: Uint8Array[] = [];
  const plain = withoutNotes(message, undefined, (place, type, value) => {
    if (value instanceof Uint8Array) buffers.push(value);
    notes.push(typeof value === 'string' ? [pathOf(place), type, value] : [pathOf(place), type]);
  });
  const text = JSON.stringify(notes.length > 0 ? { plain, notes } : plain);
  if (text.length <= LONGEST_TEXT) return { text, buffers };
  return { text: '', buffers: [...buffers, toBytes(text)] };
}

/** `encode` would take many times as long. What is not written of the array needs no memory. */
function toBytes(text: string): Uint8Array {
  const bytes = new Uint8Array(text.length * MOST_BYTES_PER_UNIT);
  return bytes.subarray(0, new TextEncoder().encodeInto(text, bytes).written);
}

export function unpack({ text, buffers }: Frames): WireMessage {
  const content = JSON.parse(text || new TextDecoder().decode(buffers[buffers.length - 1])) as
    | WireMessage
    | { plain: WireMessage; notes: Note[] };
  if (Array.isArray(content)) return content;
  let next = 0;
  for (const [path, type, value] of content.notes) {
    const last = path.pop()!;
    const holder = path.reduce<unknown>(ownMember, content.plain) as Record<string | number, unknown>;
    const placeholder = ownMember(holder, last);
    const isBuffer = type === 'ArrayBuffer' || type === 'Json' || Object.hasOwn(BUFFER_TYPES, type);
    holder[last] = isBuffer ? fromBytes(type, buffers[next++]) : revive(type, value, placeholder);
  }
  return content.plain;
}

export function describeError(thrown: unknown): ErrorRecord {
  const error: Error & { code?: string } = thrown instanceof Error ? thrown : new Error(String(thrown));
  const { name, message, code } = error;
  return { name, message, code };
}

export function reviveError({ name, message, code }: ErrorRecord): Error {
  const error = Object.assign(new Error(message), code === undefined ? {} : { code });
  return Object.defineProperty(error, 'name', { value: name, configurable: true, writable: true });
}

/** The value with a placeholder for everything noted; parts without notes are shared, not copied. */
function withoutNotes(value: unknown, place: Place | undefined, note: TakeNote): unknown {
  if (typeof value !== 'object') return simpleWithoutNotes(value, place, note);
  if (value === null) return value;
  const encoded = encodedJsonOf(value);
  if (encoded) {
    note(place, 'Json', encoded);
    return null;
  }
  if (Array.isArray(value)) {
    let copy: unknown[] | undefined;
    for (let index = 0; index < value.length; index++) {
      const item = value[index];
      if (isSaidByJson(item)) continue;
      const plain = withoutNotes(item, { parent: place, key: index }, note);
      if (plain !== item) (copy ??= value.slice())[index] = plain;
    }
    return copy ?? value;
  }
  // The first test is the quick one; the second is for a record with a field called "constructor".
  const isRecord = value.constructor === Object || Object.getPrototypeOf(value) === Object.prototype;
  if (!isRecord) return instanceWithoutNotes(value, place, note);
  let copy: Record<string, unknown> | undefined;
  for (const key of Object.keys(value)) {
    const item = (value as Record<string, unknown>)[key];
    if (isSaidByJson(item) || item === undefined) continue;
    const plain = withoutNotes(item, { parent: place, key }, note);
    if (plain !== item) (copy ??= { ...value })[key] = plain;
  }
  return copy ?? value;
}

function isSaidByJson(value: unknown): boolean {
  return typeof value === 'string' || typeof value === 'boolean' || Number.isFinite(value);
}

function simpleWithoutNotes(value: unknown, place: Place | undefined, note: TakeNote): null {
  if (value === undefined) note(place, 'undefined');
  else if (typeof value === 'number' || typeof value === 'bigint') note(place, typeof value, String(value));
  else throw refusal(typeof value);
  return null;
}

function instanceWithoutNotes(value: object, place: Place | undefined, note: TakeNote): unknown {
  // The content is noted before its container, and so is whole again when the container is made of it.
  const container = (type: string, content: unknown) => {
    const plain = withoutNotes(content, place, note);
    note(place, type);
    return plain;
  };
  if (value instanceof Map) return container('Map', [...value]);
  if (value instanceof Set) return container('Set', [...value]);
  if (value instanceof Error) return container('Error', describeError(value));
  if (value instanceof Date) return container('Date', [value.getTime()]);
  if (value instanceof ArrayBuffer) {
    note(place, 'ArrayBuffer', new Uint8Array(value));
    return null;
  }
  const type = Object.prototype.toString.call(value).slice('[object '.length, -1);
  if (ArrayBuffer.isView(value) && Object.hasOwn(BUFFER_TYPES, type)) {
    note(place, type, new Uint8Array(value.buffer, value.byteOffset, value.byteLength));
    return null;
  }
  if (type !== 'Object') throw refusal(type);
  const fields = { ...value };
  // All that it holds is private or stands behind getters. A bare dictionary or a record of another frame may be empty.
  const isOfClass = Object.getPrototypeOf(Object.getPrototypeOf(value) ?? Object.prototype) !== null;
  if (isOfClass && Object.keys(fields).length === 0) throw refusal(value.constructor?.name ?? type);
  return withoutNotes(fields, place, note);
}

/** Names the type but not the place: the keys on the way there may be words of a document. */
function refusal(type: string): Error {
  const message = `数据无法在界面与后台之间传递（${type}），请联系支持人员`;
  return reviveError({ name: 'TypeError', message, code: 'WIRE_UNSUPPORTED_VALUE' });
}

function pathOf(place: Place | undefined): (string | number)[] {
  const path = [];
  for (let step = place; step; step = step.parent) path.push(step.key);
  return path.reverse();
}

/** A note must name a place in the message itself, never one that its objects inherit. */
function ownMember(holder: unknown, key: string | number): unknown {
  if (!isObject(holder) || !Object.hasOwn(holder, key)) {
    throw new Error('A message names a place that it does not have.');
  }
  return (holder as Record<string | number, unknown>)[key];
}

function revive(type: string, value: string | undefined, placeholder: unknown): unknown {
  switch (type) {
    case 'undefined':
      return undefined;
    case 'number':
      return Number(value);
    case 'bigint':
      return BigInt(value as string);
    case 'Date':
      return new Date((placeholder as [number])[0]);
    case 'Map':
      return new Map(placeholder as [unknown, unknown][]);
    case 'Set':
      return new Set(placeholder as unknown[]);
    case 'Error':
      return reviveError(placeholder as ErrorRecord);
    default:
      throw new Error('A message names a type that the line does not carry.');
  }
}

function fromBytes(type: string, bytes: Uint8Array | undefined): unknown {
  if (!bytes) throw new Error('A message arrived without its buffers.');
  if (type === 'Uint8Array') return bytes;
  if (type === 'Json') return JSON.parse(new TextDecoder().decode(bytes));
  const isWhole = bytes.byteLength === bytes.buffer.byteLength;
  // Not `slice`: that of a Node.js buffer shares the memory.
  const buffer = isWhole ? bytes.buffer : new Uint8Array(bytes).buffer;
  return type === 'ArrayBuffer' ? buffer : new BUFFER_TYPES[type as 'Uint8Array'](buffer as ArrayBuffer);
}
