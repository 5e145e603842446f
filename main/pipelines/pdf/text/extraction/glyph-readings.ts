// What was read of a sheet of glyphs, each beside what the file says of it.
import { foldConfusables, type PdfOcrLine } from '#main/canonical/pdf/source-pages.ts';
import type { GlyphReading, GlyphSheet } from '#main/pdf/glyphs/glyph-check.ts';
import { boundsOfPoints, centreXOf, centreYOf } from '#shared/geometry/box-math.ts';

const NO_LETTER = /[^\p{L}\p{N}]/gu;

interface PlacedCharacter {
  character: string;
  centreX: number;
}

/** Those of which something else was read. */
export function differentReadings(
  { rows, rowHeight, columnWidth }: GlyphSheet,
  lines: readonly PdfOcrLine[],
): GlyphReading[] {
  return lines.flatMap((line) =>
    charactersOf(line).flatMap(({ character, centreX }) => {
      const row = rows[Math.floor(centreYOf(line.bbox) / rowHeight)] ?? [];
      const glyph = row[Math.floor(centreX / columnWidth)];
      const read = character.normalize('NFKC').replace(NO_LETTER, '');
      const isSame = !glyph || read === '' || foldConfusables(glyph.text) === foldConfusables(read);
      return isSame ? [] : [{ ...glyph, read }];
    }),
  );
}

/** Some engines don't tell the places, but the glyphs of a sheet stand at equal distances. */
function charactersOf({ text, bbox, charBoxes }: PdfOcrLine): PlacedCharacter[] {
  if (charBoxes)
    return charBoxes.map(({ char, bbox }) => ({ character: char, centreX: centreXOf(boundsOfPoints(bbox)) }));
  return [...text].map((character, index, { length }) => ({
    character,
    centreX: bbox.x + ((index + 0.5) / length) * bbox.width,
  }));
}
