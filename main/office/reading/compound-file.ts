// The names in the directory of a compound file, the container of legacy Word files and of encrypted packages.
// Every chain is bounded by the number of sectors, so that a forged file can't lead the reader in circles.

const SIGNATURE = Buffer.from('d0cf11e0a1b11ae1', 'hex');
const HEADER_SIZE = 512;
const LITTLE_ENDIAN_MARK = 0xfffe;
const SECTOR_SHIFT_OF_VERSION: Readonly<Record<number, number>> = { 3: 9, 4: 12 };
const FREE_SECTOR = 0xffffffff;
const END_OF_CHAIN = 0xfffffffe;
const HEADER_FAT_ENTRIES = 109;

const ENTRY_SIZE = 128;
const MAX_NAME_BYTES = 64;
/** Storage, stream and root; other entries are unused. */
const NAMED_ENTRY_TYPES: ReadonlySet<number> = new Set([1, 2, 5]);

const HEADER = {
  majorVersion: 26,
  byteOrder: 28,
  sectorShift: 30,
  fatSectorCount: 44,
  firstDirectorySector: 48,
  firstDifatSector: 68,
  difatSectorCount: 72,
  fatSectors: 76,
};

export function isCompoundFile(bytes: Uint8Array): boolean {
  return SIGNATURE.equals(bytes.subarray(0, SIGNATURE.length));
}

/** In lower case. Fails with any error when the structure of the file is damaged. */
export function readCompoundFileNames(bytes: Uint8Array): Set<string> {
  const data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const sectors = readLayout(data);
  const fatSectors = listFatSectors(data, sectors);
  const entriesPerSector = sectors.size / 4;

  const nextSector = (sector: number): number => {
    const fatSector = fatSectors[Math.floor(sector / entriesPerSector)];
    if (fatSector === undefined) throw new Error('missing FAT sector');
    return data.readUInt32LE(sectors.offsetOf(fatSector) + (sector % entriesPerSector) * 4);
  };

  const names = new Set<string>();
  const seen = new Set<number>();
  let sector = data.readUInt32LE(HEADER.firstDirectorySector);
  while (sector !== END_OF_CHAIN) {
    visitOnce(seen, sector);
    const start = sectors.offsetOf(sector);
    for (let entry = start; entry < start + sectors.size; entry += ENTRY_SIZE) {
      const name = readEntryName(data, entry);
      if (name) names.add(name);
    }
    sector = nextSector(sector);
  }
  return names;
}

interface SectorLayout {
  size: number;
  count: number;
  /** Fails for a number that names no sector of the file. */
  offsetOf: (sector: number) => number;
}

function readLayout(data: Buffer): SectorLayout {
  const shift = data.readUInt16LE(HEADER.sectorShift);
  const size = 2 ** shift;
  const count = data.length / size - 1;
  const isSound =
    data.length >= HEADER_SIZE &&
    data.readUInt16LE(HEADER.byteOrder) === LITTLE_ENDIAN_MARK &&
    SECTOR_SHIFT_OF_VERSION[data.readUInt16LE(HEADER.majorVersion)] === shift &&
    Number.isInteger(count) &&
    count > 0;
  if (!isSound) throw new Error('unsound header');
  const offsetOf = (sector: number) => {
    if (sector >= count) throw new Error('sector outside the file');
    return (sector + 1) * size;
  };
  return { size, count, offsetOf };
}

function listFatSectors(data: Buffer, sectors: SectorLayout): number[] {
  const fatSectorCount = data.readUInt32LE(HEADER.fatSectorCount);
  const difatSectorCount = data.readUInt32LE(HEADER.difatSectorCount);
  if (fatSectorCount === 0 || fatSectorCount > sectors.count || difatSectorCount > sectors.count) {
    throw new Error('unsound FAT');
  }
  const list: number[] = [];
  const collect = (offset: number, entries: number) => {
    for (let index = 0; index < entries; index++) {
      const sector = data.readUInt32LE(offset + index * 4);
      if (sector !== FREE_SECTOR) list.push(sector);
    }
  };
  collect(HEADER.fatSectors, HEADER_FAT_ENTRIES);

  const seen = new Set<number>();
  const entriesPerSector = sectors.size / 4 - 1;
  let sector = data.readUInt32LE(HEADER.firstDifatSector);
  for (let index = 0; index < difatSectorCount; index++) {
    visitOnce(seen, sector);
    const offset = sectors.offsetOf(sector);
    collect(offset, entriesPerSector);
    sector = data.readUInt32LE(offset + entriesPerSector * 4);
  }
  if (list.length < fatSectorCount) throw new Error('incomplete FAT');
  return list.slice(0, fatSectorCount);
}

function visitOnce(seen: Set<number>, sector: number): void {
  if (seen.has(sector)) throw new Error('circular chain');
  seen.add(sector);
}

function readEntryName(data: Buffer, entry: number): string | undefined {
  const length = data.readUInt16LE(entry + 64);
  const isNamed = NAMED_ENTRY_TYPES.has(data[entry + 66]) && length % 2 === 0 && length >= 2;
  if (!isNamed || length > MAX_NAME_BYTES) return undefined;
  // The length counts the closing zero.
  return data
    .toString('utf16le', entry, entry + length - 2)
    .trim()
    .toLowerCase();
}
