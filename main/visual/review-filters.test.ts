/*
 * Checks the filters for seals and signatures just at their limits, using a mark of 100 × 100 so
 * that shared pixels read directly as percentages.
 */
import { expect, test } from 'vitest';
import { unionArea } from './box-overlap.ts';
import { filterSealReview, pageNumberBoxes, suppressSignatureFalsePositives } from './review-filters.ts';

const box = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });
const MARK = box(100, 100, 100, 100);

test('what boxes share counts once', () => {
  // 100 + 100 - 25 shared + 1 = 176; the box of 2 × 2 lies inside both large ones and adds
  // nothing.
  expect(unionArea([box(0, 0, 10, 10), box(5, 5, 10, 10), box(6, 6, 2, 2), box(0, 30, 1, 1)])).toBe(176);
});

test.each([
  { why: '29 % on a face', stays: true, faces: [box(171, 100, 100, 100)] },
  { why: '30 % on a face', stays: false, faces: [box(170, 100, 100, 100)] },
  { why: 'under print', stays: false, textBoxes: [box(0, 100, 900, 60)] },
  { why: 'under print at the edge', stays: true, textBoxes: [MARK], width: 205 },
  { why: 'dark', stays: false, ink: { darkRatio: 0.2 } },
  { why: 'all colour', stays: false, ink: { colorRatio: 0.58 } },
])('a weak seal $why stays: $stays', ({ stays, faces = [], textBoxes = [], width = 1000, ink }) => {
  expect(filterSealReview([{ ...MARK, ...ink }], { faces, textBoxes, width })).toHaveLength(stays ? 1 : 0);
});

test('a signature goes inside a seal or for two lines of print, but not inside a picture', () => {
  // Two lines of 10 pixels cover 20 % of the mark, just over the 18 % that makes it print. One
  // line is not enough, even if it covers everything.
  const textRects = [box(0, 100, 900, 10), box(0, 150, 900, 10)];
  const half = [box(100, 100, 50, 100)];
  const judge = (around: object) => suppressSignatureFalsePositives([MARK], { textRects, ...around });
  const printless = { textRects: [] };
  expect(judge({ ...printless, sealRects: half }).kept).toEqual([MARK]);
  expect(judge({ ...printless, sealRects: [MARK] })).toMatchObject({ kept: [], suppressedBySeal: 1 });
  expect(judge({})).toMatchObject({ kept: [], suppressedPrintedTextBoxes: [MARK] });
  expect(judge({ imageRects: half }).kept).toEqual([MARK]);
  expect(judge({ textRects: [MARK] }).kept).toEqual([MARK]);
});

test('a page number is no signature, initials that read like one are', () => {
  const page = { width: 1240, height: 1754 };
  const isKept = (text: string, mark: ReturnType<typeof box>) => {
    const pageNumbers = pageNumberBoxes([{ text, box: mark }], page);
    return suppressSignatureFalsePositives([mark], { pageNumbers }).kept.length === 1;
  };
  // Its centre lies at 1597 of 1754, about 9 % from the foot, and its 24 pixels are below the
  // limit of 43.85.
  const foot = box(1036, 1585, 67, 24);
  expect(['3 / 12', '- 3 -', '17'].map((text) => isKept(text, foot))).toEqual([false, false, false]);
  // The first two are in the margin as well, but 60 and 100 pixels are too large for a page
  // number; the third has the wrong text.
  expect([isKept('17', box(1000, 1640, 80, 60)), isKept('17', MARK), isKept('王1', foot)]).toEqual([
    true,
    true,
    true,
  ]);
});
