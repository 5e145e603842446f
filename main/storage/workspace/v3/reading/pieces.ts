// Ranges of stored texts and lists, windows of payloads, and lists as streams. For callers outside the application, which
// itself reads documents whole.

import { ZipError } from '#main/base/zip/zip-error.ts';
import { textOf } from '#shared/unknown-values.ts';
import { assertCount, demand, QavV3ArchiveError } from '../layout.ts';
import { V3_LIMITS } from '../primitives/limits.ts';
import type { PayloadEncoding, PayloadManifest, SingleEntryPayload } from '../primitives/payloads.ts';
import { countItems, type SegmentDescriptor } from '../primitives/segments.ts';
import { checkReadAbort, type EntryAccess } from './archive.ts';
import { readStoredSegment } from './lists.ts';
import { describePayload, readPayload, readVerifiedPayloadChunk, WINDOW_BYTES } from './payloads.ts';

const MAX_RANGE_BYTES = 4 * 1024 ** 2;
const RANGE_ABORTED = '文档分段读取已经取消';

export interface TextRange {
  text: string;
  start: number;
  /**
   * Where the answer really ends, which may be before the requested end.
   */
  end: number;
  total: number;
}

export interface PayloadWindow {
  /**
   * Counts from 0, unlike the numbers in chunk entry names.
   */
  index: number;
  chunkCount: number;
  encoding: PayloadEncoding;
  /**
   * Raw bytes in the given encoding. A window of a single entry may begin or end in the middle of
   * a character or a JSON value.
   */
  data: Buffer;
}

export interface CollectionRange {
  items: unknown[];
  /**
   * The length of the whole list, not of items; a caller compares the two to see whether more is
   * to come.
   */
  total: number;
}

/** In UTF-16 code units, cut off at the end of the text. */
export async function readTextRange(
  file: EntryAccess,
  payload: PayloadManifest | undefined,
  start: number,
  end: number,
): Promise<TextRange> {
  assertCount(start, 'QAV_V3_RANGE_INVALID', '文本读取起点');
  assertCount(end, 'QAV_V3_RANGE_INVALID', '文本读取终点');
  demand(end >= start, 'QAV_V3_RANGE_INVALID', '文本读取范围无效');
  // A start past the end is cut as well: 10 to 20 in a text of 5 gives an empty range from 5 to 5.
  const within = (total: number) => ({ start: Math.min(start, total), end: Math.min(end, total), total });
  // JSON has no logical ranges, so the value is read whole and then cut. Positions count in the
  // parsed text, without quotes or escapes.
  if (payload?.encoding !== 'utf8-string') {
    const whole = textOf(payload && (await readPayload(file, payload)));
    return { text: whole.slice(start, end), ...within(whole.length) };
  }
  let text = '';
  for (const chunk of payload.chunks) {
    const { logicalStart = 0, logicalEnd = 0 } = chunk;
    // The overlap of the request with this chunk, in positions of the whole text. For 150 to 250
    // and a chunk from 100 to 200 it is 150 to 200, which becomes slice(50, 100) once the chunk's
    // start is taken off.
    const [from, to] = [Math.max(start, logicalStart), Math.min(end, logicalEnd)];
    if (from >= to) continue;
    const bytes = await readVerifiedPayloadChunk(file, chunk);
    text += bytes.toString().slice(from - logicalStart, to - logicalStart);
  }
  // The total comes from the last declared end, so it is known without reading the chunks that
  // were skipped.
  return { text, ...within(payload.chunks.at(-1)?.logicalEnd ?? 0) };
}

export async function readPayloadWindow(
  file: EntryAccess,
  payload: PayloadManifest | undefined,
  index: number,
): Promise<PayloadWindow> {
  assertCount(index, 'QAV_V3_RANGE_INVALID', '载荷分块索引');
  demand(payload, 'QAV_V3_PAYLOAD_MISSING', '文档载荷不存在');
  const { encoding, chunkCount } = describePayload(payload);
  // Must precede the access to chunks[index], and it bounds windows of a single entry in the same
  // way.
  demand(index < chunkCount, 'QAV_V3_RANGE_INVALID', '载荷分块索引越界');
  const data = await (payload.chunks
    ? readVerifiedPayloadChunk(file, payload.chunks[index])
    : readEntryWindow(file, payload, index));
  return { index, chunkCount, encoding, data };
}

