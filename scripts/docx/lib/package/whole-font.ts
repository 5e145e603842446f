// Tells a whole font from one that was cut down to the characters of the document. The file may say so, or may not.
import { firstPassing } from '#shared/first-passing.ts';

const range = (first: number, last: number) =>
  Array.from({ length: last - first + 1 }, (_, index) => first + index);
const PRINTABLE = range(0x21, 0x7e);
/** With the rare ones, some of which stand only in names. */
const allChinese = () => [...range(0x3400, 0x9fff), ...range(0x20000, 0x323af)];

/** The 3755 of the first level of GB 2312, 啊 to 座. The places behind them are free. */
function commonChinese(): number[] {
  const places = range(0xb0, 0xd7).flatMap((row) => range(0xa1, 0xfe).flatMap((cell) => [row, cell]));
  const text = new TextDecoder('gb18030').decode(new Uint8Array(places));
  return Array.from(text, (character) => character.codePointAt(0)!).slice(0, 3755);
}

/**
 * Whether a font in a Word file has the characters of which every document uses only some. One that can't be read, or
 * has others, counts as cut down.
 */
export function isWholeFont(data: Buffer, key: string): boolean {
  try {
    const font = unlock(data, key);
    const chinese = allChinese();
    const drawn = drawnCharacters(font, [...PRINTABLE, ...chinese]);
    const isDrawn = (character: number) => drawn.has(character);
    return PRINTABLE.every(isDrawn) && (!chinese.some(isDrawn) || commonChinese().every(isDrawn));
  } catch {
    return false;
  }
}

/** Word mixes the first bytes of a font with the key that stands beside it, such as "{302EE813-EB4A-…}". */
function unlock(data: Buffer, key: string): Buffer {
  const mask = Buffer.from(key.replace(/[{}-]/g, ''), 'hex').reverse();
  const font = Buffer.from(data);
  if (mask.length === 16) for (let index = 0; index < 32; index++) font[index] ^= mask[index % 16];
  return font;
}

const FIRST_RECORD = 12;
const RECORD_SIZE = 16;
/** Behind what the key has changed. */
const FIRST_PLAIN_RECORD = FIRST_RECORD + 2 * RECORD_SIZE;
/** More than any font has. */
const MOST_TABLES = 64;

/** What a font says in words: its name, its makers, and sometimes who has bought it. */
export function fontTexts(lockedFont: Buffer): Buffer | undefined {
  return tableOf(lockedFont, 'name', FIRST_PLAIN_RECORD, MOST_TABLES);
}

function tableOf(
  font: Buffer,
  tag: string,
  firstRecord = FIRST_RECORD,
  count = font.readUInt16BE(4),
): Buffer | undefined {
  const end = Math.min(FIRST_RECORD + RECORD_SIZE * count, font.length - RECORD_SIZE);
  for (let record = firstRecord; record < end; record += RECORD_SIZE) {
    if (font.toString('latin1', record, record + 4) !== tag) continue;
    const start = font.readUInt32BE(record + 8);
    return font.subarray(start, start + font.readUInt32BE(record + 12));
  }
  return undefined;
}

/** Those of the wanted characters for which the font has more than an empty place. */
function drawnCharacters(font: Buffer, wanted: readonly number[]): Set<number> {
  const map = tableOf(font, 'cmap')!;
  const places = tableOf(font, 'loca');
  const hasLongPlaces = places && tableOf(font, 'head')!.readUInt16BE(50) === 1;
  const placeOf = (glyph: number) =>
    hasLongPlaces ? places.readUInt32BE(4 * glyph) : places!.readUInt16BE(2 * glyph);
  const drawn = new Set<number>();
  const count = Math.min(map.readUInt16BE(2), MOST_TABLES);
  for (let record = 4; record < 4 + 8 * count; record += 8) {
    const glyphOf = glyphFinder(map.subarray(map.readUInt32BE(record + 4)));
    for (const character of wanted) {
      const glyph = glyphOf(character);
      if (glyph && (!places || placeOf(glyph) < placeOf(glyph + 1))) drawn.add(character);
    }
  }
  return drawn;
}

/** For the two forms in which fonts list the characters of Unicode. */
function glyphFinder(list: Buffer): (character: number) => number {
  const format = list.readUInt16BE(0);
  if (format === 12) {
    const count = list.readUInt32BE(12);
    return (character) => {
      const group = 16 + 12 * firstPassing(count, (index) => list.readUInt32BE(20 + 12 * index) >= character);
      const start = group < 16 + 12 * count ? list.readUInt32BE(group) : Infinity;
      return start <= character ? list.readUInt32BE(group + 8) + character - start : 0;
    };
  }
  if (format !== 4) return () => 0;
  const size = list.readUInt16BE(6);
  return (character) => {
    const end = 14 + 2 * firstPassing(size / 2, (index) => list.readUInt16BE(14 + 2 * index) >= character);
    const [start, shift, offset] = [1, 2, 3].map((column) => end + 2 + column * size);
    if (end >= 14 + size || list.readUInt16BE(start) > character) return 0;
    const distance = list.readUInt16BE(offset);
    const glyph = distance
      ? list.readUInt16BE(offset + distance + 2 * (character - list.readUInt16BE(start)))
      : character;
    return glyph && (glyph + list.readUInt16BE(shift)) & 0xffff;
  };
}
