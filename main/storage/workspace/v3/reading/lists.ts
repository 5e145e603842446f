import { assertCount, demand } from '../layout.ts';
import { V3_LIMITS } from '../primitives/limits.ts';
import { countItems, readSegment, type SegmentDescriptor } from '../primitives/segments.ts';
import { checkReadAbort, type EntryAccess } from './archive.ts';

const MAX_RANGE_BYTES = 4 * 1024 ** 2;
const RANGE_ABORTED = '文档分段读取已经取消';

export interface CollectionRange {
  items: unknown[];
  total: number;
}

export async function readStoredSegment(
  file: EntryAccess,
  segment: SegmentDescriptor,
  label: string,
  signal?: AbortSignal,
): Promise<unknown[]> {
  return readSegment(await file.openEntryStream(segment.entry, signal), segment, label, signal);
}

export async function readSegments(
  file: EntryAccess,
  segments: readonly SegmentDescriptor[],
  label: string,
  signal?: AbortSignal,
): Promise<unknown[]> {
  const records: unknown[] = [];
  for (const [place, segment] of segments.entries()) {
    records.push(...(await readStoredSegment(file, segment, `${label} 第 ${place + 1} 段`, signal)));
  }
  return records;
}

export async function* iterateSegments(
  file: EntryAccess,
  segments: readonly SegmentDescriptor[],
  label: string,
  signal?: AbortSignal,
  abortedText?: string,
): AsyncGenerator<unknown> {
  checkReadAbort(signal, abortedText);
  for (const segment of segments) {
    for (const record of await readStoredSegment(file, segment, label, signal)) {
      yield record;
      checkReadAbort(signal, abortedText);
    }
  }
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
    const [from, to] = [Math.max(0, start - offset), Math.min(segment.itemCount, start + count - offset)];
    offset += segment.itemCount;
    if (from >= to) continue;
    checkReadAbort(signal, RANGE_ABORTED);
    for (const item of (await readStoredSegment(file, segment, `${label} 第 ${place + 1} 段`, signal)).slice(
      from,
      to,
    )) {
      bytes += Buffer.byteLength(JSON.stringify(item));
      if (bytes > MAX_RANGE_BYTES && range.items.length > 0) return range;
      range.items.push(item);
    }
  }
  return range;
}
