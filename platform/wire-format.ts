// How messages cross the line between page and back end; both ends run this file. A message is a list that
// travels as one text, and every buffer in it as a binary frame of its own, sent before the text: no byte is
// copied or encoded. What JSON can't say is noted with the place where it belongs.

export const REQUEST = 0;
export const ANSWER = 1;
export const FAILURE = 2;
export const MESSAGE = 3;

/** Requests and messages: kind, number, channel, arguments. Answers and failures: kind, number, value. */
export type WireMessage = [kind: number, id: number, ...rest: unknown[]];

export interface Frames {
  /** Empty for a long message, whose text is the last of the buffers. */
  text: string;
  buffers: Uint8Array[];
}

interface Place {
  parent: Place | undefined;
  key: string | number;
}

/** Where something belongs, what it is, and its value unless that travels as a buffer. */
type Note = [path: (string | number)[], type: string, value?: string | number];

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
};

/** Browsers take several times as long for a text as for the same bytes, which shows in long ones. */
const LONGEST_TEXT = 32 * 1024;

export function pack(message: WireMessage): Frames {
  const notes: Note[] = [];
  const buffers: Uint8Array[] = [];
  const plain = withoutNotes(message, undefined, (place, type, value) => {
    if (value instanceof Uint8Array) buffers.push(value);
    notes.push(value instanceof Uint8Array ? [pathOf(place), type] : [pathOf(place), type, value]);
  });
  const text = JSON.stringify(notes.length > 0 ? { plain, notes } : plain);
  if (text.length <= LONGEST_TEXT) return { text, buffers };
  return { text: '', buffers: [...buffers, new TextEncoder().encode(text)] };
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
    ownMember(holder, last);
    holder[last] =
      value === undefined && type !== 'undefined' ? fromBytes(type, buffers[next++]) : revive(type, value);
  }
  return content.plain;
}

/** The value with a placeholder for everything noted; parts without notes are shared, not copied. */
function withoutNotes(
  value: unknown,
  place: Place | undefined,
  note: (place: Place | undefined, type: string, value?: string | number | Uint8Array) => void,
): unknown {
  if (typeof value === 'number' && !Number.isFinite(value)) {
    note(place, 'number', String(value));
    return null;
  }
  if (value === undefined) {
    note(place, 'undefined');
    return null;
  }
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) {
    let copy: unknown[] | undefined;
    for (let index = 0; index < value.length; index++) {
      const item = value[index];
      if (typeof item === 'string') continue;
      const plain = withoutNotes(item, { parent: place, key: index }, note);
      if (plain !== item) (copy ??= value.slice())[index] = plain;
    }
    return copy ?? value;
  }
  if (ArrayBuffer.isView(value)) {
    const type = Object.keys(BUFFER_TYPES).find(
      (name) => value instanceof BUFFER_TYPES[name as 'Uint8Array'],
    );
    note(place, type ?? 'Uint8Array', new Uint8Array(value.buffer, value.byteOffset, value.byteLength));
    return null;
  }
  if (value instanceof ArrayBuffer) {
    note(place, 'ArrayBuffer', new Uint8Array(value));
    return null;
  }
  if (value instanceof Date) {
    note(place, 'Date', value.getTime());
    return null;
  }
  let copy: Record<string, unknown> | undefined;
  for (const key of Object.keys(value)) {
    const item = (value as Record<string, unknown>)[key];
    if (typeof item === 'string' || item === undefined) continue;
    const plain = withoutNotes(item, { parent: place, key }, note);
    if (plain !== item) (copy ??= { ...value })[key] = plain;
  }
  return copy ?? value;
}

function pathOf(place: Place | undefined): (string | number)[] {
  const path = [];
  for (let step = place; step; step = step.parent) path.push(step.key);
  return path.reverse();
}

/** A note must name a place in the message itself, never one that its objects inherit. */
function ownMember(holder: unknown, key: string | number): unknown {
  if (typeof holder !== 'object' || holder === null || !Object.hasOwn(holder, key)) {
    throw new Error('A message names a place that it does not have.');
  }
  return (holder as Record<string | number, unknown>)[key];
}

function revive(type: string, value: string | number | undefined): unknown {
  if (type === 'Date') return new Date(value as number);
  return type === 'number' ? Number(value) : undefined;
}

function fromBytes(type: string, bytes: Uint8Array | undefined): unknown {
  if (!bytes) throw new Error('A message arrived without its buffers.');
  if (type === 'Uint8Array') return bytes;
  const isWhole = bytes.byteLength === bytes.buffer.byteLength;
  // Not `slice`: that of a Node.js buffer shares the memory.
  const buffer = isWhole ? bytes.buffer : new Uint8Array(bytes).buffer;
  return type === 'ArrayBuffer' ? buffer : new BUFFER_TYPES[type as 'Uint8Array'](buffer as ArrayBuffer);
}
