// One long list as a row of segments, each a few thousand records in JSON Lines.

import { createHash } from 'node:crypto';
import { Readable } from 'node:stream';
import { turnTaker } from '#main/base/long-work.ts';
import { V3_LIMITS } from './limits.ts';
import { LineBatcher, LineSplitter } from './lines.ts';
import { isWithin } from './records.ts';
import { demand, QavV3SegmentError } from './segment-error.ts';

const { maxLineBytes, maxSegmentBytes, maxSegmentItems } = V3_LIMITS;

export interface SegmentDescriptor {
  entry: string;
  itemCount: number;
  uncompressedBytes: number;
  sha256: string;
}

export interface PlannedSegment extends SegmentDescriptor {
  open(): Readable;
}

export function countItems(segments: readonly SegmentDescriptor[] = []): number {
  return segments.reduce((sum, { itemCount }) => sum + itemCount, 0);
}

function encodeSegmentLine(record: unknown, label: string): Buffer {
  let text: string | undefined;
  try {
    text = JSON.stringify(record);
  } catch (cause) {
    throw new QavV3SegmentError('QAV_V3_JSON_INVALID', `${label} 无法序列化`, { cause });
  }
  demand(text !== undefined, 'QAV_V3_JSON_INVALID', `${label} 不能是 undefined`);
  const line = Buffer.from(`${text}\n`);
  demand(line.length <= maxLineBytes, 'QAV_V3_ITEM_TOO_LARGE', `${label} 单条记录超过 8 MiB 安全上限`);
  return line;
}

/** Keeps no bytes: a segment encodes its records again when it is opened, so the list may not change until then. */
export async function planArraySegments(
  list: unknown,
  entryPrefix: string,
  label: string,
): Promise<PlannedSegment[]> {
  const records: unknown[] = Array.isArray(list) ? list : [];
  const lineAt = (place: number) => encodeSegmentLine(records[place], `${label} 第 ${place + 1} 条`);
  function* blocks(start: number, end: number): Generator<Buffer> {
    const batcher = new LineBatcher();
    for (let place = start; place < end; place++) {
      const full = batcher.add(lineAt(place));
      if (full) yield full;
    }
    const rest = batcher.flush();
    if (rest) yield rest;
  }

  const segments: PlannedSegment[] = [];
  const letOthersIn = turnTaker();
  for (let next = 0; next < records.length; ) {
    const start = next;
    const hash = createHash('sha256');
    let bytes = 0;
    for (; next < records.length; next++) {
      const line = lineAt(next);
      if (isFull(next - start, bytes + line.length)) break;
      hash.update(line);
      bytes += line.length;
      const pause = letOthersIn();
      if (pause) await pause;
    }
    const end = next;
    segments.push({
      entry: segmentEntry(entryPrefix, segments.length + 1),
      itemCount: end - start,
      uncompressedBytes: bytes,
      sha256: hash.digest('hex'),
      open: () => Readable.from(blocks(start, end), { objectMode: false }),
    });
  }
  return segments;
}

/** Answers nothing before all of the segment has been checked. */
export async function readSegment(
  stream: Readable,
  descriptor: SegmentDescriptor,
  label: string,
): Promise<unknown[]> {
  const { itemCount, uncompressedBytes } = descriptor;
  if (!isWithin(itemCount, 0, maxSegmentItems) || !isWithin(uncompressedBytes, 0, maxSegmentBytes)) {
    stream.destroy();
    throw new QavV3SegmentError('QAV_V3_SEGMENT_LIMIT_EXCEEDED', `${label} 清单超过分段安全上限`);
  }
  const records: unknown[] = [];
  const splitter = new LineSplitter();
  const hash = createHash('sha256');
  const mismatch = `${label} 条数或长度与清单不一致`;
  let bytes = 0;
  for await (const block of stream) {
    bytes += block.length;
    // This bounds a line too: a segment is no longer than the longest line.
    demand(bytes <= uncompressedBytes, 'QAV_V3_SEGMENT_SIZE_MISMATCH', `${label} 解压后长度超过清单`);
    hash.update(block);
    for (const line of splitter.split(block)) records.push(parseLine(line, label));
    demand(records.length <= maxSegmentItems, 'QAV_V3_SEGMENT_SIZE_MISMATCH', mismatch);
  }
  demand(splitter.pendingBytes === 0, 'QAV_V3_JSON_INVALID', `${label} 缺少行结束符`);
  demand(
    bytes === uncompressedBytes && records.length === itemCount,
    'QAV_V3_SEGMENT_SIZE_MISMATCH',
    mismatch,
  );
  demand(hash.digest('hex') === descriptor.sha256, 'QAV_V3_SEGMENT_HASH_MISMATCH', `${label} 完整性校验失败`);
  return records;
}

function parseLine(line: Buffer, label: string): unknown {
  demand(line.length > 1, 'QAV_V3_JSON_INVALID', `${label} 包含空行`);
  try {
    return JSON.parse(line.toString());
  } catch (cause) {
    throw new QavV3SegmentError('QAV_V3_JSON_INVALID', `${label} JSON 损坏`, { cause });
  }
}

function isFull(itemCount: number, bytesWithNextLine: number): boolean {
  return itemCount > 0 && (itemCount === maxSegmentItems || bytesWithNextLine > maxSegmentBytes);
}

function segmentEntry(entryPrefix: string, number: number): string {
  return `${entryPrefix}/segment-${String(number).padStart(6, '0')}.jsonl`;
}
