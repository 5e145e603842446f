import { addAbortSignal, pipeline, Readable } from 'node:stream';
import { crc32, createDeflateRaw, deflateRawSync, type ZlibOptions } from 'node:zlib';
import { withZlib } from '../ending-threads.ts';
import { turnTaker } from '../long-work.ts';
import { DEFLATED_AT_ONCE_BYTES, type DeflatedData, deflateWhole, LEFT_OPEN } from './text-packer.ts';
import { LEAVES_THE_ARCHIVE } from './zip-directory.ts';
import { ZipError } from './zip-error.ts';
import {
  closingRecords,
  dataDescriptor,
  directoryRecord,
  localHeader,
  needsZip64,
  type WrittenEntry,
} from './zip-records.ts';

export interface NewZipEntry {
  /** That of a folder ends in a slash. */
  name: string;
  /** A text is written as UTF-8. */
  data: Uint8Array | string | StreamedData | DeflatedData;
  /** Deflated unless this is false. */
  isCompressed?: boolean;
  modified?: Date;
}

export interface StreamedData {
  /** When given, the archive fails if the stream has another length. */
  size?: number;
  /** Called when the writer reaches the entry. */
  open(): AsyncIterable<Uint8Array> | Promise<AsyncIterable<Uint8Array>>;
}

export interface ZipWriteOptions {
  /** Without it, ZIP64 records are written only where a number needs them; word processors dislike them. */
  forceZip64?: boolean;
  /** For readers that refuse a higher ratio: an entry that packs better is filled up with empty blocks. */
  maxRatio?: number;
}

const EMPTY_BLOCK = Buffer.of(0, 0, 0, 0xff, 0xff);
const LAST_BLOCK = Buffer.of(3, 0);

/**
 * The archive as a stream, packed entry by entry as it is read. It fails with the error of an entry's source;
 * destroying it ends the open source.
 */
export function writeZip(entries: Iterable<NewZipEntry>, options: ZipWriteOptions = {}): Readable {
  const givenUp = new AbortController();
  const bytes = archiveBytes(withSoundNames(entries), options, givenUp.signal);
  return new Readable({
    read() {
      bytes.next().then(
        ({ done, value }) => this.push(done ? null : value),
        (error) => this.destroy(error),
      );
    },
    destroy(error, done) {
      // Doesn't wait for the generator, which may itself be waiting for a source that has stalled.
      givenUp.abort();
      bytes.return(undefined).catch(() => undefined);
      done(error);
    },
  });
}

export async function packZip(entries: Iterable<NewZipEntry>, options?: ZipWriteOptions): Promise<Buffer> {
  return Buffer.concat(await writeZip(entries, options).toArray());
}

/** Never yields an empty piece, after which a stream wouldn't ask for more. */
async function* archiveBytes(
  entries: Iterable<NewZipEntry>,
  { forceZip64 = false, maxRatio }: ZipWriteOptions,
  signal: AbortSignal,
): AsyncGenerator<Uint8Array> {
  const letOthersIn = turnTaker();
  const directory: Buffer[] = [];
  let offset = 0;
  for (const { name, data, isCompressed = true, modified = new Date() } of entries) {
    const isFolder = name.endsWith('/');
    const content = isFolder ? Buffer.alloc(0) : typeof data === 'string' ? Buffer.from(data) : data;
    const isStreamed = 'open' in content;
    const entry: WrittenEntry = {
      name,
      modified,
      isCompressed: isCompressed && !isFolder,
      isStreamed,
      isZip64: forceZip64 || needsZip64((isStreamed ? content.size : content.length) ?? 0),
      headerOffset: offset,
      crc: 0,
      size: 0,
      packedSize: 0,
    };
    const pieces = isStreamed
      ? streamedEntry(entry, content, maxRatio, signal)
      : await wholeEntry(entry, content, maxRatio);
    for await (const piece of pieces) {
      offset += piece.length;
      if (piece.length > 0) yield piece;
    }
    directory.push(directoryRecord(entry));
    await letOthersIn();
  }
  const records = Buffer.concat(directory);
  yield Buffer.concat([records, closingRecords(directory.length, offset, records.length, forceZip64)]);
}

