// Compound files: the container of legacy Word files, of encrypted packages and of embedded objects.
// Every chain is bounded by the number of sectors, so that a forged file can't lead the reader in circles.

export const COMPOUND_FILE_SIGNATURE = Buffer.from('d0cf11e0a1b11ae1', 'hex');
const HEADER_SIZE = 512;
const LITTLE_ENDIAN_MARK = 0xfffe;
const SECTOR_SHIFT_OF_VERSION: Readonly<Record<number, number>> = { 3: 9, 4: 12 };
const MAX_SECTOR_SIZE = 4096;
/** Numbers from here on are marks: the end of a chain, a free sector. */
const FIRST_MARK = 0xfffffffa;
const HEADER_FAT_ENTRIES = 109;

const ENTRY_SIZE = 128;
const MAX_NAME_BYTES = 64;
const STORAGE = 1;
const STREAM = 2;
const ROOT = 5;

const HEADER = {
  majorVersion: 26,
  byteOrder: 28,
  sectorShift: 30,
  miniSectorShift: 32,
  fatSectorCount: 44,
  firstDirectorySector: 48,
  miniStreamLimit: 56,
  firstMiniFatSector: 60,
  firstDifatSector: 68,
  difatSectorCount: 72,
  fatSectors: 76,
};

/**
 * A stream lies in sectors all over the file, so a text in it is found only when they are put together, and changed
 * only in place.
 */
export interface CompoundStream {
  name: string;
  data: Buffer;
  /** Puts changed data of the same length back. */
  write(): void;
}

export function isCompoundFile(bytes: Uint8Array): boolean {
  return COMPOUND_FILE_SIGNATURE.equals(bytes.subarray(0, COMPOUND_FILE_SIGNATURE.length));
}

/** In lower case. Fails with any error when the structure of the file is damaged. */
export function readCompoundFileNames(bytes: Uint8Array): Set<string> {
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const shift = file.readUInt16LE(HEADER.sectorShift);
  const isSound =
    file.readUInt16LE(HEADER.byteOrder) === LITTLE_ENDIAN_MARK &&
    SECTOR_SHIFT_OF_VERSION[file.readUInt16LE(HEADER.majorVersion)] === shift &&
    file.length % 2 ** shift === 0 &&
    file.readUInt32LE(HEADER.fatSectorCount) > 0;
  if (!isSound) throw new Error('unsound header');
  const named = readEntries(file, openSectors(file)).filter(({ type }) =>
    [STORAGE, STREAM, ROOT].includes(type),
  );
  return new Set(named.map(({ name }) => name.trim().toLowerCase()).filter((name) => name !== ''));
}

/** Asks less of the header, which the writers of embedded objects fill carelessly. Fails when a chain is damaged. */
export function readCompoundStreams(file: Buffer): CompoundStream[] {
  const sectors = openSectors(file);
  const entries = readEntries(file, sectors);
  const miniSize = 2 ** file.readUInt16LE(HEADER.miniSectorShift);
  if (miniSize > sectors.size) throw new Error('bad sector size');
  const miniLimit = file.readUInt32LE(HEADER.miniStreamLimit);
  const miniFat = numbersOf(Buffer.concat(sectors.chain(file.readUInt32LE(HEADER.firstMiniFatSector))));

  // Small streams share the stream of the root, cut into smaller sectors.
  const root = entries.find(({ type }) => type === ROOT);
  const miniStream = root && root.size > 0 ? sectors.chain(root.first) : [];
  const miniChain = (first: number): Buffer[] =>
    followChain(miniFat, first).map((sector) => {
      const holder = miniStream[Math.trunc((sector * miniSize) / sectors.size)];
      if (!holder) throw new Error('bad small sector');
      const start = (sector * miniSize) % sectors.size;
      return holder.subarray(start, start + miniSize);
    });

  return entries
    .filter(({ type, size }) => type === STREAM && size > 0)
    .map(({ name, first, size }) =>
      openStream(name, size < miniLimit ? miniChain(first) : sectors.chain(first), size),
    );
}

function openStream(name: string, pieces: readonly Buffer[], size: number): CompoundStream {
  const data = Buffer.concat(pieces).subarray(0, size);
  return {
    name,
    data,
    write() {
      let done = 0;
      for (const piece of pieces) done += data.copy(piece, 0, done);
    },
  };
}

interface Sectors {
  size: number;
  /** Views into the file; its last sector may be cut short. */
  chain(first: number): Buffer[];
}

function openSectors(file: Buffer): Sectors {
  const size = 2 ** file.readUInt16LE(HEADER.sectorShift);
  if (size < HEADER_SIZE || size > MAX_SECTOR_SIZE) throw new Error('bad sector size');
  const count = Math.ceil(file.length / size) - 1;
  const sectorAt = (sector: number): Buffer => {
    if (sector >= count) throw new Error('sector outside the file');
    return file.subarray((sector + 1) * size, (sector + 2) * size);
  };

  const fatCount = file.readUInt32LE(HEADER.fatSectorCount);
  let difatLeft = file.readUInt32LE(HEADER.difatSectorCount);
  if (fatCount > count || difatLeft > count) throw new Error('unsound FAT');
  const listed = numbersOf(file.subarray(HEADER.fatSectors, HEADER.fatSectors + HEADER_FAT_ENTRIES * 4));
  let next = file.readUInt32LE(HEADER.firstDifatSector);
  for (; difatLeft > 0 && next < FIRST_MARK; difatLeft--) {
    const list = numbersOf(sectorAt(next));
    next = list.pop() ?? FIRST_MARK;
    listed.push(...list);
  }
  const fatSectors = listed.filter((sector) => sector < FIRST_MARK).slice(0, fatCount || count);
  if (fatSectors.length < fatCount) throw new Error('incomplete FAT');
  const fat = fatSectors.flatMap((sector) => numbersOf(sectorAt(sector)));
  return { size, chain: (first) => followChain(fat, first).map(sectorAt) };
}

function followChain(table: readonly number[], first: number): number[] {
  const seen = new Set<number>();
  for (let sector = first; sector < FIRST_MARK; sector = table[sector]) {
    if (sector >= table.length || seen.has(sector)) throw new Error('bad sector chain');
    seen.add(sector);
  }
  return [...seen];
}

function numbersOf(data: Buffer): number[] {
  return Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4));
}

function readEntries(file: Buffer, sectors: Sectors) {
  const directory = Buffer.concat(sectors.chain(file.readUInt32LE(HEADER.firstDirectorySector)));
  return Array.from({ length: Math.trunc(directory.length / ENTRY_SIZE) }, (_, index) => {
    const entry = directory.subarray(index * ENTRY_SIZE, (index + 1) * ENTRY_SIZE);
    // The length counts the closing zero.
    const nameEnd = Math.max(0, Math.min(MAX_NAME_BYTES, entry.readUInt16LE(64)) - 2);
    return {
      name: entry.toString('utf16le', 0, nameEnd),
      type: entry[66],
      first: entry.readUInt32LE(116),
      size: entry.readUInt32LE(120),
    };
  });
}
