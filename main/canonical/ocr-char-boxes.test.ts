import { expect, it } from 'vitest';
import type { SourceCharBox } from '#shared/geometry/boxes.ts';
import { charBoxesBounds, charBoxesUsable } from './ocr-char-boxes.ts';

const box = (char: string, left: number, right: number): SourceCharBox => ({
  char,
  bbox: [
    [left, 10],
    [right, 10],
    [right, 30],
    [left, 30],
  ],
});

it('takes character boxes only when they cover enough of their line', () => {
  const boxes = [box('甲', 0, 20), box('乙', 20, 45)];
  expect(charBoxesBounds(boxes)).toEqual({ x: 0, y: 10, width: 45, height: 20 });
  expect(charBoxesBounds([box('甲', 7, 7)])).toBeUndefined();
  expect(charBoxesBounds([])).toBeUndefined();
  expect(charBoxesUsable(boxes, '甲乙丙丁', { width: 100 })).toBe(true);
  expect(charBoxesUsable(boxes, '甲乙丙丁', { width: 101 })).toBe(false);
  expect(charBoxesUsable([], '甲 乙 丙', { width: 100 })).toBe(true);
});
