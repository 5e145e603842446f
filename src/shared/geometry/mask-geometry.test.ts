import { describe, expect, it } from 'vitest';
import { isRejectedEntity } from '#shared/workspace/finding-origin.ts';
import { isValidRect } from './box-math.ts';
import {
  matchBoxes,
  matchOffsets,
  matchPageNumbers,
  normalizePageNumberList,
  requireMatchPageNumber,
  singleMatchPageNumber,
  withMatchOffsets,
} from './mask-geometry.ts';
import { addRotations, normalizeRotation } from './rotation.ts';

const box = { x: 1, y: 1, width: 10, height: 5 };

it('turns any rotation to a quarter turn', () => {
  expect(['270', -90, 405, 44, 45, -45, 'abc'].map(normalizeRotation)).toEqual([270, 270, 90, 0, 90, 0, 0]);
  expect(addRotations(270, 180)).toBe(90);
});

describe('the boxes of a reviewed match', () => {
  it('come from the first list with boxes', () => {
    expect(matchBoxes({ meta: { bboxes: [], bbox: box } })).toEqual([box]);
    expect(matchBoxes({ meta: { bboxes: [], bbox: box }, _splitBboxes: [box, box] })).toHaveLength(2);
    expect(matchBoxes({})).toEqual([]);
  });

  it('must stand on a page and cover something', () => {
    expect(requireMatchPageNumber({ ...box, pageNumber: 3 }, { pageNumber: 2 })).toBe(3);
    expect(() => requireMatchPageNumber(box, { pageNumber: 1.5 })).toThrow(
      expect.objectContaining({ code: 'PDF_MASK_GEOMETRY_REQUIRED' }),
    );
    expect(
      [box, { ...box, width: '10' as never }, { ...box, height: 0 }, undefined].map(isValidRect),
    ).toEqual([true, false, false, false]);
  });
});

it('finds the pages of a match', () => {
  expect(normalizePageNumberList([3, '2', 2, 0, 7.5, 9], 5)).toEqual([2, 3]);
  expect(singleMatchPageNumber({ anchors: [{ pageNumber: 2 }, { pageNumber: 2 }] })).toBe(2);
  expect(singleMatchPageNumber({ anchors: [{ pageNumber: 2 }, { pageNumber: 3 }] })).toBeUndefined();
  expect(matchPageNumbers({ pageNumber: 4, meta: { bboxes: [box, { ...box, pageNumber: 2 }] } })).toEqual([
    2, 4,
  ]);
});

it('moves the offsets that a match has', () => {
  expect(matchOffsets({ position: { start: 5, end: 5 } })).toBeUndefined();
  expect(matchOffsets({ startOffset: 0, endOffset: 2 })).toEqual({ start: 0, end: 2 });
  const match = { position: { start: 1, end: 2 }, endOffset: 2 };
  expect(withMatchOffsets(match, 7, 9)).toEqual({ position: { start: 7, end: 9 }, endOffset: 9 });
  expect(match.position.start).toBe(1);
  expect(isRejectedEntity({ meta: { reviewState: { status: 'rejected' } } })).toBe(true);
});
