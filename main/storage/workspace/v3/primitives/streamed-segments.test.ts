/*
 * Holds the streamed way of cutting records to the same result as the way for lists, and tests how
 * reads and writes fail. The same records go through both planners, and the streamed segments are
 * then read back from their spool files. The last test cancels a read that would otherwise wait
 * for ever.
 */
import { readdir } from 'node:fs/promises';
import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { TextPacker } from '#main/base/zip/text-packer.ts';
import { FIXED_KEY } from '#tests/helpers/review-files.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { V3_LIMITS } from './limits.ts';
import { planArraySegments, readSegment } from './segments.ts';
import { spoolStreamSegments } from './streamed-segments.ts';

test.each([
  [0, 1],
  [V3_LIMITS.maxSegmentItems, 1],
  [V3_LIMITS.maxSegmentItems + 1, 200],
  [3, 3_000_000],
])('%i records of %i characters are cut alike from a stream and from a list', async (length, size) => {
  const records = Array.from({ length }, (_, n) => `${n}`.padEnd(size, '-'));
  const spool = { folder: await temporaryFolder(), key: FIXED_KEY };
  const streamed = await spoolStreamSegments(records.values(), 'p', '表', spool);
  const planned = await planArraySegments(records, 'p', '表', new TextPacker());
  // Without open and data, what is left is name, count, length and hash, so equal descriptors mean
  // equal cuts and equal bytes.
  expect(streamed.map(({ open, ...descriptor }) => descriptor)).toEqual(
    planned.map(({ data, ...descriptor }) => descriptor),
  );
  const read = await Promise.all(streamed.map((segment) => readSegment(segment.open(), segment, '表')));
  expect(read.flat()).toEqual(records);
  // One file for each segment, and none left over from the work.
  expect(await readdir(spool.folder)).toHaveLength(streamed.length);
});

test('a streamed record that could not be read back is refused', async () => {
  const spool = { folder: await temporaryFolder(), key: FIXED_KEY };
  // With its quotes and newline this line is three bytes over the limit.
  const records = ['x'.repeat(V3_LIMITS.maxLineBytes)];
  await expect(spoolStreamSegments(records, 'p', '表', spool)).rejects.toThrow('表 单条记录超过');
});

test('a stalled read ends when it is cancelled', async () => {
  const cancel = new AbortController();
  const descriptor = { entry: 'e', itemCount: 1, uncompressedBytes: 2, sha256: '' };
  // Nothing is written to this stream and it is never ended, so the signal alone can settle the
  // read.
  const reading = readSegment(new PassThrough(), descriptor, '表', cancel.signal);
  cancel.abort();
  await expect(reading).rejects.toMatchObject({ name: 'AbortError', code: 'ABORT_ERR' });
});
