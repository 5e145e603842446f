import { expect, test } from 'vitest';
import type { PdfOcrLine } from '#main/canonical/pdf/source-pages.ts';
import type { GlyphSheet } from '#main/pdf/glyphs/glyph-check.ts';
import { differentReadings } from './glyph-readings.ts';

const WIDTH = 10;

/** @param read A blank for a glyph that was not read. */
function pairsOf(said: string, read: string, { hasPlaces = true } = {}): string[] {
  const row = [...said].map((text) => ({ id: text, text }));
  const sheet = { columnWidth: WIDTH, rowHeight: WIDTH, rows: [row] } as GlyphSheet;
  const charBoxes = [...read].flatMap((char, column) => {
    const [left, right] = [WIDTH * column + 1, WIDTH * column + 6];
    const corners = [
      [left, 0],
      [right, 0],
      [right, WIDTH],
      [left, WIDTH],
    ] as [number, number][];
    return char === ' ' ? [] : [{ char, bbox: corners }];
  });
  const bbox = { x: 0, y: 0, width: WIDTH * read.length, height: WIDTH };
  const line: PdfOcrLine = { text: read.replaceAll(' ', ''), bbox, ...(hasPlaces && { charBoxes }) };
  return differentReadings(sheet, [line]).map(({ text, read }) => text + read);
}

test('each glyph is compared with what was read at its place', () => {
  // The same characters in another order.
  expect(pairsOf('4567', '1456')).toEqual(['41', '54', '65', '76']);
  expect(pairsOf('4567', '1456', { hasPlaces: false })).toEqual(['41', '54', '65', '76']);
  expect(pairsOf('张传信', '张 言')).toEqual(['信言']);
});
