// One long list as a row of segments, each a few thousand records in JSON Lines.

import { createHash } from 'node:crypto';
import type { Readable } from 'node:stream';
import type { DeflatedData, TextPacker } from '#main/base/zip/text-packer.ts';
import { V3_LIMITS } from './limits.ts';
import { LineSplitter } from './lines.ts';
import { attachReadAbort } from './read-abort.ts';
import { isWithin } from './records.ts';
import { demand, QavV3SegmentError } from './segment-error.ts';

const { maxLineBytes, maxSegmentBytes, maxSegmentItems } = V3_LIMITS;
/**
 * A UTF-16 code unit takes at most three bytes in UTF-8; a pair takes four for its two units.
 */
const MOST_BYTES_PER_CHARACTER = 3;

export interface SegmentDescriptor {
  entry: string;
  itemCount: number;
  uncompressedBytes: number;
  sha256: string;
}

export interface PlannedSegment extends SegmentDescriptor {
  data: DeflatedData;
}

/**
 * A missing list of segments counts as 0 items.
 */
export function countItems(segments: readonly SegmentDescriptor[] = []): number {
  return segments.reduce((sum, { itemCount }) => sum + itemCount, 0);
}

/**
 * The label is a function so that its text is built just for a failure. JSON.stringify throws on a
 * circle or a BigInt, but answers undefined for undefined, a function or a symbol, hence two
 * checks.
 */
export function recordText(record: unknown, label: () => string): string {
  let text: string | undefined;
  try {
    text = JSON.stringify(record);
  } catch (cause) {
    throw new QavV3SegmentError('QAV_V3_JSON_INVALID', `${label()} 无法序列化`, { cause });
  }
  if (text === undefined) throw new QavV3SegmentError('QAV_V3_JSON_INVALID', `${label()} 不能是 undefined`);
  return text;
}

/**
 * The bytes include the line's newline.
 */
export function checkLineBytes(bytes: number, label: () => string): void {
  if (bytes > maxLineBytes)
    throw new QavV3SegmentError('QAV_V3_ITEM_TOO_LARGE', `${label()} 单条记录超过 8 MiB 安全上限`);
}

/**
 * Anything but an array is planned as an empty list, which gives no segments at all.
 */
export async function planArraySegments(
  list: unknown,
  entryPrefix: string,
  label: string,
  packer: TextPacker,
): Promise<PlannedSegment[]> {
  const records: unknown[] = Array.isArray(list) ? list : [];
  const segments: PlannedSegment[] = [];
  // Shared by all segments: the generator stops with it on the first record that did not fit, and
  // the next segment begins there.
  let next = 0;
  /** Of the segment in the making. */
  let packedBytes = 0;
  // Text handed to the packer but not yet reported back. The callback clears it whole, so the
  // bytes reported must cover every line yielded until then.
  let unpacked = '';
  const recordLabel = () => `${label} 第 ${next + 1} 条`;

  function* linesOfSegment(): Generator<string> {
    const start = next;
    for (; next < records.length; next++) {
      const line = `${recordText(records[next], recordLabel)}\n`;
      // Few segments come near their limit, and to count each short line would take longer than to hash it.
      let bytes = packedBytes + MOST_BYTES_PER_CHARACTER * (unpacked.length + line.length);
      // The estimate is never below the true size, so the exact count is needed just above the
      // limit. A line of 3,000,003 ASCII characters is estimated at 9,000,009 bytes, then counted
      // and found to fit. Lines that skip this branch need no check of their own, as the limits of
      // a line and a segment are equal.
      if (bytes > maxSegmentBytes) {
        const lineBytes = Buffer.byteLength(line);
        checkLineBytes(lineBytes, recordLabel);
        bytes = packedBytes + Buffer.byteLength(unpacked) + lineBytes;
      }
      if (isFull(next - start, bytes)) return;
      // Added before the yield, because the packer may report bytes while the generator is paused
      // there.
      unpacked += line;
      yield line;
    }
  }

  while (next < records.length) {
    const start = next;
    const hash = createHash('sha256');
    packedBytes = 0;
    const data = await packer.pack(linesOfSegment(), (bytes) => {
      hash.update(bytes);
      packedBytes += bytes.length;
      unpacked = '';
    });
    segments.push({
      entry: segmentEntry(entryPrefix, segments.length + 1),
      itemCount: next - start,
      uncompressedBytes: data.length,
      sha256: hash.digest('hex'),
      data,
    });
  }
  return segments;
}

