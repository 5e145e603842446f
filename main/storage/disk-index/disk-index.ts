/*
 * Builds, opens, queries and updates an index of encrypted bucket files, where the current state
 * is one list of bucket descriptors. Queries and updates pass through a single queue, so a query
 * never meets a half-made change. An update writes new files, commits the new list and only then
 * retires the old files. Leases keep an older list readable, so retired files are deleted only
 * when no lease is open. Closing wipes the keys and can't be undone.
 */
import { oneAtATime } from '#main/base/one-at-a-time.ts';
import { isRecord } from '#shared/unknown-values.ts';
import { isHex256, type RecordStream } from '../workspace/v3/primitives/records.ts';
import { BucketCache, type BucketRead } from './bucket-cache.ts';
import { cutBuckets, type IndexUpdate, updateBuckets } from './buckets.ts';
import { runExclusiveIndexBuild } from './build-lanes.ts';
import { checkAbort, demand } from './index-error.ts';
import { IndexFolder } from './index-folder.ts';
import {
  type BucketList,
  copyBuckets,
  countRecords,
  find,
  type MutableIndexState,
  manifestOf,
  type PersistedIndexManifest,
  validatePersisted,
} from './manifest.ts';
import { buildRuns, merge, storedRecords } from './merge-sort.ts';
import type { BuildOptions, IndexOptions } from './options.ts';
import {
  checkKey,
  type IndexPage,
  type LookupQuery,
  lookup,
  lookupRecords,
  type PageQuery,
  page,
  type RecordsQuery,
} from './queries.ts';
import { compareIndexRecords, type IndexRecord, sortKeyOf, withoutSortKey } from './records.ts';
import { ArchiveIndexSnapshot, IndexSnapshotLease, type Lease } from './snapshots.ts';

/**
 * An archive brings no settings of its own, so its cache has this fixed limit of 2 MiB.
 */
const PERSISTED_CACHE_BYTES = 2 * 1024 ** 2;

/** Holds the current list of buckets and lets one operation at a time work on it. */
export class DiskIndex {
  /** None when the buckets lie in an archive; such an index can't be changed. */
  readonly #folder: IndexFolder | undefined;
  /**
   * True only for an index made by `create`; it decides whether `dispose` may delete the folder.
   */
  readonly #ownsRoot: boolean;
  readonly #cache: BucketCache;
  /** Replaced, never changed, so a lease needs no copy. */
  #files: BucketList;
  /**
   * Names of files that the current list no longer uses but that are still to be deleted.
   */
  readonly #retired = new Set<string>();
  readonly #snapshotWaiters: (() => void)[] = [];
  #snapshotLeases = 0;
  #closed = false;
  readonly #enqueue = oneAtATime();

  private constructor(files: BucketList, cache: BucketCache, folder?: IndexFolder, ownsRoot = false) {
    this.#files = files;
    this.#cache = cache;
    this.#folder = folder;
    this.#ownsRoot = ownsRoot;
  }

  /** `root` must not exist yet. */
  static create(
    root: string,
    records: RecordStream<IndexRecord>,
    options: BuildOptions = {},
  ): Promise<DiskIndex> {
    return runExclusiveIndexBuild(
      options.interactiveReviewBuild ? 'interactive-review' : 'default',
      options.signal,
      () => {
        // Made only when the build's turn comes, so a build cancelled while waiting leaves nothing
        // on disk.
        const folder = new IndexFolder(root, options);
        return folder.build(async () => {
          await options.onCreated?.();
          // Sorted input skips the runs and goes straight into buckets; `cutBuckets` still checks
          // its order.
          const runs = options.sorted ? undefined : await buildRuns(folder, records, compareIndexRecords);
          const files = await cutBuckets(
            folder,
            runs ? merge(folder, runs, compareIndexRecords) : storedRecords(folder, records),
          );
          // The runs are needed until the last bucket is cut, because the merge feeds on them.
          await folder.discard(runs ?? []);
          if (options.verifyStoredBuckets) for (const bucket of files) await folder.verifyStored(bucket);
          // Comes last, so the owner never records a list whose files failed to be written or
          // verified.
          await commit(folder, files);
          return new DiskIndex(files, cacheOver(folder), folder, true);
        });
      },
    );
  }

