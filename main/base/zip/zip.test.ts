/*
 * Writes archives and reads them back, crossing the project's own writer and readers with fflate,
 * so that a mistake shared by both own sides would still show. Sound and forged archives go
 * through the reader in memory and the one by ranges, which must agree on contents and error
 * codes. The later tests follow failures and cancellation through the streams, and check that
 * prepacked texts and padded entries unpack to what went in.
 */
import { randomBytes } from 'node:crypto';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { unzipSync, zipSync } from 'fflate';
import { describe, expect, test, vi } from 'vitest';
import { openZip } from './memory-zip.ts';
import { type ByteSource, openRangedZip } from './ranged-zip.ts';
import { TextPacker } from './text-packer.ts';
import type { ZipLimits } from './zip-directory.ts';
import { packZip, writeZip } from './zip-writer.ts';

/**
 * 30,000 bytes in UTF-8 that pack very well; the limits in the table of refusals are measured
 * against this length.
 */
const TEXT = Buffer.from('张三'.repeat(5000));
const NOISE = randomBytes(200_000);

function sourceOf(bytes: Buffer): ByteSource {
  return {
    size: bytes.length,
    read: (start, length) => Readable.from([bytes.subarray(start, start + length)]),
  };
}

/** Written by another library than ours. */
function archiveOf(...names: string[]): Buffer {
  return Buffer.from(zipSync(Object.fromEntries(names.map((name) => [name, TEXT]))));
}

/**
 * Overwrites one number in the directory record and leaves the local header as it was. The offsets
 * count from the record's signature: 8 flags, 10 method, 20 packed size, 24 plain size, 42 place
 * of the local header.
 */
function forged(offset: number, value: number, bytes = 4): Buffer {
  const archive = archiveOf('a');
  archive.writeUIntLE(value, archive.indexOf('PK\x01\x02') + offset, bytes);
  return archive;
}

/**
 * Both bring their result into the same form, pairs of name and hex. Being async, the one in
 * memory turns a thrown error into a rejection, so one expectation serves both.
 */
const READERS = {
  async 'in memory'(bytes: Buffer, limits?: ZipLimits) {
    const zip = openZip(bytes, limits);
    return [...zip.entries.values()].map((entry) => [entry.name, zip.read(entry).toString('hex')]);
  },
  async 'by ranges'(bytes: Buffer, limits?: ZipLimits) {
    const zip = await openRangedZip(sourceOf(bytes), limits);
    return Promise.all(
      [...zip.entries.values()].map(async (entry) => [
        entry.name,
        (await buffer(zip.stream(entry))).toString('hex'),
      ]),
    );
  },
};

describe.each(Object.entries(READERS))('reading %s', (_, readAll) => {
  test.each([false, true])('gives back what was written (ZIP64: %s)', async (forceZip64) => {
    // Covers a folder, a text packed whole, a stream of undeclared length without any bytes, and a
    // stored stream whose length is declared.
    const archive = await packZip(
      [
        { name: '文书/', data: '' },
        { name: '文书/一.xml', data: TEXT.toString() },
        { name: 'empty', data: { open: () => Readable.from([]) } },
        {
          name: 'source',
          data: { size: NOISE.length, open: async () => Readable.from([NOISE]) },
          isCompressed: false,
        },
      ],
      { forceZip64 },
    );
    // The signature of the ZIP64 end record, which small archives like this one must not contain
    // unless asked to.
    expect(archive.includes('PK\x06\x06')).toBe(forceZip64);
    expect(await readAll(archive)).toEqual([
      ['文书/', ''],
      ['文书/一.xml', TEXT.toString('hex')],
      ['empty', ''],
      ['source', NOISE.toString('hex')],
    ]);
    expect(NOISE.equals(unzipSync(archive).source)).toBe(true);
  });

  test('takes backslashes in names and bytes after the end', async () => {
    const archive = Buffer.concat([archiveOf('word\\a.xml'), Buffer.alloc(100)]);
    expect(await readAll(archive)).toEqual([['word/a.xml', TEXT.toString('hex')]]);
  });

  // The limits sit right at the edge: one entry of 30,000 bytes against 29,999, and two of them,
  // 60,000 together, against a total of 30,000. For the ratio of 20, the entry would have to take
  // up at least 1,500 bytes.
  test.each<[string, Buffer, string, ZipLimits?]>([
    ['no bytes', Buffer.alloc(0), 'ZIP_DAMAGED'],
    ['a cut archive', archiveOf('a').subarray(0, -10), 'ZIP_DAMAGED'],
    ['more bytes than declared', forged(24, 100), 'ZIP_DAMAGED'],
    ['fewer bytes than declared', forged(24, TEXT.length + 1), 'ZIP_DAMAGED'],
    ['cut data', forged(20, 10), 'ZIP_DAMAGED'],
    ['data outside the archive', forged(42, 1e6), 'ZIP_DAMAGED'],
    ['a password', forged(8, 1, 2), 'ZIP_ENCRYPTED'],
    ['another method', forged(10, 12, 2), 'ZIP_UNSUPPORTED_METHOD'],
    ['a way out', archiveOf('a\\..\\..\\b'), 'ZIP_UNSAFE_NAME'],
    ['a drive', archiveOf('C:/b'), 'ZIP_UNSAFE_NAME'],
    ['one name twice', archiveOf('a/b', 'a\\b'), 'ZIP_DUPLICATE_NAME'],
    ['many entries', archiveOf('a', 'b'), 'ZIP_TOO_MANY_ENTRIES', { maxEntries: 1 }],
    ['a large entry', archiveOf('a'), 'ZIP_TOO_LARGE', { maxEntryBytes: TEXT.length - 1 }],
    ['a large total', archiveOf('a', 'b'), 'ZIP_TOO_LARGE', { maxTotalBytes: TEXT.length }],
    ['a high ratio', archiveOf('a'), 'ZIP_RATIO_EXCEEDED', { maxRatio: 20 }],
  ])('refuses %s', async (_, bytes, code, limits) => {
    await expect(readAll(bytes, limits)).rejects.toMatchObject({ code });
  });
});

