// What was read of a sheet of glyphs, each beside what the file says of it.
import { foldConfusables, type PdfOcrLine } from '#main/canonical/pdf/source-pages.ts';
import type { GlyphInDoubt, GlyphReading, GlyphSheet } from '#main/pdf/glyphs/glyph-check.ts';
import { centreYOf } from '#shared/geometry/box-math.ts';

const NO_LETTER = /[^\p{L}\p{N}]/gu;

/** Those of which something else was read. */
export function differentReadings(
  { rows, rowHeight }: GlyphSheet,
  lines: readonly PdfOcrLine[],
): GlyphReading[] {
  return rows.flatMap((row, index) => {
    const ofRow = lines
      .filter(({ bbox }) => Math.floor(centreYOf(bbox) / rowHeight) === index)
      .sort((a, b) => a.bbox.x - b.bbox.x);
    const read = ofRow.map(({ text }) => text.normalize('NFKC').replace(NO_LETTER, '')).join('');
    return pairUp(row, [...read]).filter(({ text, read }) => foldConfusables(text) !== foldConfusables(read));
  });
}

/** In their order, with as few differences as possible: recognition may miss a glyph, or read two in one. */
function pairUp(row: readonly GlyphInDoubt[], read: readonly string[]): GlyphReading[] {
  const isSame = (glyph: number, character: number) => row[glyph].text === read[character];
  // The fewest differences between the rest of the row and the rest of what was read.
  const costs = Array.from({ length: row.length + 1 }, () => new Array<number>(read.length + 1).fill(0));
  for (let glyph = row.length; glyph >= 0; glyph--) {
    for (let character = read.length; character >= 0; character--) {
      if (glyph === row.length || character === read.length) {
        costs[glyph][character] = row.length - glyph + read.length - character;
        continue;
      }
      const together = costs[glyph + 1][character + 1] + (isSame(glyph, character) ? 0 : 1);
      const apart = 1 + Math.min(costs[glyph + 1][character], costs[glyph][character + 1]);
      costs[glyph][character] = Math.min(together, apart);
    }
  }
  const pairs: GlyphReading[] = [];
  let [glyph, character] = [0, 0];
  while (glyph < row.length && character < read.length) {
    const cost = costs[glyph][character];
    if (cost === costs[glyph + 1][character + 1] + (isSame(glyph, character) ? 0 : 1)) {
      pairs.push({ ...row[glyph++], read: read[character++] });
    } else if (cost === 1 + costs[glyph + 1][character]) glyph++;
    else character++;
  }
  return pairs;
}