  static openPersisted(manifest: PersistedIndexManifest, persistedRead: BucketRead): DiskIndex {
    validatePersisted(manifest);
    const cache = new BucketCache(Buffer.from(manifest.hashKey, 'hex'), PERSISTED_CACHE_BYTES, persistedRead);
    return new DiskIndex(copyBuckets(manifest.buckets), cache);
  }

  static async openMutable(
    root: string,
    state: MutableIndexState,
    options: IndexOptions,
  ): Promise<DiskIndex> {
    demand(options.commitState, 'OPTIONS', '可写磁盘索引必须指定持久化提交方法');
    demand(
      isRecord(state) && state.schemaVersion === 1 && isHex256(state.encryptionKey),
      'INTEGRITY',
      '可写磁盘索引声明无效',
    );
    validatePersisted(state.manifest);
    const files = copyBuckets(state.manifest.buckets);
    const folder = new IndexFolder(root, options, {
      encryptionKey: state.encryptionKey,
      hashKey: state.manifest.hashKey,
    });
    // Opening fails here when a listed file is missing or has the wrong length, rather than in
    // some later query.
    await folder.checkExisting(files, {
      folder: '可写磁盘索引目录无效',
      file: '可写磁盘索引分块缺失或长度无效',
    });
    return new DiskIndex(files, cacheOver(folder), folder);
  }

  getMany(...query: LookupQuery): Promise<Map<string, unknown>> {
    return this.#serialize(() => lookup(this.#cache, this.#files, ...query));
  }

  getRecords(...query: RecordsQuery): Promise<IndexRecord[]> {
    return this.#serialize(() => lookupRecords(this.#cache, this.#files, ...query));
  }

  readPage(...query: PageQuery): Promise<IndexPage> {
    return this.#serialize(() => page(this.#cache, this.#files, ...query));
  }

  /**
   * Answers at once, outside the queue, and throws instead of rejecting. The number is a place in
   * the current list, so an update can make it stale.
   */
  bucketForKey(namespace: string, key: string): number {
    this.#checkOpen();
    checkKey({ namespace, key });
    return find(this.#files, sortKeyOf(this.#cache.hashKey, { namespace, key }));
  }

  readBucketRecords(name: string): Promise<IndexRecord[]> {
    return this.#serialize(async () => {
      // Looks only in the current list, so the name of a replaced bucket is refused even while a
      // lease keeps its file.
      const bucket = this.#files.find((file) => file.name === name);
      demand(bucket, 'PATH', '磁盘索引分块不属于当前版本');
      return (await this.#cache.load(bucket)).map(withoutSortKey);
    });
  }

