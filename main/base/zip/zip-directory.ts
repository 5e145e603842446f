import { isUtf8 } from 'node:buffer';
import { ZipError } from './zip-error.ts';

export interface ZipEntry {
  /** With forward slashes; that of a folder ends in one. */
  name: string;
  /** Unpacked, in bytes. */
  size: number;
  packedSize: number;
  isCompressed: boolean;
  modified: Date;
  headerOffset: number;
}

export interface ZipLimits {
  maxEntries?: number;
  /** Unpacked, as is the total. */
  maxEntryBytes?: number;
  maxTotalBytes?: number;
  /** Of unpacked to packed size, for each entry. */
  maxRatio?: number;
  /** A stricter rule for names: it sees each as written, before any other test, and throws to refuse it. */
  checkName?(name: string): void;
  /** Takes the entries that can't be read, by name, and leaves them out. Without it the first one ends the archive. */
  faults?: Map<string, ZipError>;
}

// Far more than any real document, and less than what fills the memory.
const DEFAULT_MAX_ENTRIES = 20_000;
const DEFAULT_MAX_BYTES = 1024 ** 3;
const MAX_DIRECTORY_BYTES = 128 * 1024 ** 2;

const END = { signature: Buffer.from('PK\x05\x06', 'latin1'), size: 22 };
const LOCATOR_64 = { signature: 0x07064b50, size: 20 };
const END_64 = { signature: 0x06064b50, size: 56 };
const RECORD = { signature: 0x02014b50, size: 46 };
export const LOCAL_HEADER = { signature: 0x04034b50, size: 30 };
/** How much of an archive's end holds its closing records, with the longest comment. */
export const TAIL_BYTES = END_64.size + LOCATOR_64.size + END.size + 0xffff;

const STORED = 0;
const DEFLATED = 8;
const ENCRYPTION_FLAGS = 0x41;
const ZIP64_FIELD = 1;
const IN_ZIP64_FIELD = 0xffffffff;

/** /etc/passwd, C:/a, a/../../b */
export const LEAVES_THE_ARCHIVE = /^\/|^[A-Za-z]:|(?:^|\/)\.\.(?:\/|$)|\0/;

export interface DirectoryPlace {
  start: number;
  length: number;
  entryCount: number;
}

/** `tail` is the last `TAIL_BYTES` of the archive, or all of a shorter one. */
export function locateDirectory(tail: Buffer, archiveSize: number, limits: ZipLimits): DirectoryPlace {
  const tailStart = archiveSize - tail.length;
  let end = tail.length < END.size ? -1 : tail.lastIndexOf(END.signature, tail.length - END.size);
  if (end < 0) throw new ZipError('ZIP_DAMAGED');
  let entryCount = tail.readUInt16LE(end + 10);
  let start = tail.readUInt32LE(end + 16);

  const locator = end - LOCATOR_64.size;
  if (locator >= 0 && tail.readUInt32LE(locator) === LOCATOR_64.signature) {
    end = readSize64(tail, locator + 8) - tailStart;
    if (end < 0 || end + END_64.size > locator || tail.readUInt32LE(end) !== END_64.signature) {
      throw new ZipError('ZIP_DAMAGED');
    }
    entryCount = readSize64(tail, end + 32);
    start = readSize64(tail, end + 48);
  }
  if (entryCount > (limits.maxEntries ?? DEFAULT_MAX_ENTRIES)) throw new ZipError('ZIP_TOO_MANY_ENTRIES');
  const length = tailStart + end - start;
  if (length < 0 || length > MAX_DIRECTORY_BYTES) throw new ZipError('ZIP_DAMAGED');
  return { start, length, entryCount };
}

/** The entries by name, in archive order. */
export function readDirectory(
  directory: Buffer,
  entryCount: number,
  limits: ZipLimits,
): Map<string, ZipEntry> {
  const { maxTotalBytes = DEFAULT_MAX_BYTES, maxEntryBytes = maxTotalBytes, maxRatio } = limits;
  const entries = new Map<string, ZipEntry>();
  let total = 0;
  for (let index = 0, offset = 0; index < entryCount; index++) {
    const record = recordAt(directory, offset);
    offset += record.length;
    try {
      const entry = readEntry(record, limits);
      const { name, size, packedSize } = entry;
      // Programs differ in which of two they show. A folder holds nothing, so its repetition does no harm.
      if (entries.has(name) && !name.endsWith('/')) throw new ZipError('ZIP_DUPLICATE_NAME', name);
      if (maxRatio && size > packedSize * maxRatio) throw new ZipError('ZIP_RATIO_EXCEEDED', name);
      total += size;
      if (size > maxEntryBytes || total > maxTotalBytes) throw new ZipError('ZIP_TOO_LARGE', name);
      if (!entry.isCompressed && size !== packedSize) throw new ZipError('ZIP_DAMAGED', name);
      entries.set(name, entry);
    } catch (error) {
      if (!(error instanceof ZipError) || error.code === 'ZIP_TOO_LARGE' || !limits.faults) throw error;
      limits.faults.set(error.entryName ?? '', error);
    }
  }
  for (const name of limits.faults?.keys() ?? []) entries.delete(name);
  return entries;
}

