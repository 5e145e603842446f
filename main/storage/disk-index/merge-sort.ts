// Sorts more records than fit into memory: sorted runs go to disk, and are merged a few at a time.

import { turnTaker } from '#main/base/long-work.ts';
import type { RecordStream } from '../workspace/v3/primitives/records.ts';
import { checkAbort } from './index-error.ts';
import type { IndexFolder } from './index-folder.ts';
import type { BucketDescriptor, BucketList } from './manifest.ts';
import { type IndexRecord, type RecordComparison, type StoredIndexRecord, toStored } from './records.ts';

/**
 * One run in the merge: its smallest record not yet handed on, and the generator that gives the
 * later ones.
 */
interface RunHead {
  record: StoredIndexRecord;
  rest: AsyncGenerator<StoredIndexRecord>;
}

export async function* storedRecords(
  folder: IndexFolder,
  records: RecordStream<IndexRecord>,
): AsyncGenerator<StoredIndexRecord> {
  const letOthersIn = turnTaker();
  for await (const record of records) {
    checkAbort(folder.settings.signal);
    yield toStored(folder.hashKey, record);
    const pause = letOthersIn();
    if (pause) await pause;
  }
}

/** Leaves no more runs than one merge can take. */
export async function buildRuns(
  folder: IndexFolder,
  records: RecordStream<IndexRecord>,
  compare: RecordComparison,
): Promise<BucketDescriptor[]> {
  const { runBytes, runRecords, fanIn } = folder.settings;
  let runs: BucketDescriptor[] = [];
  for await (const run of boundedGroups(folder, storedRecords(folder, records), runBytes, runRecords)) {
    // The next group is gathered only after this write, so no more than one group is sorted in
    // memory at a time.
    runs.push(await folder.write(run.sort(compare)));
  }
  // Each round merges up to fanIn runs into one. With 20 runs and a fan-in of 8 the groups have 8,
  // 8 and 4 runs, and the 3 new runs end the loop. The last merge is left to the caller.
  while (runs.length > fanIn) {
    const merged: BucketDescriptor[] = [];
    for (let start = 0; start < runs.length; start += fanIn) {
      const group = runs.slice(start, start + fanIn);
      merged.push(await folder.write(merge(folder, group, compare)));
      // The inputs go only after their merged run is complete, so a failed merge hasn't cost any
      // records.
      await folder.discard(group);
    }
    runs = merged;
  }
  return runs;
}

/** Only a record that is alone in its group may be larger than `maxBytes`. */
export async function* boundedGroups(
  folder: IndexFolder,
  records: RecordStream<StoredIndexRecord>,
  maxBytes: number,
  maxRecords: number,
): AsyncGenerator<StoredIndexRecord[]> {
  let group: StoredIndexRecord[] = [];
  let bytes = 0;
  for await (const record of records) {
    const lineBytes = folder.lineBytes(record);
    // Ends the group before the record that would overflow it. With maxBytes 100 and lines of 60,
    // 30 and 20 bytes, 90 still fits but 110 doesn't, which gives the groups [60, 30] and [20].
    if (group.length > 0 && (bytes + lineBytes > maxBytes || group.length === maxRecords)) {
      yield group;
      // A new array, since the consumer now holds the old one.
      [group, bytes] = [[], 0];
    }
    group.push(record);
    bytes += lineBytes;
  }
  if (group.length > 0) yield group;
}

export async function* merge(
  folder: IndexFolder,
  runs: BucketList,
  compare: RecordComparison,
): AsyncGenerator<StoredIndexRecord> {
  const readers = runs.map((run) => folder.read(run));
  try {
    const heap: RunHead[] = [];
    for (const rest of readers) {
      const first = await rest.next();
      if (!first.done) heap.push({ record: first.value, rest });
    }
    // A sorted list is a heap.
    heap.sort((a, b) => compare(a.record, b.record));
    while (heap.length > 0) {
      checkAbort(folder.settings.signal);
      yield heap[0].record;
      const next = await heap[0].rest.next();
      if (next.done) {
        // This run is used up, so the last head takes its place. When only one is left, it is
        // assigned to itself and pop empties the heap.
        heap[0] = heap[heap.length - 1];
        heap.pop();
      } else heap[0].record = next.value;
      sinkTop(heap, compare);
    }
  } finally {
    // Closes the files of unfinished runs too. Settled, so that an error here doesn't replace the
    // one that ended the merge.
    await Promise.allSettled(readers.map((reader) => reader.return(undefined)));
  }
}

function sinkTop(heap: RunHead[], compare: RecordComparison): void {
  // The children of place i are at 2i + 1 and 2i + 2. parent is set before child is computed anew:
  // after a swap with place 2, the loop goes on with parent 2 and child 5.
  for (let parent = 0, child = 1; child < heap.length; parent = child, child = 2 * child + 1) {
    if (child + 1 < heap.length && compare(heap[child + 1].record, heap[child].record) < 0) child += 1;
    if (compare(heap[parent].record, heap[child].record) <= 0) return;
    [heap[parent], heap[child]] = [heap[child], heap[parent]];
  }
}
