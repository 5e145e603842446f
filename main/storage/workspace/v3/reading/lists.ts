import { readSegment, type SegmentDescriptor } from '../primitives/segments.ts';
import type { EntryAccess } from './archive.ts';

export async function readSegments(
  file: EntryAccess,
  segments: readonly SegmentDescriptor[],
  label: string,
): Promise<unknown[]> {
  const records: unknown[] = [];
  for (const [place, segment] of segments.entries()) {
    const stream = await file.openEntryStream(segment.entry);
    records.push(...(await readSegment(stream, segment, `${label} 第 ${place + 1} 段`)));
  }
  return records;
}