test('a stored entry is read by range, and a failure of the source stays its own', async () => {
  const source = sourceOf(
    await packZip([
      { name: 'stored', data: NOISE, isCompressed: false },
      { name: 'packed', data: TEXT },
    ]),
  );
  const zip = await openRangedZip(source);
  const [stored, packed] = zip.entries.values();
  expect(await buffer(zip.streamRange(stored, 70_000, 9))).toEqual(NOISE.subarray(70_000, 70_009));
  // The first position past the end is refused at the call itself, before there is a stream. So is
  // a range of the deflated entry, whose plain offsets have no fixed place in the packed bytes.
  expect(() => zip.streamRange(stored, NOISE.length, 1)).toThrow(RangeError);
  expect(() => zip.streamRange(packed, 0, 1)).toThrow(RangeError);

  const failure = new Error('wrong key');
  // Replaced only after the directory has been read, so that the failure strikes while the entry's
  // data is fetched. The very same error object must arrive, not a wrapper.
  source.read = () => {
    throw failure;
  };
  await expect(buffer(zip.stream(packed))).rejects.toBe(failure);
});

test('writing fails with its source, and ends the source when it is given up', async () => {
  async function* failing() {
    yield TEXT;
    throw new Error('disk gone');
  }
  await expect(packZip([{ name: 'a', data: { open: failing } }])).rejects.toThrow('disk gone');
  await expect(
    packZip([{ name: 'a', data: { size: 1, open: () => Readable.from([TEXT]) } }]),
  ).rejects.toThrow();

  // One source never stops and the other never delivers. The second leaves the writer waiting
  // inside the entry, where merely ending its generator would not reach the source.
  const endless = new Readable({ read: () => endless.push(NOISE) });
  const stalled = new Readable({ read() {} });
  for (const source of [endless, stalled]) {
    const open = vi.fn(() => source);
    const output = writeZip([{ name: 'a', data: { open } }]).resume();
    // Destroying the output before the source is open would leave nothing to close, and the test
    // would prove nothing.
    await expect.poll(() => open).toHaveBeenCalled();
    output.destroy();
    await expect.poll(() => source.closed).toBe(true);
  }
});

test('texts that are packed while they are made come out whole, whatever the length of their parts', async () => {
  const packer = new TextPacker();
  // The character in the last text takes two UTF-16 units and four UTF-8 bytes, so a cut between
  // the units would spoil it; that part alone makes 2.4 million bytes.
  const texts = {
    empty: [],
    short: ['张', '三'],
    long: Array.from({ length: 30_000 }, (_, at) => `${at} 张三，`.repeat(10)),
    'in one part': ['𠮷'.repeat(600_000), '三'],
  };
  const entries = [];
  for (const [name, parts] of Object.entries(texts)) {
    let seen = 0;
    const data = await packer.pack(parts, (bytes) => (seen += bytes.length));
    expect([data.length, seen]).toEqual(Array(2).fill(Buffer.byteLength(parts.join(''))));
    entries.push({ name, data });
  }
  // The same packed texts are written twice, so writing must not use them up. The second round
  // also closes them under a ratio.
  for (const maxRatio of [undefined, 200]) {
    const files = unzipSync(await packZip(entries, { maxRatio }));
    for (const [name, parts] of Object.entries(texts))
      expect(Buffer.from(files[name]).toString() === parts.join('')).toBe(true);
  }
});

test('what packs too well for its reader is filled up, and stays a ZIP for others', async () => {
  // At a ratio of 200 these 2,000,000 bytes must take up at least 10,000 packed ones, far more
  // than deflated blanks need, so both ways of writing have to add empty blocks.
  const blank = Buffer.alloc(2_000_000, ' ');
  const archive = await packZip(
    [
      { name: 'whole', data: blank },
      { name: 'streamed', data: { open: () => Readable.from([blank]) } },
      { name: 'empty', data: '' },
      { name: 'empty stream', data: { open: () => Readable.from([]) } },
    ],
    { maxRatio: 200 },
  );
  const zip = openZip(archive, { maxRatio: 200 });
  expect([...zip.entries.values()].map((entry) => zip.read(entry).length)).toEqual([2e6, 2e6, 0, 0]);
  const { whole, streamed } = unzipSync(archive);
  expect([blank.equals(whole), blank.equals(streamed)]).toEqual([true, true]);
});
