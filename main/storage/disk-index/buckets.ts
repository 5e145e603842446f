// Makes buckets: from sorted records, and from old buckets with updates.

import { groupBy } from '#shared/group-by.ts';
import { V3_LIMITS } from '../workspace/v3/primitives/limits.ts';
import type { RecordStream } from '../workspace/v3/primitives/records.ts';
import { sealFile } from '../workspace/v3/primitives/sealed-file.ts';
import type { BucketCache } from './bucket-cache.ts';
import { checkAbort, demand } from './index-error.ts';
import type { IndexFolder } from './index-folder.ts';
import { type BucketDescriptor, type BucketList, find, MAX_BUCKET_RECORDS } from './manifest.ts';
import { boundedGroups } from './merge-sort.ts';
import { MAX_BUFFER_BYTES } from './options.ts';
import {
  compareIndexRecords,
  type IndexKey,
  type IndexRecord,
  identityOf,
  type StoredIndexRecord,
  toStored,
} from './records.ts';

/** 0b9c6f0e-6c3e-4b53-9d1e-2f6a7c1d8e90.bloom */
const SIDE_BLOCK_NAME = /^[0-9a-f-]{36}\.bloom$/;
const MAX_UPDATES = 20_000;
const TOO_MANY_BUCKETS = '磁盘索引桶数量超过安全上限';

export type IndexUpdate = IndexRecord | (IndexKey & { remove: true });

/**
 * For a removal only the identity and sort key of `record` count.
 */
interface Change {
  record: StoredIndexRecord;
  remove: boolean;
}

/** Leaves no file behind when it fails. */
export async function cutBuckets(
  folder: IndexFolder,
  records: RecordStream<StoredIndexRecord>,
): Promise<BucketDescriptor[]> {
  const buckets: BucketDescriptor[] = [];
  // Lives across groups, so the order is also checked where one bucket ends and the next begins.
  let previous: StoredIndexRecord | undefined;
  try {
    for await (const group of boundedGroups(
      folder,
      records,
      folder.settings.bucketBytes,
      MAX_BUCKET_RECORDS,
    )) {
      for (const record of group) {
        demand(
          !previous || compareIndexRecords(previous, record) < 0,
          'DUPLICATE',
          '磁盘索引包含重复键或排序错误',
        );
        previous = record;
      }
      demand(buckets.length < V3_LIMITS.maxEntries, 'LIMIT', TOO_MANY_BUCKETS);
      const bucket = await folder.write(group);
      // Listed before it is announced, so a callback that throws gets this file discarded too.
      buckets.push(bucket);
      await announce(folder, bucket, group);
    }
    return buckets;
  } catch (error) {
    await folder.discard(buckets);
    throw error;
  }
}

/** Answers the new list once `commit` has taken it. The old files are untouched; after a failure no new one is left. */
export async function updateBuckets(
  folder: IndexFolder,
  cache: BucketCache,
  buckets: BucketList,
  updates: readonly IndexUpdate[],
  commit: (buckets: BucketList) => Promise<void>,
): Promise<BucketList> {
  // A key past the last bucket goes into the last one: with 3 buckets, place 3 becomes 2. With no
  // buckets each change lands at place 0.
  const lastPlace = Math.max(0, buckets.length - 1);
  const byPlace = groupBy(changesOf(folder, updates), ({ record }) =>
    Math.min(find(buckets, record.sortKey), lastPlace),
  );
  // A place with no entry keeps its old bucket. An empty array means the bucket lost its last
  // record and drops out of the list.
  const replacements = new Map<number, BucketDescriptor[]>();
  try {
    for (const [place, changes] of byPlace) {
      // Only buckets touched by a change are loaded. At place 0 of an empty index there is nothing
      // to load, so the changes start from no records.
      const records = applyChanges(buckets[place] ? await cache.load(buckets[place]) : [], changes);
      if (records) replacements.set(place, await cutBuckets(folder, records));
    }
    const next =
      buckets.length === 0
        ? (replacements.get(0) ?? [])
        : buckets.flatMap((bucket, place) => replacements.get(place) ?? bucket);
    demand(next.length <= V3_LIMITS.maxEntries, 'LIMIT', TOO_MANY_BUCKETS);
    // Runs even when nothing was replaced, so the owner then gets the same list again.
    await commit(next);
    return next;
  } catch (error) {
    // A `cutBuckets` that fails clears up its own files; this removes those finished for earlier
    // places, and those refused by the limit or by `commit`.
    await folder.discard([...replacements.values()].flat());
    throw error;
  }
}

/**
 * Bounds one batch by count and by the sum of its line lengths, before any bucket is read or
 * written.
 */
function changesOf(folder: IndexFolder, updates: readonly IndexUpdate[]): Change[] {
  demand(updates.length <= MAX_UPDATES, 'QUERY_LIMIT', '磁盘索引更新条数过大');
  let bytes = 0;
  return updates.map((update) => {
    const remove = 'remove' in update && update.remove === true;
    // A removal carries no value, so null fills the field that a stored record needs.
    const record = toStored(folder.hashKey, remove ? { ...update, value: null } : (update as IndexRecord));
    bytes += folder.lineBytes(record);
    demand(bytes <= V3_LIMITS.maxLineBytes, 'QUERY_LIMIT', '磁盘索引更新数据超过安全上限，请分批更新');
    return { record, remove };
  });
}

/** In order; nothing when the changes leave everything as it was. */
function applyChanges(stored: StoredIndexRecord[], changes: Change[]): StoredIndexRecord[] | undefined {
  const before = new Map(stored.map((record) => [identityOf(record), record]));
  const after = new Map(before);
  // Later changes win: a key removed and then put in one batch ends up stored.
  for (const { record, remove } of changes) {
    if (remove) after.delete(identityOf(record));
    else after.set(identityOf(record), record);
  }
  // Compares the end state with the start, so a key put and removed again in one batch counts as
  // no change. A new key with value null does count, since a missing value gives undefined and not
  // 'null'.
  const isChanged = changes
    .map(({ record }) => identityOf(record))
    .some(
      (identity) =>
        JSON.stringify(before.get(identity)?.value) !== JSON.stringify(after.get(identity)?.value),
    );
  return isChanged ? [...after.values()].sort(compareIndexRecords) : undefined;
}

async function announce(
  folder: IndexFolder,
  bucket: BucketDescriptor,
  records: StoredIndexRecord[],
): Promise<void> {
  const { onBucketStored, signal } = folder.settings;
  if (!onBucketStored) return;
  // Shared with the sealing function below, which refuses to work once the callback has settled,
  // even if the callback kept a reference to it.
  let isDuringCall = true;
  checkAbort(signal);
  try {
    // The descriptor is a frozen copy, so the callback can't alter the one that goes into the
    // list.
    await onBucketStored(Object.freeze({ ...bucket }), records, (name, plaintext) => {
      const isAllowed = isDuringCall && SIDE_BLOCK_NAME.test(name) && plaintext.length <= MAX_BUFFER_BYTES;
      demand(isAllowed, 'OPTIONS', '索引辅助加密参数或生命周期无效');
      return sealFile(folder.encryptionKey, name, plaintext);
    });
  } finally {
    isDuringCall = false;
  }
  // The callback may take long, so an abort during it is noticed here, before the next bucket is
  // written.
  checkAbort(signal);
}
