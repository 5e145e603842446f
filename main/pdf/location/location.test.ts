/*
 * Checks where a match's boxes land, using blocks so plain that each expected rectangle can be
 * worked out by hand. Small builders make the blocks and matches, which then go through the
 * locating functions, the joining of pieces, or the re-anchoring of a one-page document. The page
 * text comes from grouping the blocks into rows, which also gives the blocks the offsets that
 * re-anchoring reads, so the grouping has to run before it.
 */
import { describe, expect, test } from 'vitest';
import { groupPdfTextRows } from '#main/canonical/pdf/text-rows.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { PdfTextBlock } from '#shared/pdf/source-page.ts';
import { findBboxForMatch, findBboxForMatchFuzzy } from './find-bbox-for-match.ts';
import { findBboxForMatchInPage } from './find-bbox-in-page.ts';
import { APPROXIMATE_BOX_NOTES, reanchorApproximateBoxes } from './reanchor-approximate-boxes.ts';
import { mergeAdjacentSubBoxes } from './sub-boxes.ts';

const box = (x: number, y: number, width: number, height = 10): Rect => ({ x, y, width, height });

/** Each character is 10 wide. */
function block(text: string, x: number, y: number, fields: Partial<PdfTextBlock> = {}): PdfTextBlock {
  // The width counts code points, not UTF-16 units, so 𠮷 is 10 wide although its length is 2. The
  // fields come last and can replace the computed box.
  return { text, pageNumber: 1, ...box(x, y, 10 * [...text].length), ...fields };
}

/**
 * The estimated anchor reason marks the match as a guess, without which re-anchoring would hand it
 * back as it is. A `meta` among the fields replaces the whole object.
 */
const match = (original: string, start: number, fields: Partial<PIIMatch> = {}): PIIMatch => ({
  type: 'name',
  original,
  masked: '*',
  position: { start, end: start + original.length },
  confidence: 1,
  meta: { anchorReason: APPROXIMATE_BOX_NOTES.estimated },
  ...fields,
});

function reanchor(
  found: PIIMatch,
  textBlocks: PdfTextBlock[],
  text = groupPdfTextRows(textBlocks).text,
): PIIMatch {
  return reanchorApproximateBoxes([found], [{ text, textBlocks, pageWidth: 200, pageHeight: 200 }])[0];
}

/**
 * A missing answer becomes an empty list, so it fails the comparison instead of throwing.
 */
const rounded = (boxes: Rect[] = []) =>
  boxes.map(({ x, y, width, height }) => [x, y, width, height].map(Math.round));

// Starts are UTF-16 offsets into the page text. In the last case 𠮷 takes units 0 and 1 and 田 unit
// 2, so start 3 is the third character, at x = 20.
test.each<[string, PdfTextBlock[], string, number, Rect[]]>([
  ['twice on a line', [block('张三诉张三', 0, 0)], '张三', 3, [box(30, 0, 20)]],
  [
    'at the end of a long line',
    [block(`${'文'.repeat(12)}张三`, 0, 0), block('张三', 0, 20)],
    '张三',
    12,
    [box(120, 0, 20)],
  ],
  [
    'over two lines',
    [block('张三诉张', 0, 0), block('三', 0, 20)],
    '张\n三',
    3,
    [box(30, 0, 10), box(0, 20, 10)],
  ],
  ['after a character of two units', [block('𠮷田张三', 0, 0)], '张三', 3, [box(20, 0, 20)]],
])('every locator finds a name %s', (_name, blocks, text, start, expected) => {
  const pageText = groupPdfTextRows(blocks).text;
  const found = match(text, start);
  const anchored = reanchor(found, blocks);
  const answers = [
    findBboxForMatchInPage(start, start + text.length, text, blocks, pageText, 'name'),
    findBboxForMatch(found, blocks, pageText),
    anchored.bboxes ?? [anchored.bbox!],
  ];
  expect(answers.map(rounded)).toEqual(answers.map(() => rounded(expected)));
});

test('a name that is spread over two blocks gets one box, though it stands whole far away', () => {
  const blocks = [block('张', 0, 0), block('三', 20, 0), block(`${'文'.repeat(50)}张三`, 0, 20)];
  const pageText = groupPdfTextRows(blocks).text;
  expect(findBboxForMatchInPage(0, 2, '张三', blocks, pageText, 'name')).toEqual([box(0, 0, 30)]);
  expect(findBboxForMatchInPage(0, 2, '李四', blocks, pageText, 'name')).toBeUndefined();
  // Offset 99 lies beyond this page's text, so the characters alone must lead to the box.
  expect(findBboxForMatchFuzzy(match('张 三', 99), blocks, pageText)).toEqual([box(0, 0, 30)]);
});

test('pieces join unless they are too far apart, in other cells or parted by other text', () => {
  // The pieces stand right to left to show that they get sorted. The gap is 20 - 10 = 10 at height
  // 10: a factor of 1.25 allows 12.5, one of 0.85 only 8.5.
  const pieces = [box(20, 0, 10), box(0, 0, 10)];
  expect(mergeAdjacentSubBoxes(pieces, 1.25)).toEqual([box(0, 0, 30)]);
  expect(mergeAdjacentSubBoxes(pieces, 0.85)).toHaveLength(2);
  expect(mergeAdjacentSubBoxes(pieces, 1.25, [box(12, 0, 5)])).toHaveLength(2);
  expect(mergeAdjacentSubBoxes([{ ...pieces[0], cellKey: '0:0:1' }, pieces[1]], 1.25)).toHaveLength(2);
});

describe('re-anchoring', () => {
  test('cuts a match out of a recognised paragraph', () => {
    const text = `${'文'.repeat(19)}张三${'文'.repeat(29)}`;
    const { bboxes, meta } = reanchor(match('张三', 19), [
      block(text, 0, 0, { ...box(0, 0, 100, 50), qualitySource: 'ocr' }),
    ]);
    expect(rounded(bboxes)).toEqual(rounded([box(90, 10, 10), box(0, 20, 10)]));
    expect(meta).toMatchObject({ bboxSource: 'block-proportional', blockType: 'text' });
  });

  test('is not misled by a page text that was tidied after the blocks got their offsets', () => {
    const blocks = [block('-1-', 0, 0), block('原告方张三', 0, 20)];
    // Called only for the offsets it leaves on the blocks. They count the page number line, which
    // the text passed below no longer has.
    groupPdfTextRows(blocks);
    const { bbox, meta } = reanchor(match('张三', 3), blocks, '原告方张三');
    expect([rounded([bbox!]), meta.bboxSource]).toEqual([rounded([box(30, 20, 20)]), 'text-layer']);
  });

  test('keeps the guess where it finds nothing or too much, and leaves sure boxes alone', () => {
    const guess = match('张', 0, { bbox: box(1, 2, 3) });
    // The first block lacks the character. The second would give a box of 22500, above a quarter
    // of the 200 by 200 page, which is 10000.
    for (const other of [block('李', 0, 0), block('张', 0, 0, box(0, 0, 150, 150))]) {
      expect(reanchor(guess, [other])).toMatchObject({ bbox: guess.bbox, meta: { bboxSource: 'default' } });
    }
    const sure = match('张', 0, { meta: { anchorStatus: 'ok' } });
    expect(reanchor(sure, [block('张', 0, 0)])).toBe(sure);
  });
});
