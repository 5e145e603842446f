import { expect, it } from 'vitest';
import { compactTimestamp } from './compact-timestamp.ts';

it('stamps the local time', () => {
  expect(compactTimestamp(new Date(2026, 6, 31, 9, 5))).toBe('20260731_0905');
});
