// Segments of a list that comes record by record and only once. For callers outside the application, which keep their
// records elsewhere.

import { V3_LIMITS } from './limits.ts';
import { joinAndWipe } from './lines.ts';
import type { RecordStream } from './records.ts';
import { demand } from './segment-error.ts';
import { checkLineBytes, isFull, recordText, type SegmentDescriptor, segmentEntry } from './segments.ts';
import { type PlannedBytes, type Spool, spoolEntry } from './spool.ts';

export interface SpooledSegment extends SegmentDescriptor, PlannedBytes {}

/**
 * The newline is part of the line before its length is checked, so the size tested here is the
 * size that the caller adds up and spools.
 */
export function encodeSegmentLine(record: unknown, label: string): Buffer {
  const labelOf = () => label;
  const line = Buffer.from(`${recordText(record, labelOf)}\n`);
  checkLineBytes(line.length, labelOf);
  return line;
}

/** Holds one segment at a time. */
export async function spoolStreamSegments(
  records: RecordStream<unknown>,
  entryPrefix: string,
  label: string,
  spool: Spool,
): Promise<SpooledSegment[]> {
  const segments: SpooledSegment[] = [];
  const lines: Buffer[] = [];
  let [bytes, totalBytes] = [0, 0];

  // Entries are numbered from 1, so the first call asks for number 1 while segments is still
  // empty. The number depends on the pushes below, so calls have to run one after another.
  async function closeSegment(): Promise<void> {
    demand(segments.length < V3_LIMITS.maxEntries, 'QAV_V3_LIMIT_EXCEEDED', `${label} 分段数量超过安全上限`);
    const itemCount = lines.length;
    const entry = segmentEntry(entryPrefix, segments.length + 1);
    // splice(0) hands over the held lines and empties the array in one step, which is why
    // itemCount is taken before it.
    const planned = await spoolEntry(spool, 'collection', entry, joinAndWipe(lines.splice(0)));
    segments.push({ ...planned, itemCount });
    bytes = 0;
  }

  for await (const record of records) {
    const line = encodeSegmentLine(record, label);
    totalBytes += line.length;
    demand(totalBytes <= V3_LIMITS.maxTotalBytes, 'QAV_V3_LIMIT_EXCEEDED', `${label} 数据量超过安全上限`);
    // Asked before the line is added: when the line would overfill the segment, the held lines are
    // closed without it and it becomes the first line of the next one.
    if (isFull(lines.length, bytes + line.length)) await closeSegment();
    lines.push(line);
    bytes += line.length;
  }
  // Spools the rest that never filled a segment. A stream without records gets here with no lines
  // and returns an empty array.
  if (lines.length > 0) await closeSegment();
  return segments;
}
