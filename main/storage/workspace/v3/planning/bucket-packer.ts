import { randomUUID } from 'node:crypto';
import { constants, crc32 } from 'node:zlib';
import { turnTaker } from '#main/base/long-work.ts';
import { sha256 } from '#main/base/sha256.ts';
import { type DeflatedData, deflateWhole, LEFT_OPEN } from '#main/base/zip/text-packer.ts';
import { type BucketDescriptor, MAX_BUCKET_RECORDS } from '#main/storage/disk-index/manifest.ts';
import { V3_LIMITS } from '../primitives/limits.ts';
import { demand } from '../primitives/segment-error.ts';
import type { RecordBytes } from './planned-list.ts';

const BUCKET_BYTES = 512 * 1024;
/** Node.js has as many threads that deflate. */
const MOST_BUFFERS = 4;
/** To encode short texts one by one would take longer. */
const TEXT_CHARACTERS = 8 * 1024;
const MOST_BYTES_PER_CHARACTER = 3;
/** What stands in a bucket stands in the list too: to pack it well would take longer than all the rest. */
const LIGHTLY = {
  ...LEFT_OPEN,
  level: constants.Z_BEST_SPEED,
  memLevel: constants.Z_MAX_MEMLEVEL,
  chunkSize: 256 * 1024,
};

export interface BucketLine {
  namespace: string;
  key: string;
  /** In JSON. */
  value: string | { before: string; record: RecordBytes; after: string };
}

export interface PackedBucket extends BucketDescriptor {
  data: DeflatedData;
}

/** One for each save: all buckets go through the same memory, one after the other. */
export class BucketPacker {
  readonly letOthersIn = turnTaker();
  /** Each comes back when its bytes are packed. */
  readonly #buffers: Promise<Buffer>[] = [];

  /** `lines` are in the order of an index. */
  async pack(lines: Iterable<BucketLine>, hashOf: (key: string) => string): Promise<PackedBucket[]> {
    const buckets: PackedBucket[] = [];
    let buffer: Buffer = Buffer.alloc(0);
    let [filled, count, text] = [0, 0, ''];
    let first: BucketLine | undefined;
    let last: BucketLine | undefined;
    const sortKeyOf = ({ namespace, key }: BucketLine) => `${namespace}|${hashOf(key)}`;
    const writeText = () => {
      filled += buffer.write(text, filled);
      text = '';
    };
    const close = () => {
      if (!first || !last) return;
      writeText();
      const bytes = buffer.subarray(0, filled);
      const blocks = deflateWhole(bytes, LIGHTLY).then((packed) => [Buffer.from(packed)]);
      this.#giveBack(buffer, blocks);
      buckets.push({
        name: `${randomUUID()}.bin`,
        first: sortKeyOf(first),
        last: sortKeyOf(last),
        count,
        bytes: filled,
        sha256: sha256(bytes),
        data: { length: filled, crc: crc32(bytes), blocks },
      });
      [filled, count, first] = [0, 0, undefined];
    };
    for (const line of lines) {
      const { namespace, key, value } = line;
      const { before, record, after } = typeof value === 'string' ? { before: value, after: '' } : value;
      const start = `{"namespace":"${namespace}","key":${JSON.stringify(key)},"value":${before}`;
      const recordBytes = record ? record.end - record.start : 0;
      const textLength = text.length + start.length + after.length + 2;
      const needed = recordBytes + textLength * MOST_BYTES_PER_CHARACTER;
      if (filled + needed > BUCKET_BYTES || count === MAX_BUCKET_RECORDS) close();
      if (!first) {
        buffer = await this.#bufferFor(needed);
        first = line;
      }
      last = line;
      count += 1;
      text += start;
      if (record) {
        writeText();
        filled += record.block.copy(buffer, filled, record.start, record.end);
      }
      text += `${after}}\n`;
      if (text.length > TEXT_CHARACTERS) writeText();
      const pause = this.letOthersIn();
      if (pause) await pause;
    }
    close();
    demand(
      buckets.every(({ bytes }) => bytes <= V3_LIMITS.maxLineBytes),
      'QAV_V3_ITEM_TOO_LARGE',
      '查询索引单条记录超过安全上限',
    );
    // Here, where a failure costs no more than the index.
    for (const { data } of buckets) await data.blocks;
    return buckets;
  }

  async #bufferFor(bytes: number): Promise<Buffer> {
    if (bytes > BUCKET_BYTES) return Buffer.allocUnsafe(bytes);
    const free = this.#buffers.length < MOST_BUFFERS ? undefined : this.#buffers.shift();
    return free ?? Buffer.allocUnsafe(BUCKET_BYTES);
  }

  #giveBack(buffer: Buffer, packing: Promise<unknown>): void {
    const giveBack = () => buffer;
    const packed = packing.then(giveBack, giveBack);
    if (buffer.length === BUCKET_BYTES) this.#buffers.push(packed);
  }
}
