/*
 * Checks that counts are compared per hash, so fewer texts never pass for more.
 */
import { expect, test } from 'vitest';
import { masksMore, printOfMasked } from './review-print.ts';

test('a review masks no more than before while it is the same, also where two texts share a hash', () => {
  // Both words share one FNV-1a hash, counted 3 here and 2 after the slice.
  const masked = ['costarring', 'costarring', 'liquid'];
  const before = printOfMasked(masked);
  expect(masksMore(printOfMasked(masked), before)).toBe(false);
  expect(masksMore(printOfMasked(masked.slice(1)), before)).toBe(false);
  expect(masksMore(printOfMasked([...masked, '张三']), before)).toBe(true);
});
