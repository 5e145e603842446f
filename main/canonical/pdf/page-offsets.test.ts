/*
 * Checks the index for pages of 10, 5 and 0 characters: a separator belongs to the page before it,
 * offsets out of range are clamped, and NaN leads to the first page.
 */
import { expect, test } from 'vitest';
import { buildPdfPageMappingIndex, findPdfPageIndexForOffset } from './page-offsets.ts';

test('an offset of the joined text leads to its page', () => {
  const index = buildPdfPageMappingIndex([{ text: '0123456789' }, { text: '01234' }, { text: '' }]);
  expect(index).toEqual({ pageOffsets: [0, 11, 17], pageEnds: [10, 16, 17], totalTextLength: 17 });
  const pages = [-5, 0, 10, 11, 16, 17, 99, Number.NaN].map((offset) =>
    findPdfPageIndexForOffset(offset, index),
  );
  expect(pages).toEqual([0, 0, 0, 1, 1, 2, 2, 0]);
  expect(findPdfPageIndexForOffset(3, buildPdfPageMappingIndex([]))).toBe(0);
});
