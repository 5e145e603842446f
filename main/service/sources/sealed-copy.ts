// A private copy of a document, so that review and export go on when the user moves or changes the original. Its key
// is nowhere on the disk: what a crash leaves of the copy is noise.
import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import { createReadStream, createWriteStream, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { asDataFolderError, inDataFolder } from '#main/base/data-folder.ts';
import { getSafeTempDir } from '#main/base/paths.ts';
import { makeWorkFolder, removeWorkFolder } from '#main/base/work-folders.ts';

/** Can be read from any place. */
const CIPHER = 'aes-256-ctr';
const BLOCK_BYTES = 16;
const PIECE = { highWaterMark: 1024 * 1024 };

/** Each copy has a key of its own, so counting from 0 never repeats. */
function counterAt(block: number): Buffer {
  const counter = Buffer.alloc(BLOCK_BYTES);
  counter.writeBigUInt64BE(BigInt(block), BLOCK_BYTES / 2);
  return counter;
}

export class SealedCopy {
  readonly path: string;
  size = 0;
  sha256 = '';
  readonly #key = randomBytes(32);

  private constructor(path: string) {
    this.path = path;
  }

  static async of(source: string | Readable, parent = getSafeTempDir()): Promise<SealedCopy> {
    const folder = await inDataFolder(() => makeWorkFolder(parent), parent);
    const copy = new SealedCopy(join(folder, 'source'));
    try {
      await copy.#fill(typeof source === 'string' ? createReadStream(source, PIECE) : source);
      return copy;
    } catch (error) {
      await copy.close();
      // The document may lie in the same folder, and itself be what can't be read.
      const isOfDocument = (error as NodeJS.ErrnoException).path === source;
      throw isOfDocument ? error : asDataFolderError(error, parent);
    }
  }

  async #fill(source: Readable): Promise<void> {
    const hash = createHash('sha256');
    source.on('data', (piece) => {
      hash.update(piece);
      this.size += piece.length;
    });
    const cipher = createCipheriv(CIPHER, this.#key, counterAt(0));
    await pipeline(source, cipher, createWriteStream(this.path, { flags: 'wx' }));
    this.sha256 = hash.digest('hex');
  }

  /** A clean-up program may have taken it, or a part of it. */
  isThere(): boolean {
    return statSync(this.path, { throwIfNoEntry: false })?.size === this.size;
  }

  openReadStream(offset = 0, length = this.size - offset): Readable {
    if (length === 0) return Readable.from([]);
    const decipher = createDecipheriv(CIPHER, this.#key, counterAt(Math.floor(offset / BLOCK_BYTES)));
    decipher.update(Buffer.alloc(offset % BLOCK_BYTES));
    const file = createReadStream(this.path, { ...PIECE, start: offset, end: offset + length - 1 });
    // Whoever reads the stream gets its error.
    pipeline(file, decipher).catch(() => undefined);
    return decipher;
  }

  readRange(offset: number, length: number): Promise<Buffer> {
    return buffer(this.openReadStream(offset, length));
  }

  async close(): Promise<void> {
    await removeWorkFolder(dirname(this.path));
  }
}