/** Fills in the entry's checksum and sizes, as `streamedEntry` does. */
async function wholeEntry(
  entry: WrittenEntry,
  data: Uint8Array | DeflatedData,
  maxRatio?: number,
): Promise<Uint8Array[]> {
  const isDeflated = 'blocks' in data;
  const isLeftOpen = isDeflated || (entry.isCompressed && maxRatio !== undefined);
  const blocks = isDeflated
    ? await data.blocks
    : [entry.isCompressed ? await deflateWhole(data, isLeftOpen ? LEFT_OPEN : {}) : data];
  const packed = isLeftOpen ? [...blocks, closingBlocks(data.length, lengthOf(blocks), maxRatio)] : blocks;
  entry.crc = isDeflated ? data.crc : checksumOf(data);
  entry.size = data.length;
  entry.packedSize = lengthOf(packed);
  const pieces = [localHeader(entry), ...packed];
  return entry.packedSize < DEFLATED_AT_ONCE_BYTES ? [Buffer.concat(pieces)] : pieces;
}

const lengthOf = (pieces: readonly Uint8Array[]) => pieces.reduce((sum, { length }) => sum + length, 0);

/** zlib answers no bytes without memory with another one. */
const checksumOf = (data: Uint8Array) => (data.length > 0 ? crc32(data) : 0);

async function* streamedEntry(
  entry: WrittenEntry,
  data: StreamedData,
  maxRatio: number | undefined,
  signal: AbortSignal,
): AsyncGenerator<Uint8Array> {
  yield localHeader(entry);
  const plain = measured(entry, data, signal);
  const packed = entry.isCompressed ? deflated(plain, data.size, maxRatio ? LEFT_OPEN : {}) : plain;
  for await (const piece of packed) {
    entry.packedSize += piece.length;
    yield piece;
  }
  if (entry.isCompressed && maxRatio) {
    const closing = closingBlocks(entry.size, entry.packedSize, maxRatio);
    entry.packedSize += closing.length;
    yield closing;
  }
  yield dataDescriptor(entry);
}

function deflated(plain: AsyncIterable<Uint8Array>, size: number | undefined, options: ZlibOptions) {
  async function* atOnce() {
    const whole = Buffer.concat(await Readable.from(plain).toArray());
    yield withZlib(() => deflateRawSync(whole, options));
  }
  if (size !== undefined && size < DEFLATED_AT_ONCE_BYTES) return atOnce();
  // A failure on either side ends the deflater with it, and so arrives at the reader.
  const deflater = withZlib(() => createDeflateRaw(options));
  return pipeline(plain, deflater, () => {});
}

async function* measured(entry: WrittenEntry, data: StreamedData, signal: AbortSignal) {
  const source = await data.open();
  if (source instanceof Readable) addAbortSignal(signal, source);
  for await (const given of source) {
    const chunk: Uint8Array = typeof given === 'string' ? Buffer.from(given) : given;
    // zlib answers an empty chunk without memory with the checksum of nothing.
    if (chunk.length === 0) continue;
    entry.size += chunk.length;
    if (entry.size > (data.size ?? Number.POSITIVE_INFINITY)) break;
    entry.crc = crc32(chunk, entry.crc);
    yield chunk;
  }
  if (entry.size !== (data.size ?? entry.size)) throw new ZipError('ZIP_SOURCE_CHANGED', entry.name);
}

function closingBlocks(size: number, packedSize: number, maxRatio = Number.POSITIVE_INFINITY): Buffer {
  const missing = Math.max(0, size / maxRatio - packedSize);
  const filling = Buffer.alloc(Math.ceil(missing / EMPTY_BLOCK.length) * EMPTY_BLOCK.length, EMPTY_BLOCK);
  return Buffer.concat([filling, LAST_BLOCK]);
}

/** Tested before the first source is opened. */
function withSoundNames(entries: Iterable<NewZipEntry>): Iterable<NewZipEntry> {
  const byName = new Map<string, NewZipEntry>();
  for (const entry of entries) {
    const name = entry.name.replaceAll('\\', '/');
    if (name === '' || LEAVES_THE_ARCHIVE.test(name)) throw new ZipError('ZIP_UNSAFE_NAME', name);
    if (byName.has(name)) throw new ZipError('ZIP_DUPLICATE_NAME', name);
    byName.set(name, { ...entry, name });
  }
  return byName.values();
}
