import { expect, test } from 'vitest';
import { replaceSpans } from './replace-spans.ts';

test.each([
  ['one after the other', [0, 2], [4, 6], '甲cd乙gh'],
  ['the end of the second beyond the first', [0, 3], [2, 5], '甲fgh'],
  ['the second within the first', [0, 6], [2, 4], '甲gh'],
])('%s leaves no letter of either', (_, [a, b], [c, d], written) => {
  const spans = [
    { start: a, end: b, replacement: '甲' },
    { start: c, end: d, replacement: '乙' },
  ];
  expect(replaceSpans('abcdefgh', spans)).toBe(written);
});