/** Unpacks nothing beyond the window. */
async function readEntryWindow(
  file: EntryAccess,
  { entry }: SingleEntryPayload,
  index: number,
): Promise<Buffer> {
  const [start, end] = [index * WINDOW_BYTES, (index + 1) * WINDOW_BYTES];
  const parts: Buffer[] = [];
  let offset = 0;
  try {
    for await (const block of await file.openEntryStream(entry)) {
      // Blocks come in sizes of their own, so the first and last are trimmed. With a window from
      // 128 to 256, a block of 64 at offset 96 gives its last 32 bytes. The break below keeps end
      // - offset above zero; a negative end would count from the back of the block.
      if (offset + block.length > start)
        parts.push(block.subarray(Math.max(0, start - offset), end - offset));
      offset += block.length;
      if (offset >= end) break;
    }
  } catch (cause) {
    // Only faults of the archive are translated; others, such as those with a code of their own,
    // pass unchanged.
    throw cause instanceof ZipError
      ? new QavV3ArchiveError('QAV_V3_PAYLOAD_INVALID', '文档载荷分块不完整', { cause })
      : cause;
  }
  return Buffer.concat(parts);
}

/** May answer fewer than `count` large records, but at least one; the caller goes on from there. */
export async function readSegmentRange(
  file: EntryAccess,
  segments: readonly SegmentDescriptor[],
  { start, count }: { start: number; count: number },
  label: string,
  signal?: AbortSignal,
): Promise<CollectionRange> {
  checkReadAbort(signal, RANGE_ABORTED);
  assertCount(start, 'QAV_V3_RANGE_INVALID', '分段读取起点');
  assertCount(count, 'QAV_V3_RANGE_INVALID', '分段读取条数');
  demand(count <= V3_LIMITS.maxSegmentItems, 'QAV_V3_RANGE_INVALID', '单次分段读取条数超过安全上限');
  const range: CollectionRange = { items: [], total: countItems(segments) };
  let [offset, bytes] = [0, 0];
  for (const [place, segment] of segments.entries()) {
    // Positions within this segment. With segments of 10 records, start 8 and count 5 take 8 to 10
    // from the first and 0 to 3 from the second.
    const [from, to] = [Math.max(0, start - offset), Math.min(segment.itemCount, start + count - offset)];
    // Moved on before the continue, since skipped segments count towards the position as well.
    offset += segment.itemCount;
    if (from >= to) continue;
    checkReadAbort(signal, RANGE_ABORTED);
    const records = await readStoredSegment(file, segment, `${label} 第 ${place + 1} 段`, signal);
    for (const item of records.slice(from, to)) {
      bytes += Buffer.byteLength(JSON.stringify(item));
      // The test on the length lets the first record through whatever its size. Otherwise a record
      // above the limit would give an empty answer, and the caller could never get past it.
      if (bytes > MAX_RANGE_BYTES && range.items.length > 0) return range;
      range.items.push(item);
    }
  }
  return range;
}

/**
 * Holds the records of one segment at a time and reads the next only when the consumer gets there.
 */
export async function* iterateSegments(
  file: EntryAccess,
  segments: readonly SegmentDescriptor[],
  label: string,
  signal?: AbortSignal,
  abortedText?: string,
): AsyncGenerator<unknown> {
  for (const segment of segments) {
    checkReadAbort(signal, abortedText);
    for (const record of await readStoredSegment(file, segment, label, signal)) {
      // Repeated for each record, because the consumer may cancel while the generator waits at the
      // yield.
      checkReadAbort(signal, abortedText);
      yield record;
    }
  }
}
