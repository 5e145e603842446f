// A photograph names its camera, its place and often its photographer. The picture itself stays as it is, byte for
// byte; only what no word processor draws is left out.

import { isPicture } from '../package/embedded-files.ts';
import type { PackageParts } from '../package/package-parts.ts';

export function removePictureMetadata(parts: PackageParts): void {
  for (const part of parts.values()) {
    if (isPicture(part)) part.data = withoutPictureMetadata(part.data);
  }
}

const SMALLEST_FILE = 16;

/** The same bytes when there is nothing to leave out, or when the file is of another kind. */
export function withoutPictureMetadata(data: Buffer): Buffer {
  if (data.length < SMALLEST_FILE) return data;
  if (data.subarray(0, 8).equals(PNG_START)) return joinIfShorter(data, pngPieces(data));
  if (data.readUInt16BE(0) === JPEG_START) return joinIfShorter(data, jpegPieces(data));
  if (TIFF_STARTS.has(data.toString('latin1', 0, 4))) return blankTiffTexts(data);
  return data;
}

/** Without its pieces the file is damaged, and it is not for this program to make it worse. */
function joinIfShorter(data: Buffer, pieces: readonly Buffer[] | null): Buffer {
  const joined = pieces && Buffer.concat(pieces);
  return joined && joined.length < data.length ? joined : data;
}

// ---- PNG: chunks of length, name, data and checksum ----

const PNG_START = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');
/** What a viewer needs besides the chunks with a capital letter, which every file must have. */
const DRAWN_CHUNKS = new Set([
  ...['tRNS', 'gAMA', 'cHRM', 'sRGB', 'iCCP', 'cICP', 'sBIT', 'sPLT', 'bKGD', 'hIST', 'pHYs'],
  ...['acTL', 'fcTL', 'fdAT'],
]);

function pngPieces(data: Buffer): Buffer[] | null {
  const pieces: Buffer[] = [PNG_START];
  let at = PNG_START.length;
  while (at + 12 <= data.length) {
    const end = at + 12 + data.readUInt32BE(at);
    const name = data.toString('latin1', at + 4, at + 8);
    if (end > data.length) return null;
    if (/^[A-Z]/.test(name) || DRAWN_CHUNKS.has(name)) pieces.push(data.subarray(at, end));
    at = end;
    // Some programs write a whole second file behind the end.
    if (name === 'IEND') return pieces;
  }
  return null;
}

// ---- JPEG: segments of marker, length and data; the compressed lines stand between them ----

const JPEG_START = 0xffd8;
const END_OF_PICTURE = 0xd9;
const START_OF_SCAN = 0xda;
const FIRST_APPLICATION = 0xe0;
const LAST_APPLICATION = 0xef;
const COMMENT = 0xfe;

function jpegPieces(data: Buffer): Buffer[] | null {
  const pieces = [data.subarray(0, 2)];
  let at = 2;
  while (at + 4 <= data.length && data[at] === 0xff) {
    const marker = data[at + 1];
    if (marker === 0xff) {
      at += 1;
      continue;
    }
    if (marker === END_OF_PICTURE) return [...pieces, data.subarray(at, at + 2)];
    let end = at + 2 + data.readUInt16BE(at + 2);
    const segment = data.subarray(at, end);
    if (marker === START_OF_SCAN) end = endOfLines(data, end);
    if (end > data.length) return null;
    if (isDrawn(marker, segment)) pieces.push(data.subarray(at, end));
    else pieces.push(...orientationOf(segment));
    at = end;
  }
  return at + 2 === data.length && data[at + 1] === END_OF_PICTURE ? [...pieces, data.subarray(at)] : null;
}

/** Among the lines, a marker byte is followed by a zero or by the number of a restart. */
function endOfLines(data: Buffer, from: number): number {
  let at = data.indexOf(0xff, from);
  while (at >= 0 && at + 1 < data.length) {
    const next = data[at + 1];
    if (next !== 0 && next !== 0xff && (next < 0xd0 || next > 0xd7)) return at;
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

// ---- TIFF: a list of numbered fields, which point to their values ----

const TIFF_STARTS = new Set(['II*\0', 'MM\0*']);
/** Description, maker, model, software, date, artist, computer, copyright; XMP, IPTC, Photoshop. */
const TELLING_FIELDS = new Set([270, 271, 272, 305, 306, 315, 316, 33432, 700, 33723, 34377]);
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

/** The places of all other values stay the same, so the values are emptied where they are. */
function blankTiffTexts(data: Buffer): Buffer {
  const cleaned = Buffer.from(data);
  const fields = tiffFields(data);
  const further = fields
    .filter(({ tag }) => FURTHER_FIELDS.has(tag))
    .flatMap(({ at }) => tiffFields(data, readLong(data, at + 8)));
  for (const { value, size } of [...fields.filter(({ tag }) => TELLING_FIELDS.has(tag)), ...further]) {
    cleaned.fill(0, value, Math.min(value + size, data.length));
  }
  return cleaned.equals(data) ? data : cleaned;
}
