/*
 * Tests the way large values take to disk and back: JSON and text pieces, payload chunks, sealed
 * spool files and list segments. Most tests write with one function and read with its counterpart,
 * then compare with the input, so the two sides must agree on limits and form. Sizes are set on or
 * just past a limit, where a cut or a refusal is decided. The refusal tests match part of the
 * message, which tells one check from another.
 */
import { readFile, truncate } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { expect, test } from 'vitest';
import { sha256 } from '#main/base/sha256.ts';
import { openZip } from '#main/base/zip/memory-zip.ts';
import { TextPacker } from '#main/base/zip/text-packer.ts';
import { packZip } from '#main/base/zip/zip-writer.ts';
import { FIXED_KEY, SECRET_NAME } from '#tests/helpers/review-files.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { encodeJsonPieces } from './json-pieces.ts';
import { V3_LIMITS } from './limits.ts';
import { spoolPayload } from './payloads.ts';
import { planArraySegments, readSegment } from './segments.ts';
import { openSpoolStream, writeSpoolFile } from './spool.ts';

/**
 * A new folder for each call, as spool files must not meet those of another test.
 */
const newSpool = async () => ({ folder: await temporaryFolder(), key: FIXED_KEY });
const bytesOf = async (stream: Readable) => Buffer.concat(await stream.toArray());

test('the pieces of a JSON text are small, and together the standard text', () => {
  // Gathers what JSON treats specially: list members that become null, a member that is dropped, a
  // key that needs escapes and half a character. It stands twice in the value to show that a
  // repeated object is not taken for a circle.
  const twice = { a: [undefined, -0, Number.NaN, 1e21, () => 1], gone: undefined, '"\n': '\udc00\u0001/' };
  const value = [
    twice,
    twice,
    {},
    [],
    `x${'𠮷'.repeat(40_000)}`,
    Array.from({ length: 30_000 }, (_, n) => ({ n })),
  ];
  const pieces = [...encodeJsonPieces(value)];
  expect(Buffer.concat(pieces).toString()).toBe(JSON.stringify(value));
  // Bounds the bytes of a piece, while the encoder counts code units; the long text and the long
  // list each have to be cut for this to hold.
  expect(Math.max(...pieces.map(({ length }) => length))).toBeLessThan(100_000);

  const circle: unknown[] = [];
  circle.push({ circle });
  for (const [refused, text] of [
    [undefined, 'undefined'],
    [[1n], 'BigInt'],
    [circle, '循环引用'],
  ] as const) {
    expect(() => [...encodeJsonPieces(refused)]).toThrow(text);
  }
});

// The long text has 600,001 code units and 1,200,001 bytes. The leading x puts each pair across an
// even cut, so the first piece has 16,383 units and 32,765 bytes. With 31 pieces of 32,768 bytes
// after it, 3 bytes of room are left, and the next piece opens the second chunk.
test.each([
  ['an empty text', '', 1],
  ['characters of two halves at every cut', `x${'𠮷'.repeat(300_000)}`, 2],
])('each chunk of %s is its own range of the text', async (_name, text, count) => {
  const { manifest, entries } = await spoolPayload(text, await newSpool(), 'p', '正文', true);
  expect(manifest.chunks).toHaveLength(count);
  expect(manifest.chunks.at(-1)?.logicalEnd).toBe(text.length);
  for (const [place, chunk] of manifest.chunks.entries()) {
    const bytes = await bytesOf(entries[place].open());
    expect(bytes.toString() === text.slice(chunk.logicalStart, chunk.logicalEnd)).toBe(true);
    expect([chunk.sha256, chunk.uncompressedBytes]).toEqual([sha256(bytes), bytes.length]);
  }
});

test('a spool file shows nothing, and opens only whole and under its own name', async () => {
  const path = join(await temporaryFolder(), 'spool');
  await writeSpoolFile(path, 'a', Buffer.from(SECRET_NAME), FIXED_KEY);
  expect((await readFile(path)).includes(SECRET_NAME)).toBe(false);
  expect(String(await bytesOf(openSpoolStream(path, 'a', FIXED_KEY)))).toBe(SECRET_NAME);
  await expect(bytesOf(openSpoolStream(path, 'b', FIXED_KEY))).rejects.toThrow('临时载荷损坏');
  // The larger size comes first, because both cuts are made to the same file and truncating to a
  // larger size would add zeros.
  for (const size of [30, 27]) {
    await truncate(path, size);
    await expect(bytesOf(openSpoolStream(path, 'a', FIXED_KEY))).rejects.toThrow('临时载荷损坏');
  }
});

// In the third row 5000 lines take 1,015,000 bytes, so the count makes the cut. In the last, each
// line has 3,000,003 bytes with quotes and newline: two fit in 8,388,608, a third does not.
test.each([
  [0, 1, []],
  [V3_LIMITS.maxSegmentItems, 1, [V3_LIMITS.maxSegmentItems]],
  [V3_LIMITS.maxSegmentItems + 1, 200, [V3_LIMITS.maxSegmentItems, 1]],
  [3, 3_000_000, [2, 1]],
])('%i records of %i characters are cut into segments of %j', async (length, size, counts) => {
  const records = Array.from({ length }, (_, n) => `${n}`.padEnd(size, '-'));
  const segments = await planArraySegments(records, 'p', '表', new TextPacker());
  expect(segments.map(({ itemCount }) => itemCount)).toEqual(counts);
  // The segments go through a real archive, which shows that the packed data, and not just the
  // descriptors, is right.
  const zip = openZip(await packZip(segments.map(({ entry, data }) => ({ name: entry, data }))));
  const bytes = [...zip.entries.values()].map((entry) => zip.read(entry));
  const read = await Promise.all(
    segments.map((segment, place) => readSegment(Readable.from([bytes[place]]), segment, '表')),
  );
  expect(read.flat()).toEqual(records);
});

test('a record that could not be read back is refused', async () => {
  // The text alone is exactly at the limit; two quotes and the newline bring the line to 8,388,611
  // bytes. The message counts records from 1.
  const records = [1, 'x'.repeat(V3_LIMITS.maxLineBytes)];
  const planned = planArraySegments(records, 'p', '表', new TextPacker());
  await expect(planned).rejects.toThrow('表 第 2 条 单条记录超过');
});

// Each row has one fault, and the descriptor is otherwise true to its text. So '1\n2' passes
// length and hash and fails on the missing newline, and 2 ** 40 is refused before a byte is read.
test.each([
  ['1\n2', {}, '缺少行结束符'],
  ['1\n\n', {}, '包含空行'],
  ['1\n{\n', {}, 'JSON 损坏'],
  ['1\n2\n', { uncompressedBytes: 3 }, '解压后长度超过清单'],
  ['1\n2\n', { itemCount: 3 }, '条数或长度与清单不一致'],
  ['1\n2\n', { sha256: sha256('1\n3\n') }, '完整性校验失败'],
  ['1\n2\n', { uncompressedBytes: 2 ** 40 }, '清单超过分段安全上限'],
])('the segment %j with %j is refused', async (text, lie, message) => {
  const descriptor = {
    entry: 'e',
    itemCount: 2,
    uncompressedBytes: text.length,
    sha256: sha256(text),
    ...lie,
  };
  await expect(readSegment(Readable.from([Buffer.from(text)]), descriptor, '表')).rejects.toThrow(message);
});
