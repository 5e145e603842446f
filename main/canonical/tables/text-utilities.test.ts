import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import {
  boxesOfMatch,
  buildPdfPageMappingIndex,
  estimateCharRangeGeometry,
  findPdfPageIndexForOffset,
  generateDefaultBboxForPage,
  maskKeepFirstChar,
  normalizeForMatching,
  pageNumberOfMatch,
  transformPointFromRotatedToOriginal,
} from './text-utilities.ts';

test('an offset of the joined text leads to its page', () => {
  const index = buildPdfPageMappingIndex([{ text: '0123456789' }, { text: '01234' }, { text: '' }]);
  expect(index).toEqual({ pageOffsets: [0, 11, 17], pageEnds: [10, 16, 17], totalTextLength: 17 });
  const pages = [-5, 0, 10, 11, 16, 17, 99, Number.NaN].map((offset) =>
    findPdfPageIndexForOffset(offset, index),
  );
  expect(pages).toEqual([0, 0, 0, 1, 1, 2, 2, 0]);
  expect(findPdfPageIndexForOffset(3, buildPdfPageMappingIndex([]))).toBe(0);
});

test('numbers read by OCR compare equal to what was printed', () => {
  expect(normalizeForMatching('138-OO13 8oo1 | “ｌ”')).toBe('138001380' + '0111');
});

test('points and character ranges are carried over to the page', () => {
  const turned = [0, 90, 180, 270].map((rotation) =>
    transformPointFromRotatedToOriginal(10, 20, rotation, 600, 800),
  );
  expect(turned).toEqual([
    [10, 20],
    [20, 790],
    [590, 780],
    [580, 10],
  ]);
  expect(estimateCharRangeGeometry('合同12', 2, 4, 60)).toEqual({ offset: 40, width: 20 });
});

test('a match gives its page and its usable boxes, wherever it carries them', () => {
  const box = { x: 1, y: 2, width: 3, height: 4 };
  const base: PIIMatch = {
    type: 'phone',
    original: '1',
    masked: '*',
    position: { start: 0, end: 1 },
    confidence: 1,
    meta: {},
  };
  expect([pageNumberOfMatch(base), boxesOfMatch(base)]).toEqual([0, []]);
  const inMeta = { ...base, meta: { bbox: { ...box, pageNumber: 3 } } };
  expect([pageNumberOfMatch(inMeta), boxesOfMatch(inMeta)]).toEqual([3, [{ ...box, pageNumber: 3 }]]);
  const listed = { ...base, pageNumber: 2, bboxes: [{ ...box, width: 0 }, box], meta: { pageNumber: 9 } };
  expect([pageNumberOfMatch(listed), boxesOfMatch(listed)]).toEqual([2, [box]]);
  expect(generateDefaultBboxForPage('张三', [{ x: 1, y: 2 }, box])).toEqual({
    x: 21,
    y: 2,
    width: 20,
    height: 4,
  });
  expect(generateDefaultBboxForPage('张三', [])).toEqual({ x: 120, y: 100, width: 20, height: 20 });
});

test('the first character of a name stays readable unless it is all there is', () => {
  expect(['张三丰', '𠮷田', '张', ''].map(maskKeepFirstChar)).toEqual(['张**', '𠮷*', '*', '*']);
});
