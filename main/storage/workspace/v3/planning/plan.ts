// What a save is asked for, and the list of entries that its planning fills.

import type { Readable } from 'node:stream';
import { TextPacker } from '#main/base/zip/text-packer.ts';
import type { NewZipEntry, StreamedData } from '#main/base/zip/zip-writer.ts';
import type { ContainerZipRequest, WorkspaceSource } from '#main/storage/workspace/container-zip.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { demand, QavV3ArchiveError, type QavV3DocumentManifest } from '../layout.ts';
import type { ProjectCollection } from '../primitives/fields.ts';
import type { RecordStream } from '../primitives/records.ts';
import { planArraySegments, type SegmentDescriptor } from '../primitives/segments.ts';
import type { Spool } from '../primitives/spool.ts';
import type { SpooledSegment } from '../primitives/streamed-segments.ts';
import type { QavV3SecureReader } from '../reader.ts';
import { BucketPacker } from './bucket-packer.ts';

export interface EntrySource {
  openEntryStream(name: string): Readable | Promise<Readable>;
}

/** The stored parts of one document. */
export interface StagedDocumentReader extends EntrySource {
  manifest: QavV3DocumentManifest;
}

export interface ReviewEntitySource {
  entityCount: number;
  entities: RecordStream<unknown>;
}

export interface QavV3WriteRequest extends Pick<ContainerZipRequest, 'dek' | 'keySlots'> {
  filePath: string;
  appVersion: string;
  /** May not change until the save has ended. */
  snapshot: WorkspaceSnapshotV2;
  /** By document id. */
  sources: Readonly<Record<string, WorkspaceSource>>;
  /** Runs when the new file has been read back: the moment to close a reader of the old one. */
  beforeReplace?: () => void | Promise<void>;
  /**
   * The rest is for callers outside the application, which leave parts of the snapshot in the previous file
   * (`markers.ts`) or edit lists elsewhere. Here by document id: findings that are kept outside the snapshot.
   */
  reviewEntitySources?: Readonly<Record<string, ReviewEntitySource>>;
  projectCollectionSources?: Partial<Record<ProjectCollection, RecordStream<unknown>>>;
  /** The previous file. It stays open until `beforeReplace`, as do the readers below. */
  fallbackReader?: QavV3SecureReader;
  fallbackDocumentReaders?: Readonly<Record<string, StagedDocumentReader>>;
}

export class ArchivePlan {
  readonly entries: NewZipEntry[] = [];
  readonly request: QavV3WriteRequest;
  readonly spool: Spool;
  readonly buckets = new BucketPacker();
  readonly #packer = new TextPacker();

  constructor(request: QavV3WriteRequest, spool: Spool) {
    this.request = request;
    this.spool = spool;
  }

  add(name: string, size: number, open: StreamedData['open'], isCompressed = true): void {
    this.entries.push({ name, data: { size, open }, isCompressed });
  }

  /** Answers its segments as the manifest has them. */
  async addList(list: unknown, entryPrefix: string, label: string): Promise<SegmentDescriptor[]> {
    const segments = await planArraySegments(list, entryPrefix, label, this.#packer);
    return segments.map(({ data, ...descriptor }) => {
      this.entries.push({ name: descriptor.entry, data });
      return descriptor;
    });
  }

  addSpooled(segments: readonly SpooledSegment[]): SegmentDescriptor[] {
    return segments.map(({ open, ...descriptor }) => {
      this.add(descriptor.entry, descriptor.uncompressedBytes, open);
      return descriptor;
    });
  }

  copy(from: EntrySource, name: string, size: number): void {
    this.add(name, size, () => from.openEntryStream(name));
  }

  copySegments(from: EntrySource, segments: readonly SegmentDescriptor[] = []): SegmentDescriptor[] {
    for (const { entry, uncompressedBytes } of segments) this.copy(from, entry, uncompressedBytes);
    return [...segments];
  }
}

export function encodeJsonEntry(value: unknown, limit: number, label: string): Buffer {
  let text: string | undefined;
  try {
    text = JSON.stringify(value);
  } catch (cause) {
    throw new QavV3ArchiveError('QAV_V3_JSON_INVALID', `${label} 无法序列化`, { cause });
  }
  demand(text !== undefined, 'QAV_V3_JSON_INVALID', `${label} 不能是 undefined`);
  demand(
    Buffer.byteLength(text) <= limit,
    'QAV_V3_BASE_STATE_TOO_LARGE',
    `${label} 的非集合状态超过安全上限`,
  );
  return Buffer.from(text);
}

/** A document may be called "constructor". */
export function ownMember<Value>(
  record: Readonly<Record<string, Value>> | undefined,
  id: string,
): Value | undefined {
  return record && Object.hasOwn(record, id) ? record[id] : undefined;
}
