// Packs texts for an archive while they are made: whole, they would take many times the memory.
import { promisify } from 'node:util';
import { constants, crc32, deflateRaw, deflateRawSync, type ZlibOptions } from 'node:zlib';
import { withZlib } from '../ending-threads.ts';
import { turnTaker } from '../long-work.ts';

/** Ends the data on a byte without closing it, so that blocks can be added. */
export const LEFT_OPEN = { finishFlush: constants.Z_SYNC_FLUSH };
/** Below this, handing the work to another thread takes longer than doing it. */
export const DEFLATED_AT_ONCE_BYTES = 32 * 1024;
/** To encode short texts one by one would take longer; a text of double the length, too. */
const TEXT_CHARACTERS = 32 * 1024;
const MOST_BYTES_PER_CHARACTER = 3;
const BUFFER_BYTES = 1024 * 1024;
/** Node.js has as many threads that deflate. */
const MOST_BUFFERS = 4;

const deflateInBackground = promisify(deflateRaw);

export async function deflateWhole(data: Uint8Array, options: ZlibOptions): Promise<Uint8Array> {
  return withZlib(() =>
    data.length < DEFLATED_AT_ONCE_BYTES ? deflateRawSync(data, options) : deflateInBackground(data, options),
  );
}

export interface DeflatedData {
  /** Before it was packed. */
  length: number;
  crc: number;
  /** Left open. The last may still be in the making. */
  blocks: Promise<Uint8Array[]>;
}

/** One for each archive: its texts go through the same memory, one after the other. */
export class TextPacker {
  readonly #letOthersIn = turnTaker();
  /** Each comes back when its bytes are packed. */
  readonly #buffers: Promise<Buffer>[] = [];

  /** `see` gets the bytes of all parts that were taken, in UTF-8 and for as long as it runs, before the next is asked for. */
  async pack(parts: Iterable<string>, see?: (bytes: Uint8Array) => void): Promise<DeflatedData> {
    const blocks: Promise<Uint8Array>[] = [];
    let [length, crc] = [0, 0];
    let buffer: Buffer = Buffer.alloc(0);
    let filled = 0;
    const packBuffer = (): void => {
      if (filled === 0) return;
      const bytes = buffer.subarray(0, filled);
      length += filled;
      crc = crc32(bytes, crc);
      blocks.push(this.#deflate(bytes, buffer));
      filled = 0;
    };
    for (const text of joined(parts)) {
      const needed = text.length * MOST_BYTES_PER_CHARACTER;
      if (filled + needed > buffer.length) {
        packBuffer();
        buffer = await this.#bufferFor(needed);
      }
      const written = buffer.write(text, filled);
      see?.(buffer.subarray(filled, filled + written));
      filled += written;
      await this.#letOthersIn();
    }
    packBuffer();
    const all = Promise.all(blocks);
    // Whoever writes the archive hears of a failure, unless the save has failed before.
    all.catch(() => undefined);
    return { length, crc, blocks: all };
  }

  #deflate(bytes: Buffer, buffer: Buffer): Promise<Uint8Array> {
    // A copy, since zlib gives even the shortest result 16 KB of memory, and there may be thousands.
    const packing = deflateWhole(bytes, LEFT_OPEN).then((packed) => Buffer.from(packed));
    const giveBack = () => buffer;
    if (buffer.length === BUFFER_BYTES) this.#buffers.push(packing.then(giveBack, giveBack));
    return packing;
  }

  async #bufferFor(bytes: number): Promise<Buffer> {
    if (bytes < TEXT_CHARACTERS || bytes > BUFFER_BYTES) return Buffer.allocUnsafe(bytes);
    const free = this.#buffers.length < MOST_BUFFERS ? undefined : this.#buffers.shift();
    return free ?? Buffer.allocUnsafe(BUFFER_BYTES);
  }
}

function* joined(parts: Iterable<string>): Generator<string> {
  let text = '';
  for (const part of parts) {
    text += part;
    if (text.length < TEXT_CHARACTERS) continue;
    yield text;
    text = '';
  }
  if (text) yield text;
}
