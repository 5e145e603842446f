import { KEY_BYTES } from '../container/sealing.ts';
import { V3_LIMITS } from '../workspace/v3/primitives/limits.ts';
import { isWithin } from '../workspace/v3/primitives/records.ts';
import { demand } from './index-error.ts';
import type { BucketDescriptor, MutableIndexState } from './manifest.ts';
import type { StoredIndexRecord } from './records.ts';

const MIB = 1024 ** 2;
export const MAX_BUFFER_BYTES = 32 * MIB;
export const MAX_FAN_IN = 8;

export interface IndexOptions {
  hashKey?: Uint8Array;
  /** How much is sorted in memory at a time. */
  runBytes?: number;
  runRecords?: number;
  bucketBytes?: number;
  cacheBytes?: number;
  mergeFanIn?: number;
  reuseEncodedLines?: boolean;
  signal?: AbortSignal;
  /** A new state counts only when this has stored it. */
  commitState?(state: MutableIndexState): unknown;
  /** `seal` encrypts a block named "<uuid>.bloom" under the index's key, and works only during the call. */
  onBucketStored?(
    bucket: Readonly<BucketDescriptor>,
    records: readonly StoredIndexRecord[],
    seal: (name: string, plaintext: Uint8Array) => Buffer,
  ): unknown;
}

export interface SortOptions extends IndexOptions {
  /** The folder exists and is still empty. */
  onCreated?(): unknown;
}

export interface BuildOptions extends SortOptions {
  /** The records come in the order of `compareIndexRecords`. */
  sorted?: boolean;
  verifyStoredBuckets?: boolean;
  /** Somebody waits for this build, so it doesn't queue behind those of saves. */
  interactiveReviewBuild?: boolean;
}

export type IndexSettings = ReturnType<typeof settingsOf>;

export function settingsOf(options: IndexOptions) {
  const { hashKey, runBytes = 4 * MIB, bucketBytes = 4 * MIB, cacheBytes = 8 * MIB } = options;
  const { runRecords = 20_000, mergeFanIn = MAX_FAN_IN, signal, commitState, onBucketStored } = options;
  demand(
    hashKey === undefined || (hashKey instanceof Uint8Array && hashKey.length === KEY_BYTES),
    'OPTIONS',
    '磁盘索引排序密钥无效',
  );
  demand(
    [runBytes, bucketBytes, cacheBytes].every((bytes) => isWithin(bytes, 64, MAX_BUFFER_BYTES)),
    'OPTIONS',
    '磁盘索引内存门槛无效',
  );
  demand(isWithin(runRecords, 1, 100_000), 'OPTIONS', '磁盘索引单次排序条数无效');
  demand(isWithin(mergeFanIn, 2, MAX_FAN_IN), 'OPTIONS', '磁盘索引归并路数无效');
  return {
    runBytes,
    runRecords,
    // A manifest with a larger bucket could be committed, but never opened again.
    bucketBytes: Math.min(bucketBytes, V3_LIMITS.maxLineBytes),
    cacheLimit: cacheBytes,
    fanIn: mergeFanIn,
    reuseEncodedLines: options.reuseEncodedLines !== false,
    signal,
    commitState,
    onBucketStored,
  };
}
