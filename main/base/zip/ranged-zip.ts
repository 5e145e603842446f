import { open } from 'node:fs/promises';
import { pipeline, Readable } from 'node:stream';
import { createInflateRaw, inflateRawSync } from 'node:zlib';
import { codeOf } from '#shared/errors.ts';
import { withZlib } from '../ending-threads.ts';
import {
  LOCAL_HEADER,
  locateData,
  locateDirectory,
  readDirectory,
  TAIL_BYTES,
  type ZipEntry,
  type ZipLimits,
} from './zip-directory.ts';
import { ZipError } from './zip-error.ts';

const FILE_CHUNK_BYTES = 64 * 1024;
/** Below this, handing the work to another thread takes longer than doing it. */
const INFLATED_AT_ONCE_BYTES = 32 * 1024;

/** Bytes that can be read from any place. Its own errors reach the caller unchanged. */
export interface ByteSource {
  size: number;
  /** Never asked for an empty range, nor for one beyond `size`. */
  read(start: number, length: number): AsyncIterable<Uint8Array>;
}

/** Several streams may be open at a time; one that isn't read touches nothing. */
export interface RangedZip {
  /** By name, in archive order. */
  entries: ReadonlyMap<string, ZipEntry>;
  /** The unpacked bytes. Fails before it gives more than the entry declares. */
  stream(entry: ZipEntry): Readable;
  /** A piece of an entry that isn't compressed. */
  streamRange(entry: ZipEntry, start: number, length: number): Readable;
}

export async function openRangedZip(source: ByteSource, limits: ZipLimits = {}): Promise<RangedZip> {
  const tail = await readWhole(source, Math.max(0, source.size - TAIL_BYTES), TAIL_BYTES);
  const { start, length, entryCount } = locateDirectory(tail, source.size, limits);
  const asStream = (chunks: AsyncIterable<Uint8Array>) => Readable.from(chunks, { objectMode: false });
  return {
    entries: readDirectory(await readWhole(source, start, length), entryCount, limits),
    stream(entry) {
      const packed = readPacked(source, entry, 0, entry.packedSize);
      const isPacked = entry.isCompressed && entry.packedSize > 0;
      return asStream(exactly(entry.size, entry, isPacked ? inflate(packed, entry) : packed));
    },
    streamRange(entry, from, count) {
      const isInside = [from, count, entry.size - from - count].every((n) => Number.isInteger(n) && n >= 0);
      if (entry.isCompressed || !isInside) throw new RangeError('Not a range of a stored entry');
      return asStream(exactly(count, entry, readPacked(source, entry, from, count)));
    },
  };
}

/** For an entry whose declared size the caller has found small enough. */
export async function readZipEntry(zip: RangedZip, entry: ZipEntry): Promise<Buffer> {
  return Buffer.concat(await zip.stream(entry).toArray());
}

/** The file stays open until `use` has finished. */
export async function withZipFile<Result>(
  path: string,
  limits: ZipLimits,
  use: (zip: RangedZip) => Promise<Result>,
): Promise<Result> {
  const file = await open(path);
  async function* read(start: number, length: number): AsyncGenerator<Uint8Array> {
    for (let done = 0; done < length; ) {
      const chunk = Buffer.alloc(Math.min(FILE_CHUNK_BYTES, length - done));
      const { bytesRead } = await file.read(chunk, 0, chunk.length, start + done);
      if (bytesRead === 0) return;
      done += bytesRead;
      yield chunk.subarray(0, bytesRead);
    }
  }
  try {
    return await use(await openRangedZip({ size: (await file.stat()).size, read }, limits));
  } finally {
    await file.close();
  }
}

/** Shorter than asked for where the source ends. */
async function readWhole(source: ByteSource, start: number, length: number): Promise<Buffer> {
  const available = Math.min(length, source.size - start);
  const chunks: Uint8Array[] = [];
  if (available > 0) for await (const chunk of source.read(start, available)) chunks.push(chunk);
  return Buffer.concat(chunks);
}

async function* readPacked(source: ByteSource, entry: ZipEntry, start: number, length: number) {
  const header = await readWhole(source, entry.headerOffset, LOCAL_HEADER.size);
  const dataStart = locateData(entry, header, source.size);
  if (length > 0) yield* source.read(dataStart + start, length);
}

async function* inflate(packed: AsyncIterable<Uint8Array>, entry: ZipEntry): AsyncGenerator<Uint8Array> {
  try {
    if (Math.max(entry.size, entry.packedSize) < INFLATED_AT_ONCE_BYTES) {
      const whole = Buffer.concat(await Readable.from(packed).toArray());
      yield withZlib(() => inflateRawSync(whole, { maxOutputLength: entry.size + 1 }));
      return;
    }
    // A failure on either side ends the inflater with it, and so arrives here.
    yield* pipeline(
      Readable.from(packed, { objectMode: false }),
      withZlib(() => createInflateRaw({ chunkSize: FILE_CHUNK_BYTES })),
      () => {},
    );
  } catch (cause) {
    throw /^(?:Z_|ERR_BUFFER_TOO_LARGE$)/.test(codeOf(cause) ?? '')
      ? new ZipError('ZIP_DAMAGED', entry.name, { cause })
      : cause;
  }
}

async function* exactly(size: number, entry: ZipEntry, chunks: AsyncIterable<Uint8Array>) {
  let seen = 0;
  for await (const chunk of chunks) {
    seen += chunk.length;
    if (seen > size) break;
    yield chunk;
  }
  if (seen !== size) throw new ZipError('ZIP_DAMAGED', entry.name);
}