  putMany(updates: readonly IndexUpdate[]): Promise<void> {
    return this.#serialize(async () => {
      const folder = this.#folder;
      demand(folder, 'READONLY', '归档磁盘索引不可直接修改');
      const before = this.#files;
      // Assigned only after the commit has succeeded; on failure the old list stays in force and
      // its files are untouched.
      this.#files = await updateBuckets(folder, this.#cache, before, updates, (files) =>
        commit(folder, files),
      );
      // Compares descriptors as objects: `updateBuckets` passes unchanged ones through as they
      // are, so a descriptor missing here was replaced or emptied.
      const kept = new Set(this.#files);
      for (const bucket of before) if (!kept.has(bucket)) this.#retired.add(bucket.name);
      await this.#prune();
    });
  }

  /** Deletes what an interrupted update has left, and answers the number of files. */
  collectUnreferencedBuckets(): Promise<number> {
    return this.#serialize(async () => {
      const folder = this.#folder;
      // A lease may still read files that are missing from the current list, so they can't be told
      // from strays until it is released.
      demand(
        folder?.settings.commitState && this.#snapshotLeases === 0,
        'LEASE_BUSY',
        '磁盘索引不能在活动快照期间回收中断分块',
      );
      const listed = new Set(this.#files.map(({ name }) => name));
      const strays = (await folder.list()).filter((name) => !listed.has(name));
      for (const name of strays) await this.#delete(name);
      return strays.length;
    });
  }

  async snapshot(): Promise<IndexSnapshotLease> {
    return new IndexSnapshotLease(await this.#lease());
  }

  async archiveSnapshot(): Promise<ArchiveIndexSnapshot> {
    return new ArchiveIndexSnapshot(await this.#lease());
  }

  async waitForSnapshotsReleased(): Promise<void> {
    // Stays out of the queue on purpose: waiting inside it would block the very release it waits
    // for.
    if (this.#snapshotLeases > 0) await new Promise<void>((wake) => this.#snapshotWaiters.push(wake));
  }

  diagnostics() {
    return {
      records: countRecords(this.#files),
      buckets: this.#files.length,
      cachedBytes: this.#cache.cachedBytes,
      cacheLimit: this.#cache.cacheLimit,
      snapshotLeases: this.#snapshotLeases,
      pendingCleanupFiles: this.#retired.size,
    };
  }

  close(): Promise<void> {
    // Uses the queue without the check for a closed index, so a second close succeeds and
    // `dispose` works after `close`.
    return this.#enqueue(async () => {
      // Checked before anything changes, so a refused close leaves the index usable.
      demand(this.#snapshotLeases === 0, 'LEASE_BUSY', '磁盘索引仍有保存快照，请先释放');
      this.#closed = true;
      this.#cache.clear();
      this.#cache.hashKey.fill(0);
      this.#folder?.wipeKeys();
    });
  }

  /** Closes the index, and deletes the folder if `create` made it. */
  async dispose(): Promise<void> {
    // Rejects while a lease is open, and then the folder stays.
    await this.close();
    if (this.#ownsRoot) await this.#folder?.removeAll();
  }

  #lease(): Promise<Lease> {
    return this.#serialize(async () => {
      // Counted in the same turn that takes the list, so no update can delete its files in
      // between.
      this.#snapshotLeases += 1;
      return {
        buckets: this.#files,
        cache: this.#cache,
        // Work on a lease shares the queue and the cache with the index itself.
        serialize: (operation) => this.#serialize(operation),
        release: () => this.#serialize(() => this.#release()),
      };
    });
  }

  async #release(): Promise<void> {
    this.#snapshotLeases -= 1;
    await this.#prune();
    // `splice` empties the list while handing it over, so no waiter is woken twice.
    if (this.#snapshotLeases === 0) for (const wake of this.#snapshotWaiters.splice(0)) wake();
  }

  /** A file that won't go stays retired, and is tried again the next time. */
  async #prune(): Promise<void> {
    // Nobody records which lease needs which file, so a single open lease holds back all of them.
    if (this.#snapshotLeases > 0) return;
    for (const name of this.#retired) await this.#delete(name).catch(() => undefined);
  }

  async #delete(name: string): Promise<void> {
    // The cached bytes are wiped even if the file can't be removed. The name leaves the retired
    // set only after the removal has worked.
    this.#cache.drop(name);
    await this.#folder?.remove(name);
    this.#retired.delete(name);
  }

  #serialize<Result>(operation: () => Promise<Result>): Promise<Result> {
    return this.#enqueue(() => {
      // Checked when the turn comes and not when the call is made, so work queued behind a close
      // is refused instead of running with wiped keys.
      this.#checkOpen();
      return operation();
    });
  }

  #checkOpen(): void {
    demand(!this.#closed, 'CLOSED', '磁盘索引已经关闭');
  }
}

function cacheOver(folder: IndexFolder): BucketCache {
  return new BucketCache(folder.hashKey, folder.settings.cacheLimit, (bucket) => {
    // Runs only when a bucket isn't cached, so an aborted signal stops reads from disk but not
    // answers from memory.
    checkAbort(folder.settings.signal);
    return folder.readWhole(bucket);
  });
}

/**
 * Does nothing without `commitState`. The state holds the encryption key as readable hex, since
 * `openMutable` needs it to open the files again.
 */
async function commit({ settings, encryptionKey, hashKey }: IndexFolder, files: BucketList): Promise<void> {
  await settings.commitState?.({
    schemaVersion: 1,
    encryptionKey: encryptionKey.toString('hex'),
    manifest: manifestOf(hashKey, files),
  });
}
