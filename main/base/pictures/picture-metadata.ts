// A photograph names its camera, its place and often its photographer. The picture itself stays as it is, byte for
// byte; only what no program draws is left out.

const SMALLEST_FILE = 16;

/** The same bytes when there is nothing to leave out, or when the file is of another kind. */
export function withoutPictureMetadata(data: Buffer): Buffer {
  if (data.length < SMALLEST_FILE) return data;
  const clean = CLEANERS.find(([start]) => start.test(data.toString('latin1', 0, SMALLEST_FILE)))?.[1];
  const cleaned = clean?.(data) ?? data;
  return cleaned.equals(data) ? data : cleaned;
}

const CLEANERS: readonly (readonly [start: RegExp, clean: (data: Buffer) => Buffer])[] = [
  [/^\x89PNG\r\n\x1a\n/, (data) => joinIfShorter(data, pngPieces(data))],
  [/^\xff\xd8/, (data) => joinIfShorter(data, jpegPieces(data))],
  [/^GIF8/, (data) => joinIfShorter(data, gifPieces(data))],
  [/^RIFF.{4}WEBP/s, cleanWebp],
  [/^BM/, cleanBitmap],
  [/^(?:II\*\0|MM\0\*)/, blankTiffTexts],
  [/^\x01\0\0\0/, blankMetafileTitle],
];

/** A file without its end is drawn as far as it goes, so that it may say no more than a whole one. */
function joinIfShorter(data: Buffer, pieces: readonly Buffer[]): Buffer {
  const joined = Buffer.concat(pieces);
  return joined.length < data.length ? joined : data;
}

// ---- PNG: chunks of length, name, data and checksum ----

const PNG_START = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');
/** What a viewer needs besides the chunks with a capital letter, which every file must have. */
const DRAWN_CHUNKS = new Set([
  ...['tRNS', 'gAMA', 'cHRM', 'sRGB', 'iCCP', 'cICP', 'sBIT', 'sPLT', 'bKGD', 'hIST', 'pHYs'],
  ...['acTL', 'fcTL', 'fdAT'],
]);

function pngPieces(data: Buffer): Buffer[] {
  const pieces: Buffer[] = [PNG_START];
  let at = PNG_START.length;
  while (at + 12 <= data.length) {
    const end = at + 12 + data.readUInt32BE(at);
    const name = data.toString('latin1', at + 4, at + 8);
    if (/^[A-Z]/.test(name) || DRAWN_CHUNKS.has(name)) pieces.push(data.subarray(at, end));
    at = end;
    // Some programs write a whole second file behind the end.
    if (name === 'IEND') break;
  }
  return pieces;
}

// ---- JPEG: segments of marker, length and data; the compressed lines stand between them ----

const END_OF_PICTURE = 0xd9;
const START_OF_SCAN = 0xda;
const FIRST_APPLICATION = 0xe0;
const LAST_APPLICATION = 0xef;
const COMMENT = 0xfe;

function jpegPieces(data: Buffer): Buffer[] {
  const pieces = [data.subarray(0, 2)];
  let at = 2;
  while (at + 4 <= data.length) {
    const marker = data[at + 1];
    // What stands between two segments is passed over by everybody.
    if (data[at] !== 0xff || marker === 0xff || marker <= 1 || isRestart(marker)) {
      at = data.indexOf(0xff, at + 1);
      if (at < 0) break;
      continue;
    }
    if (marker === END_OF_PICTURE) break;
    let end = at + 2 + data.readUInt16BE(at + 2);
    const segment = data.subarray(at, end);
    if (marker === START_OF_SCAN) end = endOfLines(data, end);
    if (isDrawn(marker, segment)) pieces.push(data.subarray(at, end));
    else pieces.push(...orientationOf(segment));
    at = end;
  }
  return [...pieces, Buffer.from([0xff, END_OF_PICTURE])];
}

function isRestart(marker: number): boolean {
  return marker >= 0xd0 && marker <= 0xd7;
}

/** Among the lines, a marker byte is followed by a zero or by the number of a restart. */
function endOfLines(data: Buffer, from: number): number {
  let at = data.indexOf(0xff, from);
  while (at >= 0 && at + 1 < data.length) {
    const next = data[at + 1];
    if (next !== 0 && next !== 0xff && !isRestart(next)) return at;
    at = data.indexOf(0xff, at + (next === 0xff ? 1 : 2));
  }
  return data.length;
}

