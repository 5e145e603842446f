import { expect, it } from 'vitest';
import { charBoxFromRect } from './region-amount-rules.ts';
import { type LocatableBlock, locatePdfSourceSpan, locateSourceBlockSpan } from './span-location.ts';

const block = (text: string, more: Partial<LocatableBlock> = {}): LocatableBlock => ({
  text,
  x: 100,
  y: 50,
  width: 80,
  height: 12,
  ...more,
});

it.each<[string, LocatableBlock, [number, number], object | undefined]>([
  ['half of a Chinese text', block('甲乙丙丁'), [0, 2], { x: 100, width: 40 }],
  ['half of a Latin text', block('abcd'), [2, 4], { x: 140, width: 40 }],
  ['the narrow part of a mixed text', block('甲乙ab'), [2, 4], { width: 80 / 3 }],
  ['a rotated text only as a whole', block('abcd', { sourceDirection: [0, 1] }), [0, 1], { width: 80 }],
  [
    'an OCR text without character boxes only as a whole',
    block('abcd', { qualitySource: 'ocr' }),
    [0, 1],
    undefined,
  ],
  ['nothing for white space', block('a  b'), [1, 3], undefined],
  ['nothing beyond the text', block('abcd'), [2, 5], undefined],
])('finds %s', (_case, source, [start, end], expected) => {
  const rect = locateSourceBlockSpan(source, start, end);
  if (expected) expect(rect).toMatchObject({ y: 50, height: 12, ...expected });
  else expect(rect).toBeUndefined();
});

it('trusts character boxes as far as they spell the text', () => {
  const place = (x: number, width: number) => ({ x, y: 51, width, height: 10 });
  const sourceCharBoxes = [
    charBoxFromRect('甲', place(100, 10)),
    charBoxFromRect('乙丙', place(115, 30)),
    charBoxFromRect('丁', place(170, 10)),
  ];
  const read = block('甲 乙丙丁', { sourceCharBoxes, qualitySource: 'ocr' });
  expect(locateSourceBlockSpan(read, 0, 4)).toEqual(place(100, 45));
  // Between 乙 and 丙 there is no edge to go by.
  expect(locateSourceBlockSpan(read, 0, 3)).toBeUndefined();
  expect(locateSourceBlockSpan({ ...read, text: '甲 乙丙戊' }, 0, 4)).toBeUndefined();
  expect(locateSourceBlockSpan({ ...read, x: 120 }, 0, 4)).toBeUndefined();
});

it('gives no boxes for a page span when one of its blocks has none', () => {
  const textBlocks = [
    { ...block('abcde'), pageNumber: 1, sourceId: 'a', textStart: 0, textEnd: 5 },
    {
      ...block('fghij', { qualitySource: 'ocr' }),
      pageNumber: 1,
      sourceId: 'b',
      textStart: 6,
      textEnd: 11,
    },
  ];
  const page = { sourceVersion: 'pdf-sources-v1', textBlocks };
  expect(locatePdfSourceSpan(page, 3, 8)).toEqual({ rects: [], sourceId: 'a:3:5|b:0:2', role: 'body' });
  expect(locatePdfSourceSpan({ ...page, sourceVersion: 'older' }, 3, 8)).toBeUndefined();
  expect(locatePdfSourceSpan(page, 5, 6)).toBeUndefined();
});

it.each<[string, Partial<LocatableBlock>, object]>([
  ['down', { sourceDirection: [0, 1], width: 12, height: 80 }, { x: 100, y: 50, width: 12, height: 20 }],
  ['up', { sourceDirection: [0, -1], width: 12, height: 80 }, { x: 100, y: 110, width: 12, height: 20 }],
  ['back, in an unknown font', { sourceDirection: [-1, 0], advances: undefined }, { x: 160, width: 20 }],
])('finds the first character of a line that runs %s', (_way, more, expected) => {
  const line = block('甲乙丙丁', { advances: [1, 1, 1, 1], ...more });
  expect(locateSourceBlockSpan(line, 0, 1)).toMatchObject(expected);
});
