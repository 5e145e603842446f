import { expect, it } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withWholeSum } from './whole-sums.ts';

it.each([
  ['单价\n⟦8⟧. 1234002\n金额', '8. 1234002'],
  ['单价 ⟦8⟧.5', '8.5'],
  ['共计⟦8.5⟧. 2', '8.5'],
  ['共计⟦300⟧. 2. 付款', '300'],
  ['共计⟦300⟧. 3月5日', '300'],
])('leaves no part of a sum readable: %j', (marked, expected) => {
  const [before, original] = marked.split(/[⟦⟧]/);
  const position = { start: before.length, end: before.length + original.length };
  const match: PIIMatch = {
    type: 'contract_amount',
    original,
    masked: '*',
    position,
    confidence: 0.9,
    meta: {},
  };
  const text = marked.replace(/[⟦⟧]/g, '');
  const whole = withWholeSum(text, match);
  expect(whole.original).toBe(expected);
  expect(text.slice(whole.position.start, whole.position.end)).toBe(expected);
});
