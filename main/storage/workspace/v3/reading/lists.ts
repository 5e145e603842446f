/*
 * Reads the segments of a list one after another, in their stored order, and joins the records
 * into one array, so a failing segment ends the read and no partial list is returned.
 */
import { readSegment, type SegmentDescriptor } from '../primitives/segments.ts';
import type { EntryAccess } from './archive.ts';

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
  // Places count from 0 and labels from 1, so an error in the first segment names segment 1.
  for (const [place, segment] of segments.entries()) {
    records.push(...(await readStoredSegment(file, segment, `${label} 第 ${place + 1} 段`, signal)));
  }
  return records;
}