/** The bytes of a segment. What was made of them counts only when the last has come: then they are checked. */
async function* checkedBlocks(
  stream: Readable,
  { itemCount, uncompressedBytes, sha256 }: SegmentDescriptor,
  label: string,
  signal?: AbortSignal,
): AsyncGenerator<Buffer> {
  // Tested before reading, so a false manifest can't raise the bound that the loop below relies
  // on. The stream is destroyed because nobody will read it now.
  if (!isWithin(itemCount, 0, maxSegmentItems) || !isWithin(uncompressedBytes, 0, maxSegmentBytes)) {
    stream.destroy();
    throw new QavV3SegmentError('QAV_V3_SEGMENT_LIMIT_EXCEEDED', `${label} 清单超过分段安全上限`);
  }
  const hash = createHash('sha256');
  let bytes = 0;
  for await (const block of attachReadAbort(stream, signal)) {
    bytes += block.length;
    // This bounds a line too: a segment is no longer than the longest line.
    demand(bytes <= uncompressedBytes, 'QAV_V3_SEGMENT_SIZE_MISMATCH', `${label} 解压后长度超过清单`);
    // Must come before the yield: LineSplitter wipes the blocks of a line that spans several, and
    // the hash would then be taken over zeros.
    hash.update(block);
    yield block;
  }
  // The loop has refused a longer stream; this refuses one that ended early.
  demand(bytes === uncompressedBytes, 'QAV_V3_SEGMENT_SIZE_MISMATCH', mismatchOf(label));
  demand(hash.digest('hex') === sha256, 'QAV_V3_SEGMENT_HASH_MISMATCH', `${label} 完整性校验失败`);
}

/** Whether it holds the bytes that were planned. */
export async function checkSegment(
  stream: Readable,
  descriptor: SegmentDescriptor,
  label: string,
): Promise<void> {
  // The empty loop drives the generator to its end, where length and hash are tested. Lines are
  // not parsed, so itemCount is tested for its range alone.
  for await (const _ of checkedBlocks(stream, descriptor, label));
}

/** Answers nothing before all of the segment has been checked. */
export async function readSegment(
  stream: Readable,
  descriptor: SegmentDescriptor,
  label: string,
  signal?: AbortSignal,
): Promise<unknown[]> {
  const records: unknown[] = [];
  const splitter = new LineSplitter();
  const mismatch = mismatchOf(label);
  for await (const block of checkedBlocks(stream, descriptor, label, signal)) {
    for (const line of splitter.split(block)) records.push(parseLine(line, label));
    // Stops after the block that goes past the limit, so that a segment of many tiny lines can't
    // fill the list until its end.
    demand(records.length <= maxSegmentItems, 'QAV_V3_SEGMENT_SIZE_MISMATCH', mismatch);
  }
  // Tested before the count, which would also be wrong for '1\n2' but would hide the cause.
  demand(splitter.pendingBytes === 0, 'QAV_V3_JSON_INVALID', `${label} 缺少行结束符`);
  demand(records.length === descriptor.itemCount, 'QAV_V3_SEGMENT_SIZE_MISMATCH', mismatch);
  return records;
}

const mismatchOf = (label: string) => `${label} 条数或长度与清单不一致`;

function parseLine(line: Buffer, label: string): unknown {
  // The line still has its newline, so a length of 1 means that it is empty.
  demand(line.length > 1, 'QAV_V3_JSON_INVALID', `${label} 包含空行`);
  try {
    return JSON.parse(line.toString());
  } catch (cause) {
    throw new QavV3SegmentError('QAV_V3_JSON_INVALID', `${label} JSON 损坏`, { cause });
  }
}

/**
 * The count is of the lines already held. With none held the answer is false whatever the size, so
 * each segment takes at least one line and the planning loop moves on. With 5000 held it is true
 * even for a short line.
 */
export function isFull(itemCount: number, bytesWithNextLine: number): boolean {
  return itemCount > 0 && (itemCount === maxSegmentItems || bytesWithNextLine > maxSegmentBytes);
}

/**
 * Numbers begin at 1, and the zeros keep the order of names equal to that of numbers up to
 * 999,999.
 */
export function segmentEntry(entryPrefix: string, number: number): string {
  return `${entryPrefix}/segment-${String(number).padStart(6, '0')}.jsonl`;
}
