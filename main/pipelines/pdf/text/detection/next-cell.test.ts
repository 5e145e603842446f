import { expect, test } from 'vitest';
import type { PdfTextBlock } from '#shared/pdf/source-page.ts';
import { withoutNextCell } from './next-cell.ts';

test.each<[name: string, pieces: string[], expected: string, gap?: string]>([
  ['0571-88123456 with a sum beside it', ['0571-88123456', '1200'], '0571-88123456'],
  ['with its extension', ['0571-88123456 801'], '0571-88123456 801'],
  ['beside a column for extensions', ['0571-88123456', '801 分机'], '0571-88123456 801 分机'],
  ['with its last digit in the next line', ['0571-8812345', '6'], '0571-8812345\n6', '\n'],
  ['torn in two', ['138 1234', '5678'], '138 1234 5678'],
])('a telephone %s', (_name, pieces, expected, gap = ' ') => {
  const text = pieces.join(gap);
  const textBlocks = pieces.map((piece): PdfTextBlock => {
    const textStart = text.indexOf(piece);
    const box = { x: 0, y: 0, width: 1, height: 1 };
    return { text: piece, pageNumber: 1, ...box, textStart, textEnd: textStart + piece.length };
  });
  const position = { start: 0, end: text.length };
  const match = { type: 'landline', original: text, masked: '', position, confidence: 1, meta: {} };
  const [{ original, position: place }] = withoutNextCell({ text, textBlocks }, [match]);
  expect([original, text.slice(place.start, place.end)]).toEqual([expected, expected]);
});
