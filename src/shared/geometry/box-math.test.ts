import { expect, test } from 'vitest';
import { boundingBoxOfBoxes, boxOverlapRatio, intersectBoxes, shareWithin } from './box-math.ts';

const rect = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });
const box = { ...rect(0, 0, 10, 10), pageNumber: 2 };

test.each([
  ['overlapping', rect(5, 8, 10, 10), { ...rect(5, 8, 5, 2), pageNumber: 2 }],
  ['touching', rect(10, 0, 5, 5), undefined],
  ['apart on both axes', rect(20, 20, 5, 5), undefined],
  ['not a number', rect(Number.NaN, 0, 5, 5), undefined],
])('a box cut to another: %s', (_name, other, expected) => {
  expect(intersectBoxes(box, other)).toEqual(expected);
});

test('an overlap is measured against the smaller box, a share against the inner one', () => {
  const small = rect(0, 0, 5, 5);
  expect([boxOverlapRatio(box, small), shareWithin(box, small), shareWithin(small, box)]).toEqual([
    1, 0.25, 1,
  ]);
});

test('a bounding box is a bare rectangle, also of one box', () => {
  expect(boundingBoxOfBoxes([box])).toEqual(rect(0, 0, 10, 10));
  expect(boundingBoxOfBoxes([box, rect(-5, 8, 2, 12)])).toEqual(rect(-5, 0, 15, 20));
});
