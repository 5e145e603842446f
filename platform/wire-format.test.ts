/*
 * Sends values through `pack` and `unpack` and compares what arrives with what was sent. The cases
 * cover values that JSON would lose, buffers on shared memory, notes with forged paths, nested
 * containers, errors and instances, and types that are refused at packing.
 */
import { expect, test } from 'vitest';
import { pack, REQUEST, unpack, type WireMessage } from './wire-format.ts';

test('what JSON cannot say arrives as it was, and the sender keeps his own', () => {
  const bytes = new Uint8Array([1, 2, 3]);
  const record = {
    list: [undefined, Number.NaN, Number.NEGATIVE_INFINITY, null],
    at: new Date(86_400_000),
    deep: [{ bytes: bytes.subarray(1), view: new Float32Array([1.5, -2]) }],
    whole: bytes.buffer,
    none: undefined,
  };
  const message: WireMessage = [REQUEST, 7, 'channel', record, undefined];
  expect(unpack(pack(message))).toEqual(message);
  // Packing puts its placeholders into copies, so the sender's record still holds its bytes.
  expect(record.deep[0].bytes).toEqual(new Uint8Array([2, 3]));
});

test('buffers that Node.js hands out share their memory with others, the result does not', () => {
  const shared = Buffer.from([9, 9, 0, 0, 192, 63, 9, 9]);
  const { text } = pack([REQUEST, 1, 'channel', new Float32Array([1.5]).buffer, new Float32Array([1.5])]);
  // Four bytes in the middle of a larger block, which read as 1.5. An `ArrayBuffer` taken from
  // them without copying would be the whole block, not 4 bytes long.
  const part = shared.subarray(2, 6);
  const [, , , buffer, view] = unpack({ text, buffers: [part, part] });
  expect((buffer as ArrayBuffer).byteLength).toBe(4);
  expect(view).toEqual(new Float32Array([1.5]));
});

test('a forged message reaches no inherited object', () => {
  const forge = (path: string[]) =>
    JSON.stringify({ plain: [0, 1, 'channel', {}], notes: [[path, 'number', '1']] });
  // Each path leaves the message's own members: the `{}` at index 3 owns neither `__proto__`,
  // `constructor` nor `missing`, so the lookup throws before anything is assigned.
  for (const path of [
    ['3', '__proto__', 'polluted'],
    ['3', 'constructor'],
    ['3', 'missing', 'x'],
  ]) {
    expect(() => unpack({ text: forge(path), buffers: [] })).toThrow();
  }
  expect(({} as Record<string, unknown>).polluted).toBeUndefined();
});

/**
 * Index 3 is the first argument, after kind, number and channel.
 */
const cross = (value: unknown) => unpack(pack([REQUEST, 1, 'channel', value]))[3];

test('containers arrive with all that is in them', () => {
  const value = new Map<unknown, unknown>([
    [new Set([1n, undefined]), new Map([['bytes', new Uint8Array([1])]])],
    ['views', [new BigInt64Array([-5n]), new DataView(Uint8Array.of(7).buffer)]],
    ['dates', [new Date(Number.NaN), new Date(5)]],
    ['empty', [new Map(), new Set()]],
  ]);
  expect(cross(value)).toStrictEqual(value);
});

test('an error keeps its name, text and code, and an instance its fields', () => {
  class Finding {
    pages = new Set([2]);
  }
  const error = Object.assign(new RangeError('太长'), { code: 'TOO_LONG' });
  const [arrived, ...records] = cross([error, new Finding(), Object.create(null)]) as unknown[];
  expect(arrived).toBeInstanceOf(Error);
  expect(arrived).toMatchObject({ name: 'RangeError', message: '太长', code: 'TOO_LONG' });
  // The instance arrives as a plain record, and the empty object without a prototype is let
  // through, unlike an empty instance of a class.
  expect(records).toStrictEqual([{ pages: new Set([2]) }, {}]);
});

test.each([
  ['function', () => 1],
  ['symbol', Symbol()],
  ['RegExp', /a/],
  ['Promise', Promise.resolve()],
  ['Blob', new Blob(['a'])],
  ['Store', new (class Store {})()],
])('a %s, which would arrive empty, is refused', (type, value) => {
  expect(() => cross({ deep: [{ value }] })).toThrow(
    expect.objectContaining({ code: 'WIRE_UNSUPPORTED_VALUE', message: expect.stringContaining(type) }),
  );
});
