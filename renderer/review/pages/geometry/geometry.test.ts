import { expect, test } from 'vitest';
import { listPdfUnlocatedEntities } from '#renderer/review/model/entities/pages/unlocated.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { movedRect, resizedRect } from '../overlay/drag-geometry.ts';
import { absorbMergedCandidates } from './duplicates.ts';
import { pageBoxesOf, revalidateEntityBoxes, withAdjustedBox } from './entity-boxes.ts';
import { formatPageList } from './page-numbers.ts';
import { rectCoverageRatio } from './rects.ts';

const PAGE = { width: 600, height: 800 };
const METRICS = { 1: PAGE, 2: PAGE };
const OCR = { ocrImageWidth: 1200, ocrImageHeight: 1600 };
const rect = (x: number, y: number, width = 40, height = 20) => ({ x, y, width, height });
const finding = (meta: ReviewEntity['meta'], more = {}): ReviewEntity => ({
  id: 'a',
  type: 'name_cn',
  text: '张三',
  startOffset: -1,
  endOffset: -1,
  pageNumber: 1,
  meta,
  ...more,
});

test('moving one box of a recognised finding leaves the others at their places', () => {
  const entity = finding({ ...OCR, bboxes: [rect(100, 100), { ...rect(200, 200), pageNumber: 2 }] });
  const moved = withAdjustedBox(entity, 0, rect(7, 8), METRICS)!;
  expect(pageBoxesOf(moved, METRICS)).toMatchObject([
    rect(7, 8),
    { ...rect(100, 100, 20, 10), pageNumber: 2 },
  ]);
  expect(moved.meta.userAdjusted).toBe(true);
  expect(withAdjustedBox(entity, 0, rect(7, 8), { 1: PAGE })).toBeUndefined();
});

test('a finding whose box lies on no page is kept for the gate, and a second check changes nothing', () => {
  const options = { pageCount: 2, pageMetrics: METRICS };
  const list = [finding({ ...OCR, bbox: rect(100, 100) }), finding({ bbox: rect(900, 0) }, { text: '李四' })];
  const checked = revalidateEntityBoxes(list, options);
  expect(checked[0].meta.bbox).toMatchObject(rect(50, 50, 20, 10));
  expect(listPdfUnlocatedEntities(checked).map(({ text }) => text)).toEqual(['李四']);
  expect(revalidateEntityBoxes(checked, options)).toBe(checked);
});

test('a later check adds only what the list lacks at its place', () => {
  const list = [
    finding({ bbox: rect(50, 50) }, { deleted: true }),
    finding({ ...OCR, bbox: rect(100, 100, 80, 40) }),
    finding({ bbox: rect(50, 80) }),
  ];
  const fresh = finding({ bbox: rect(300, 300) });
  const candidates = [finding({ bbox: rect(52, 80) }), fresh, finding({ bbox: rect(301, 300) })];
  expect(absorbMergedCandidates(list, candidates)).toEqual([fresh]);
});

test('a dragged box stays on its page and keeps a size', () => {
  expect(movedRect(rect(10, 10), [-99, 9999], PAGE)).toEqual(rect(0, 780));
  expect(resizedRect(rect(10, 10), 'w', [99, 99], PAGE)).toEqual(rect(44, 10, 6));
  expect(resizedRect(rect(10, 10), 'ne', [999, -99], PAGE)).toEqual(rect(10, 0, 590, 30));
});

test('overlapping covers count once; pages are listed in runs', () => {
  const half = rect(0, 0, 5, 10);
  expect(rectCoverageRatio(rect(0, 0, 10, 10), [half, half, rect(0, 5, 20, 20)])).toBe(0.75);
  expect(formatPageList([5, 3, 3, 0, 2, 1])).toBe('1–3、5，总 4 页');
});
