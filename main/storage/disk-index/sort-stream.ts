// The index's sort on its own, in an order of the caller's, and able to go on after a restart.

import { isRecord } from '#shared/unknown-values.ts';
import { isHex256, type RecordStream } from '../workspace/v3/primitives/records.ts';
import { runExclusiveIndexBuild } from './build-lanes.ts';
import { demand } from './index-error.ts';
import { IndexFolder } from './index-folder.ts';
import { type BucketDescriptor, type BucketList, copyBuckets, isDescriptor } from './manifest.ts';
import { buildRuns, merge } from './merge-sort.ts';
import { type IndexOptions, MAX_FAN_IN, type SortOptions } from './options.ts';
import {
  compareIndexRecords,
  type IndexRecord,
  type RecordComparison,
  type StoredIndexRecord,
  withoutSortKey,
} from './records.ts';

/** Holds the key to the runs: its owner protects it as he would the records. */
export interface ExternalSortCheckpoint {
  schemaVersion: 1;
  encryptionKey: string;
  hashKey: string;
  runs: BucketDescriptor[];
}

/**
 * Resolves once `buildRuns` has given the list of runs; merging them is left to `records()`. One
 * wrapped comparison goes to both, since runs sorted in one order can't be merged in another.
 */
export async function createExternalSort(
  root: string,
  records: RecordStream<IndexRecord>,
  comparison: RecordComparison,
  options: SortOptions = {},
): Promise<ExternalSortStream> {
  demand(typeof comparison === 'function', 'OPTIONS', '磁盘排序比较方法无效');
  const compare = totalOrder(comparison);
  return runExclusiveIndexBuild('default', options.signal, () => {
    const folder = new IndexFolder(root, options);
    return folder.build(async () => {
      await options.onCreated?.();
      return new ExternalSortStream(folder, await buildRuns(folder, records, compare), compare);
    });
  });
}

/**
 * The checkpoint holds no comparison, so the caller must pass the one that the runs were sorted
 * with.
 */
export async function openExternalSort(
  root: string,
  checkpoint: ExternalSortCheckpoint,
  comparison: RecordComparison,
  options: IndexOptions = {},
): Promise<ExternalSortStream> {
  // `isRecord` comes first, so that the members can be read at all. `records()` hands all runs to
  // a single merge, hence the limit on their number.
  demand(
    isRecord(checkpoint) &&
      checkpoint.schemaVersion === 1 &&
      isHex256(checkpoint.encryptionKey) &&
      isHex256(checkpoint.hashKey) &&
      Array.isArray(checkpoint.runs) &&
      checkpoint.runs.length <= MAX_FAN_IN &&
      typeof comparison === 'function',
    'INTEGRITY',
    '磁盘排序检查点无效',
  );
  const runs = copyBuckets(checkpoint.runs);
  // A name listed twice would merge a run with itself.
  demand(
    runs.every(isDescriptor) && new Set(runs.map(({ name }) => name)).size === runs.length,
    'INTEGRITY',
    '磁盘排序分段声明无效',
  );
  const folder = new IndexFolder(root, options, checkpoint);
  await folder.checkExisting(runs, { folder: '磁盘排序目录无效', file: '磁盘排序分段缺失或长度无效' });
  return new ExternalSortStream(folder, runs, totalOrder(comparison));
}

export class ExternalSortStream {
  readonly #folder: IndexFolder;
  readonly #runs: BucketList;
  readonly #compare: RecordComparison;
  /**
   * Goes from idle to reading and back; closed is final.
   */
  #state: 'idle' | 'reading' | 'closed' = 'idle';

  constructor(folder: IndexFolder, runs: BucketList, compare: RecordComparison) {
    this.#folder = folder;
    this.#runs = runs;
    this.#compare = compare;
  }

  checkpoint(): ExternalSortCheckpoint {
    demand(this.#state === 'idle', 'LEASE_BUSY', '磁盘排序流不能在读取或关闭后建立检查点');
    const { encryptionKey, hashKey } = this.#folder;
    return {
      schemaVersion: 1,
      encryptionKey: encryptionKey.toString('hex'),
      hashKey: hashKey.toString('hex'),
      runs: copyBuckets(this.#runs),
    };
  }

  /** Damage to a run may show only at its end: act on the records when the walk has ended. */
  async *records(): AsyncGenerator<IndexRecord> {
    // The body of a generator starts with its first `next()`. Calling `records()` twice is
    // therefore no error yet: the second walk fails when it is first advanced while the other is
    // under way.
    demand(this.#state !== 'closed', 'CLOSED', '磁盘排序流已经关闭');
    demand(this.#state === 'idle', 'QUERY_LIMIT', '同一磁盘排序流不能并行读取');
    this.#state = 'reading';
    try {
      let previous: StoredIndexRecord | undefined;
      for await (const record of merge(this.#folder, this.#runs, this.#compare)) {
        // Strictly ascending: two records that tie even after `compareIndexRecords` give 0, and 0
        // < 0 fails as DUPLICATE.
        demand(
          !previous || this.#compare(previous, record) < 0,
          'DUPLICATE',
          '磁盘排序流包含重复键或排序错误',
        );
        previous = record;
        this.#folder.forgetLine(record);
        yield withoutSortKey(record);
      }
    } finally {
      // Also reached when the consumer breaks off or the merge throws; otherwise the stream could
      // be neither read again nor closed. It can't undo a close, which is refused during a walk.
      this.#state = 'idle';
    }
  }

  async close({ keepFiles = false } = {}): Promise<void> {
    demand(this.#state !== 'reading', 'LEASE_BUSY', '磁盘排序流仍在读取');
    if (this.#state === 'closed') return;
    // Set before the files go, so a second call returns at once, without waiting for their
    // removal.
    this.#state = 'closed';
    this.#folder.wipeKeys();
    if (!keepFiles) await this.#folder.removeAll();
  }
}

function totalOrder(comparison: RecordComparison): RecordComparison {
  return (a, b) => {
    const order = comparison(a, b);
    // NaN is falsy and would pass for a tie in the next line.
    demand(Number.isFinite(order), 'OPTIONS', '磁盘排序比较结果无效');
    // An order of -3 is returned as it is; 0 lets `compareIndexRecords` decide.
    return order || compareIndexRecords(a, b);
  };
}
