// The bytes that stand around the data of an archive's entries.

const ZIP64_LIMIT = 0xffffffff;
const ZIP64_ENTRY_LIMIT = 0xffff;
const VERSION = { plain: 20, zip64: 45 };
const MADE_ON_UNIX = 3 << 8;
const FLAGS = { sizesFollow: 0x8, utf8: 0x800 };
const MODES = { file: 0o100664, folder: 0o40775 };

export interface WrittenEntry {
  name: string;
  modified: Date;
  isCompressed: boolean;
  /** Checksum and sizes are known only after the data, and follow it. */
  isStreamed: boolean;
  isZip64: boolean;
  headerOffset: number;
  crc: number;
  size: number;
  packedSize: number;
}

type Field = [bytes: 2 | 4 | 8, value: number];

/**
 * The limit itself counts as too large, since a field full of ones sends the reader to the ZIP64
 * numbers: 4294967294 still fits, 4294967295 doesn't.
 */
export function needsZip64(...numbers: number[]): boolean {
  return numbers.some((number) => number >= ZIP64_LIMIT);
}

/**
 * Takes the entry as it stands at the call: a whole entry must have its checksum and sizes by
 * then, while a streamed one still carries zeros.
 */
export function localHeader(entry: WrittenEntry): Buffer {
  const name = Buffer.from(entry.name);
  const extra = zip64Field(entry.isZip64 ? [entry.size, entry.packedSize] : []);
  const fields = pack([4, 0x04034b50], ...commonFields(entry, entry.isZip64, name, extra));
  return Buffer.concat([fields, name, extra]);
}

export function dataDescriptor({ isZip64, crc, size, packedSize }: WrittenEntry): Buffer {
  const width = isZip64 || needsZip64(size, packedSize) ? 8 : 4;
  return pack([4, 0x08074b50], [4, crc], [width, packedSize], [width, size]);
}

export function directoryRecord(entry: WrittenEntry): Buffer {
  // The ZIP64 field has no labels for its numbers, so their order is fixed. A small entry that
  // begins past 4 GiB needs the field for its offset alone.
  const numbers = [entry.size, entry.packedSize, entry.headerOffset];
  const isZip64 = entry.isZip64 || needsZip64(...numbers);
  const name = Buffer.from(entry.name);
  const extra = zip64Field(isZip64 ? numbers : []);
  // The mode is multiplied into the upper half, as 0o100664 shifted by 16 bits would turn
  // negative, which an unsigned field refuses.
  const fields = pack(
    [4, 0x02014b50],
    [2, MADE_ON_UNIX | VERSION.zip64],
    ...commonFields(entry, isZip64, name, extra),
    // No comment, the first disk, no internal attributes.
    [2, 0],
    [2, 0],
    [2, 0],
    [4, (entry.name.endsWith('/') ? MODES.folder : MODES.file) * 0x10000],
    [4, isZip64 ? ZIP64_LIMIT : entry.headerOffset],
  );
  return Buffer.concat([fields, name, extra]);
}

/** What follows a directory of `count` records that begins at `start`. */
export function closingRecords(count: number, start: number, length: number, forceZip64: boolean): Buffer {
  const isZip64 = forceZip64 || count >= ZIP64_ENTRY_LIMIT || needsZip64(start, length);
  const shortCount = Math.min(count, ZIP64_ENTRY_LIMIT);
  const end = pack(
    [4, 0x06054b50],
    [4, 0],
    [2, shortCount],
    [2, shortCount],
    [4, Math.min(length, ZIP64_LIMIT)],
    [4, isZip64 ? ZIP64_LIMIT : start],
    [2, 0],
  );
  if (!isZip64) return end;
  // 44 counts the bytes after the length field itself: 2 + 2 + 8 + 4 × 8.
  const end64 = pack(
    [4, 0x06064b50],
    [8, 44],
    [2, MADE_ON_UNIX | VERSION.zip64],
    [2, VERSION.zip64],
    [8, 0],
    [8, count],
    [8, count],
    [8, length],
    [8, start],
  );
  // The locator points at the ZIP64 record, which begins where the directory ends: with a start of
  // 1000 and a length of 200, at 1200. The short end record stays last, where readers look for it.
  return Buffer.concat([end64, pack([4, 0x07064b50], [4, 0], [8, start + length], [4, 1]), end]);
}

function commonFields(entry: WrittenEntry, isZip64: boolean, name: Buffer, extra: Buffer): Field[] {
  return [
    [2, isZip64 ? VERSION.zip64 : VERSION.plain],
    [2, FLAGS.utf8 | (entry.isStreamed ? FLAGS.sizesFollow : 0)],
    [2, entry.isCompressed ? 8 : 0],
    [4, packedDate(entry.modified)],
    [4, entry.crc],
    [4, isZip64 ? ZIP64_LIMIT : entry.packedSize],
    [4, isZip64 ? ZIP64_LIMIT : entry.size],
    [2, name.length],
    [2, extra.length],
  ];
}

function zip64Field(numbers: number[]): Buffer {
  if (numbers.length === 0) return Buffer.alloc(0);
  return pack([2, 1], [2, numbers.length * 8], ...numbers.map((number): Field => [8, number]));
}

/** Local time in steps of two seconds; the field knows the years 1980 to 2107. */
function packedDate(date: Date): number {
  const year = date.getFullYear() - 1980;
  // Written as a negation so that an invalid date, whose year is NaN, also lands here and becomes
  // 1980. The replacement is in range, so the call repeats just once.
  if (!(year >= 0 && year < 128)) return packedDate(new Date(year > 0 ? 2107 : 1980, 0, 1));
  const day = (year << 9) | ((date.getMonth() + 1) << 5) | date.getDate();
  // From 2044 on the day takes up the 16th bit, and shifting it further would give a negative
  // number.
  return day * 0x10000 + ((date.getHours() << 11) | (date.getMinutes() << 5) | (date.getSeconds() >> 1));
}

/**
 * The fields fill the buffer without a gap, so it needn't be zeroed first. writeUIntLE takes at
 * most six bytes, hence the BigInt for eight.
 */
function pack(...fields: Field[]): Buffer {
  const packed = Buffer.allocUnsafe(fields.reduce((sum, [bytes]) => sum + bytes, 0));
  let offset = 0;
  for (const [bytes, value] of fields) {
    offset =
      bytes === 8 ? packed.writeBigUInt64LE(BigInt(value), offset) : packed.writeUIntLE(value, offset, bytes);
  }
  return packed;
}
