// Fixed views of an index. The files of a view stay on disk until it is closed, whatever updates come meanwhile.

import { Readable } from 'node:stream';
import type { BucketCache } from './bucket-cache.ts';
import { demand } from './index-error.ts';
import { type BucketList, bucketsOfNamespace, manifestOf, type PersistedIndexManifest } from './manifest.ts';
import { type IndexPage, type LookupQuery, lookup, type PageQuery, page } from './queries.ts';
import type { StoredIndexRecord } from './records.ts';

/** What the index lends to a view. */
export interface Lease {
  buckets: BucketList;
  cache: BucketCache;
  serialize<Result>(operation: () => Promise<Result>): Promise<Result>;
  release(): Promise<void>;
}

/**
 * Serves one reader at a time: a second query or walk fails at once instead of waiting. close
 * fails too while one is under way, so the view isn't released in the middle of a read.
 */
export class IndexSnapshotLease {
  readonly #lease: Lease;
  #isQuerying = false;
  #isWalking = false;
  #closed = false;

  constructor(lease: Lease) {
    this.#lease = lease;
  }

  getMany(...query: LookupQuery): Promise<Map<string, unknown>> {
    return this.#query(() => lookup(this.#lease.cache, this.#lease.buckets, ...query));
  }

  readPage(...query: PageQuery): Promise<IndexPage> {
    return this.#query(() => page(this.#lease.cache, this.#lease.buckets, ...query));
  }

  async *records(namespace?: string): AsyncGenerator<StoredIndexRecord> {
    // A generator's body starts with the first next(), so these tests run then and not when
    // records() is called.
    this.#checkOpen();
    demand(!this.#isWalking && !this.#isQuerying, 'QUERY_LIMIT', '同一磁盘索引快照不能并行读取');
    // serialize is taken off the lease and called without it, so an implementation must not depend
    // on this.
    const { buckets, cache, serialize } = this.#lease;
    this.#isWalking = true;
    try {
      for (const bucket of namespace === undefined ? buckets : bucketsOfNamespace(buckets, namespace)) {
        // Each bucket is an operation of its own, so a slow consumer doesn't hold one open between
        // buckets. The view still counts as walking until the consumer finishes or calls return().
        const records = await serialize(() => cache.load(bucket));
        yield* records.filter((record) => namespace === undefined || record.namespace === namespace);
      }
    } finally {
      this.#isWalking = false;
    }
  }

  async close(): Promise<void> {
    demand(!this.#isQuerying && !this.#isWalking, 'LEASE_BUSY', '磁盘索引快照仍在读取');
    if (this.#closed) return;
    // Set before the await, so a second close in the meantime doesn't release the lease twice.
    this.#closed = true;
    await this.#lease.release();
  }

  async #query<Result>(operation: () => Promise<Result>): Promise<Result> {
    this.#checkOpen();
    demand(!this.#isQuerying && !this.#isWalking, 'QUERY_LIMIT', '同一磁盘索引快照不能并行查询');
    this.#isQuerying = true;
    try {
      return await this.#lease.serialize(operation);
    } finally {
      this.#isQuerying = false;
    }
  }

  #checkOpen(): void {
    demand(!this.#closed, 'CLOSED', '磁盘索引快照已经关闭');
  }
}

/** Hands out the buckets in the clear, for an archive that is encrypted as a whole. */
export class ArchiveIndexSnapshot {
  readonly manifest: PersistedIndexManifest;
  readonly #lease: Lease;
  readonly #byName;
  #opening = 0;
  #closed = false;

  constructor(lease: Lease) {
    this.#lease = lease;
    this.#byName = new Map(lease.buckets.map((bucket) => [bucket.name, bucket]));
    // A copy made at the start, with the hash key as text, so later changes to the lease's
    // descriptors don't show in it.
    this.manifest = manifestOf(lease.cache.hashKey, lease.buckets);
  }

  async openBucket(name: string): Promise<Readable> {
    const bucket = this.#byName.get(name);
    demand(bucket && !this.#closed, 'CLOSED', '归档索引快照已经关闭或条目不属于此快照');
    // A count and not a flag, because several buckets may be opened at the same time. It covers
    // only the loading.
    this.#opening += 1;
    try {
      // The buffer is wrapped in an array to be the stream's single chunk. It is already in
      // memory, so the stream can still be read after close.
      return Readable.from([await this.#lease.serialize(() => this.#lease.cache.loadPlain(bucket))], {
        objectMode: false,
      });
    } finally {
      this.#opening -= 1;
    }
  }

  async close(): Promise<void> {
    demand(this.#opening === 0, 'LEASE_BUSY', '归档索引快照仍在打开条目');
    if (this.#closed) return;
    this.#closed = true;
    await this.#lease.release();
  }
}
