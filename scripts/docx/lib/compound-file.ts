/**
 * The streams of an OLE compound file, the container of embedded objects. A stream lies in sectors all over the
 * file, so a text in it is found only when they are put together, and changed only in place.
 */
export interface CompoundStream {
  name: string;
  /**
   * A copy joined from the sectors, so changes reach the file only through write.
   */
  data: Buffer;
  /** Puts changed data of the same length back. */
  write(): void;
}

const SIGNATURE = Buffer.from('d0cf11e0a1b11ae1', 'hex');
const HEADER_SIZE = 512;
const HEADER_FAT_SECTORS = 109;
const DIRECTORY_ENTRY_SIZE = 128;
/**
 * Numbers from here on are marks, such as the end of a chain or a free sector, and end every walk.
 */
const LAST_REGULAR_SECTOR = 0xfffffffa;
const STREAM = 2;
const ROOT = 5;

export function isCompoundFile(data: Buffer): boolean {
  return data.subarray(0, SIGNATURE.length).equals(SIGNATURE);
}

interface Piece {
  offset: number;
  length: number;
}

/** Fails when the file isn't sound. */
export function readCompoundStreams(file: Buffer): CompoundStream[] {
  // The header stores powers of two: 9 means 512 bytes, 12 means 4096.
  const sectorSize = 1 << file.readUInt16LE(30);
  const miniSectorSize = 1 << file.readUInt16LE(32);
  const miniLimit = file.readUInt32LE(56);
  if (sectorSize < HEADER_SIZE || sectorSize > 4096 || miniSectorSize > sectorSize)
    throw new Error('bad sector size');
  // The header takes the place of one sector, so sector 2 of 512 bytes starts at 1536.
  const sectorAt = (sector: number): Buffer =>
    file.subarray((sector + 1) * sectorSize, (sector + 2) * sectorSize);

  const numbers = (data: Buffer): number[] =>
    Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4));
  // The table gives for each sector the next one. A chain longer than the table must repeat a
  // sector, so a loop ends in an error.
  const chain = (table: readonly number[], first: number): number[] => {
    const sectors: number[] = [];
    for (let sector = first; sector < LAST_REGULAR_SECTOR; sector = table[sector]) {
      if (sector >= table.length || sectors.length > table.length) throw new Error('bad sector chain');
      sectors.push(sector);
    }
    return sectors;
  };

  const fatSectors = numbers(file.subarray(76, 76 + HEADER_FAT_SECTORS * 4));
  let more = file.readUInt32LE(68);
  // The header has room for 109 numbers; further ones stand in linked sectors. The last number of
  // each leads to the next: of 128 in 512 bytes, 127 count.
  for (let left = file.readUInt32LE(72); left > 0 && more < LAST_REGULAR_SECTOR; left--) {
    const list = numbers(sectorAt(more));
    more = list.pop() ?? LAST_REGULAR_SECTOR;
    fatSectors.push(...list);
  }
  // The order must be kept, because a position in the joined table is a sector number.
  const fat = fatSectors
    .filter((sector) => sector < LAST_REGULAR_SECTOR)
    .flatMap((sector) => numbers(sectorAt(sector)));
  const read = (first: number): Buffer => Buffer.concat(chain(fat, first).map(sectorAt));

  const directory = read(file.readUInt32LE(48));
  const miniFat = numbers(read(file.readUInt32LE(60)));
  const entries = Array.from({ length: Math.trunc(directory.length / DIRECTORY_ENTRY_SIZE) }, (_, index) => {
    const entry = directory.subarray(index * DIRECTORY_ENTRY_SIZE, (index + 1) * DIRECTORY_ENTRY_SIZE);
    // The length is in bytes and includes a closing zero character: 22 gives 10 letters. The
    // limits keep a wrong length inside the 64-byte field.
    const nameLength = Math.min(64, Math.max(2, entry.readUInt16LE(64)));
    return {
      name: entry.toString('utf16le', 0, nameLength - 2),
      type: entry[66],
      first: entry.readUInt32LE(116),
      size: entry.readUInt32LE(120),
    };
  });

  const pieces = (first: number): Piece[] =>
    chain(fat, first).map((sector) => ({ offset: (sector + 1) * sectorSize, length: sectorSize }));
  // Small streams share the stream of the root, cut into smaller sectors.
  const root = entries.find(({ type }) => type === ROOT);
  const miniStream = root && root.size > 0 ? pieces(root.first) : [];
  const miniPieces = (first: number): Piece[] =>
    chain(miniFat, first).map((sector) => {
      // With sectors of 512 and 64 bytes, small sector 9 is at position 576: second sector of the
      // root's stream, 64 bytes in.
      const position = sector * miniSectorSize;
      const holder = miniStream[Math.trunc(position / sectorSize)];
      if (!holder) throw new Error('bad small sector');
      return { offset: holder.offset + (position % sectorSize), length: miniSectorSize };
    });

  return entries
    .filter(({ type, size }) => type === STREAM && size > 0)
    .map(({ name, first, size }) =>
      openStream(file, name, size < miniLimit ? miniPieces(first) : pieces(first), size),
    );
}

function openStream(file: Buffer, name: string, pieces: readonly Piece[], size: number): CompoundStream {
  const data = Buffer.concat(
    pieces.map(({ offset, length }) => file.subarray(offset, offset + length)),
  ).subarray(0, size);
  return {
    name,
    data,
    write() {
      let done = 0;
      // Follows the order in which data was joined. 700 bytes over two sectors of 512 are written
      // as 512 and 188, and the rest of the last sector stays untouched.
      for (const { offset, length } of pieces) {
        data.copy(file, offset, done, Math.min(data.length, done + length));
        done += length;
      }
    },
  };
}
