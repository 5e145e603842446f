// What a save is asked for, and the list of entries that its planning fills.

import { TextPacker } from '#main/base/zip/text-packer.ts';
import type { NewZipEntry, StreamedData } from '#main/base/zip/zip-writer.ts';
import type { ContainerZipRequest, WorkspaceSource } from '#main/storage/workspace/container-zip.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { demand, QavV3ArchiveError } from '../layout.ts';
import { planArraySegments, type SegmentDescriptor } from '../primitives/segments.ts';
import type { Spool } from '../primitives/spool.ts';

export interface QavV3WriteRequest extends Pick<ContainerZipRequest, 'dek' | 'keySlots'> {
  filePath: string;
  appVersion: string;
  /** May not change until the save has ended. */
  snapshot: WorkspaceSnapshotV2;
  /** By document id. */
  sources: Readonly<Record<string, WorkspaceSource>>;
  /** Runs when the new file has been read back: the moment to close a reader of the old one. */
  beforeReplace?: () => void | Promise<void>;
}

export class ArchivePlan {
  readonly entries: NewZipEntry[] = [];
  readonly request: QavV3WriteRequest;
  readonly spool: Spool;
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