/** Where the packed bytes of an entry begin; `header` is what stands at its `headerOffset`. */
export function locateData(entry: ZipEntry, header: Buffer, archiveSize: number): number {
  if (header.length === LOCAL_HEADER.size && header.readUInt32LE(0) === LOCAL_HEADER.signature) {
    const start = entry.headerOffset + LOCAL_HEADER.size + header.readUInt16LE(26) + header.readUInt16LE(28);
    if (start + entry.packedSize <= archiveSize) return start;
  }
  throw new ZipError('ZIP_DAMAGED', entry.name);
}

function recordAt(directory: Buffer, offset: number): Buffer {
  const rest = directory.subarray(offset);
  if (rest.length >= RECORD.size && rest.readUInt32LE(0) === RECORD.signature) {
    const length = RECORD.size + rest.readUInt16LE(28) + rest.readUInt16LE(30) + rest.readUInt16LE(32);
    if (length <= rest.length) return rest.subarray(0, length);
  }
  throw new ZipError('ZIP_DAMAGED');
}

function readEntry(record: Buffer, { checkName }: ZipLimits): ZipEntry {
  const nameEnd = RECORD.size + record.readUInt16LE(28);
  const nameBytes = record.subarray(RECORD.size, nameEnd);
  // Many programs write UTF-8 without setting the flag for it.
  const writtenName = nameBytes.toString(isUtf8(nameBytes) ? 'utf8' : 'latin1');
  checkName?.(writtenName);
  const name = writtenName.replaceAll('\\', '/');
  if (name === '' || LEAVES_THE_ARCHIVE.test(name)) throw new ZipError('ZIP_UNSAFE_NAME', name);
  if (record.readUInt16LE(8) & ENCRYPTION_FLAGS) throw new ZipError('ZIP_ENCRYPTED', name);
  const method = record.readUInt16LE(10);
  if (method !== STORED && method !== DEFLATED)
    throw new ZipError('ZIP_UNSUPPORTED_METHOD', name, { cause: { method } });

  // The ZIP64 field holds those of the three numbers that didn't fit, in this order.
  let wide = findZip64Field(record.subarray(nameEnd, nameEnd + record.readUInt16LE(30)));
  const [size, packedSize, headerOffset] = [24, 20, 42].map((offset) => {
    const narrow = record.readUInt32LE(offset);
    if (narrow !== IN_ZIP64_FIELD || !wide) return narrow;
    const value = readSize64(wide, 0);
    wide = wide.subarray(8);
    return value;
  });
  const modified = dateOf(record.readUInt16LE(14), record.readUInt16LE(12));
  return { name, size, packedSize, isCompressed: method === DEFLATED, modified, headerOffset };
}

function findZip64Field(fields: Buffer): Buffer | undefined {
  for (let offset = 0; offset + 4 <= fields.length; ) {
    const end = offset + 4 + fields.readUInt16LE(offset + 2);
    if (fields.readUInt16LE(offset) === ZIP64_FIELD) return fields.subarray(offset + 4, end);
    offset = end;
  }
  return undefined;
}

function readSize64(data: Buffer, offset: number): number {
  const value = offset + 8 <= data.length ? Number(data.readBigUInt64LE(offset)) : Number.NaN;
  if (!Number.isSafeInteger(value)) throw new ZipError('ZIP_DAMAGED');
  return value;
}

/** Local time, packed into bit fields: years from 1980, and seconds in steps of two. */
function dateOf(date: number, time: number): Date {
  const [year, month, day] = [1980 + (date >> 9), (date >> 5) & 15, date & 31];
  return new Date(year, month - 1, day, time >> 11, (time >> 5) & 63, (time & 31) * 2);
}
