import { inflateRawSync } from 'node:zlib';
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

/** Of zlib. */
const LEAST_CHUNK_BYTES = 64;
/** How many times its packed length deflated data can have at most. */
const MOST_INFLATED = 1032;

export interface MemoryZip {
  /** By name, in archive order. */
  entries: ReadonlyMap<string, ZipEntry>;
  /** The caller may change the bytes; those of the archive stay as they are. */
  read(entry: ZipEntry): Buffer;
}

/** Entries are unpacked as they are asked for. */
export function openZip(bytes: Uint8Array, limits: ZipLimits = {}): MemoryZip {
  const archive = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const range = (start: number, length: number) => archive.subarray(start, start + length);
  const { start, length, entryCount } = locateDirectory(
    archive.subarray(-TAIL_BYTES),
    archive.length,
    limits,
  );
  return {
    entries: readDirectory(range(start, length), entryCount, limits),
    read(entry) {
      const dataStart = locateData(entry, range(entry.headerOffset, LOCAL_HEADER.size), archive.length);
      const packed = range(dataStart, entry.packedSize);
      const data = entry.isCompressed && packed.length > 0 ? inflate(packed, entry) : Buffer.from(packed);
      if (data.length !== entry.size) throw new ZipError('ZIP_DAMAGED', entry.name);
      return data;
    },
  };
}

function inflate(packed: Buffer, { name, size }: ZipEntry): Buffer {
  // In one piece, or zlib joins pieces of 16 KB. The byte to spare tells it that nothing follows. No more than
  // these bytes can hold, since a directory may claim any size.
  const chunkSize = Math.max(LEAST_CHUNK_BYTES, Math.min(size, packed.length * MOST_INFLATED) + 1);
  try {
    return withZlib(() => inflateRawSync(packed, { maxOutputLength: Math.max(1, size), chunkSize }));
  } catch (cause) {
    throw new ZipError('ZIP_DAMAGED', name, { cause });
  }
}
