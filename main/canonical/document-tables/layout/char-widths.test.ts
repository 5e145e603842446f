/*
 * Checks the shares of a line's width that its characters take up, including indexes out of range.
 */
import { expect, it } from 'vitest';
import { charWidthRatioSpan, charWidthWeight, weightedTextWidth } from './char-widths.ts';

// 张三12 weighs 2 + 2 + 1.3 + 1.3 = 6.6. The end is inclusive: 99 becomes 3, and 0 is raised to the
// start, 2.
it.each([
  ['张三12', 2, 3, 4 / 6.6, 1],
  ['张三12', 0, 1, 0, 4 / 6.6],
  ['张三12', 2, 99, 4 / 6.6, 1],
  ['张三12', 2, 0, 4 / 6.6, 5.3 / 6.6],
  ['', 3, 5, 0, 1],
])('finds the part of "%s" from %i to %i by character widths', (text, start, end, from, to) => {
  const { startRatio, endRatio } = charWidthRatioSpan(text, start, end);
  expect(startRatio).toBeCloseTo(from);
  expect(endRatio).toBeCloseTo(to);
});

it('weighs an ideographic space as a space, not as a wide character', () => {
  expect(charWidthWeight('\u3000')).toBe(0.25);
  expect(weightedTextWidth('（a [1')).toBeCloseTo(2 + 1 + 0.25 + 1.6 + 1.3);
});