function isDrawn(marker: number, segment: Buffer): boolean {
  if (marker === COMMENT) return false;
  if (marker < FIRST_APPLICATION || marker > LAST_APPLICATION) return true;
  // Pixel size, colour profile, colour model.
  return ['JFIF\0', 'ICC_PROFILE\0', 'Adobe'].some((name) => segment.toString('latin1', 4).startsWith(name));
}

const EXIF = 'Exif\0\0';
const ORIENTATION = 0x0112;

/** A photograph taken upright is stored lying, with a note on how to turn it; the note stays. */
function orientationOf(segment: Buffer): Buffer[] {
  if (segment.toString('latin1', 4, 10) !== EXIF) return [];
  const tiff = segment.subarray(10);
  const turn = tiffFields(tiff).find(({ tag }) => tag === ORIENTATION);
  const value = turn && readShort(tiff, turn.at + 8);
  if (!value || value === 1 || value > 8) return [];
  const kept = Buffer.from(
    'ffe10022457869660000' + '4d4d002a00000008' + '0001011200030000000100000000' + '00000000',
    'hex',
  );
  kept.writeUInt16BE(value, 28);
  return [kept];
}

// ---- GIF: blocks that begin with their kind; the data of each comes in pieces of at most 255 bytes ----

const EXTENSION = 0x21;
const FRAME = 0x2c;
const FRAME_TIME = 0xf9;
const OF_PROGRAM = 0xff;

function gifPieces(data: Buffer): Buffer[] {
  /** The colours that a byte of flags announces. */
  const colourBytes = (flags: number): number => (flags & 0x80 ? 3 << ((flags & 7) + 1) : 0);
  const endOfData = (from: number): number => {
    let at = from;
    while (data[at]) at += data[at] + 1;
    return at + 1;
  };
  let at = 13 + colourBytes(data[10]);
  const pieces = [data.subarray(0, at)];
  while (data[at] === EXTENSION || data[at] === FRAME) {
    const isFrame = data[at] === FRAME;
    const end = endOfData(isFrame ? at + 11 + colourBytes(data[at + 9]) : at + 2);
    const isRepetition =
      data[at + 1] === OF_PROGRAM && /^(?:NETSCAPE|ANIMEXTS)/.test(data.toString('latin1', at + 3, at + 11));
    if (isFrame || data[at + 1] === FRAME_TIME || isRepetition) pieces.push(data.subarray(at, end));
    at = end;
  }
  return [...pieces, Buffer.from([0x3b])];
}

// ---- WebP: chunks of name, length and data ----

const WEBP_CHUNKS = new Set(['VP8 ', 'VP8L', 'VP8X', 'ALPH', 'ANIM', 'ANMF', 'ICCP']);
/** The first chunk says whether such data follow. */
const WEBP_METADATA_FLAGS = 0x0c;

function cleanWebp(data: Buffer): Buffer {
  const pieces = [data.subarray(0, 12)];
  for (let at = 12; at + 8 <= data.length; ) {
    const size = data.readUInt32LE(at + 4);
    const end = at + 8 + size + (size % 2);
    if (WEBP_CHUNKS.has(data.toString('latin1', at, at + 4))) pieces.push(data.subarray(at, end));
    at = end;
  }
  const cleaned = Buffer.concat(pieces);
  cleaned.writeUInt32LE(cleaned.length - 8, 4);
  if (cleaned.toString('latin1', 12, 16) === 'VP8X') cleaned[20] &= ~WEBP_METADATA_FLAGS;
  return cleaned;
}

// ---- BMP: a header that tells where the pixels are; behind them a colour profile may be, or the path of one ----

const FULL_HEADER = 124;
const SRGB = 0x73524742;

