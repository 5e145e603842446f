import { promisify } from 'node:util';
import { inflateRaw } from 'node:zlib';
import { withZlib } from '#main/base/ending-threads.ts';
import { LEFT_OPEN } from '#main/base/zip/text-packer.ts';
import type { NewZipEntry } from '#main/base/zip/zip-writer.ts';

const NEWLINE = 0x0a;

const inflateInBackground = promisify(inflateRaw);

/** As it stands in the file, without its newline. */
export interface RecordBytes {
  block: Buffer;
  start: number;
  end: number;
}

/**
 * The records of a list that was just planned, as bytes. In columns: an object for each of some hundred thousand records
 * would keep the garbage collector busy.
 */
export class PlannedList {
  readonly #blocks: Buffer[] = [];
  readonly #starts: number[] = [];
  readonly #ends: number[] = [];

  get length(): number {
    return this.#blocks.length;
  }

  at(place: number): RecordBytes {
    return { block: this.#blocks[place], start: this.#starts[place], end: this.#ends[place] };
  }

  /** Answers each record as it adds it. */
  *add(segment: Buffer): Generator<unknown> {
    for (let start = 0; start < segment.length; ) {
      const end = segment.indexOf(NEWLINE, start);
      this.#blocks.push(segment);
      this.#starts.push(start);
      this.#ends.push(end);
      yield JSON.parse(segment.toString('utf8', start, end));
      start = end + 1;
    }
  }
}

export async function bytesOf(entry: NewZipEntry | undefined): Promise<Buffer> {
  const data = entry?.data ?? '';
  if (typeof data === 'string' || data instanceof Uint8Array) return Buffer.from(data);
  if ('blocks' in data) {
    const packed = Buffer.concat(await data.blocks);
    // In one piece, and zlib takes no fewer bytes than that.
    return withZlib(() => inflateInBackground(packed, { ...LEFT_OPEN, chunkSize: data.length + 64 }));
  }
  const blocks: Uint8Array[] = [];
  for await (const block of await data.open()) blocks.push(block);
  return Buffer.concat(blocks);
}