function cleanBitmap(data: Buffer): Buffer {
  const header = data.length < 54 ? 0 : data.readUInt32LE(14);
  if (header < 40) return data;
  const [width, height] = [data.readInt32LE(18), Math.abs(data.readInt32LE(22))];
  const isPacked = ![0, 3, 6].includes(data.readUInt32LE(30));
  const lineBytes = Math.ceil((width * data.readUInt16LE(28)) / 32) * 4;
  const pixelBytes = isPacked ? data.readUInt32LE(34) : lineBytes * height;
  const end = data.readUInt32LE(10) + pixelBytes;
  if (pixelBytes <= 0 || end >= data.length) return data;
  const cleaned = Buffer.from(data.subarray(0, end));
  cleaned.writeUInt32LE(end, 2);
  if (header < FULL_HEADER) return cleaned;
  cleaned.writeUInt32LE(SRGB, 14 + 56);
  return cleaned.fill(0, 14 + 112, 14 + 120);
}

// ---- EMF: a drawing, with the names of its program and its document ----

function blankMetafileTitle(data: Buffer): Buffer {
  if (data.length < 88 || data.toString('latin1', 40, 44) !== ' EMF') return data;
  const [length, start] = [data.readUInt32LE(60), data.readUInt32LE(64)];
  return start < 88 ? data : Buffer.from(data).fill(0, start, Math.min(data.length, start + 2 * length));
}

// ---- TIFF: a list of numbered fields, which point to their values ----

/** Size, compression, colours and the places of the pixels. Any other field may name somebody. */
const DRAWN_FIELDS = new Set([
  ...[
    254, 255, 256, 257, 258, 259, 262, 263, 264, 265, 266, 273, 274, 277, 278, 279, 280, 281, 282, 283, 284,
  ],
  ...[
    286, 287, 290, 291, 292, 293, 296, 297, 301, 317, 318, 319, 320, 321, 322, 323, 324, 325, 326, 327, 328,
  ],
  ...[330, 332, 334, 336, 338, 339, 340, 341, 342, 347, 512, 513, 514, 515, 517, 518, 519, 520, 521],
  ...[529, 530, 531, 532, 34675],
]);
/** Lists of further fields: those of the camera, and those of the place. */
const FURTHER_FIELDS = new Set([34665, 34853]);
const VALUE_SIZES = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8];

interface TiffField {
  tag: number;
  at: number;
  /** Where the value lies, and its length. */
  value: number;
  size: number;
}

function readShort(data: Buffer, at: number): number {
  return data[0] === 0x49 ? data.readUInt16LE(at) : data.readUInt16BE(at);
}

function readLong(data: Buffer, at: number): number {
  return data[0] === 0x49 ? data.readUInt32LE(at) : data.readUInt32BE(at);
}

function tiffFields(data: Buffer, list = data.length < 8 ? 0 : readLong(data, 4)): TiffField[] {
  if (list < 8 || list + 2 > data.length) return [];
  const fields: TiffField[] = [];
  const count = readShort(data, list);
  for (let at = list + 2; at + 12 <= data.length && fields.length < count; at += 12) {
    const size = (VALUE_SIZES[readShort(data, at + 2)] ?? 1) * readLong(data, at + 4);
    fields.push({ tag: readShort(data, at), at, value: size <= 4 ? at + 8 : readLong(data, at + 8), size });
  }
  return fields;
}

/** The lists of fields, one for each page: behind each stands where the next one lies. */
function tiffPages(data: Buffer): TiffField[][] {
  const pages: TiffField[][] = [];
  const seen = new Set([0]);
  for (let list = readLong(data, 4); !seen.has(list) && list + 2 <= data.length; ) {
    seen.add(list);
    pages.push(tiffFields(data, list));
    const next = list + 2 + 12 * readShort(data, list);
    list = next + 4 <= data.length ? readLong(data, next) : 0;
  }
  return pages;
}

/** The places of all other values stay the same, so the values are emptied where they are. */
function blankTiffTexts(data: Buffer): Buffer {
  const cleaned = Buffer.from(data);
  const fields = tiffPages(data).flat();
  const further = fields
    .filter(({ tag }) => FURTHER_FIELDS.has(tag))
    .flatMap(({ at }) => tiffFields(data, readLong(data, at + 8)));
  for (const { value, size } of [...fields.filter(({ tag }) => !DRAWN_FIELDS.has(tag)), ...further]) {
    if (value < data.length) cleaned.fill(0, value, Math.min(value + size, data.length));
  }
  return cleaned;
}
