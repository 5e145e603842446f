import { expect, it } from 'vitest';
import { countPatternOccurrences, findPatternMatches } from './literal-finder.ts';

function places(text: string, patterns: string[]): Record<string, number[]> {
  const found = findPatternMatches(text, patterns);
  return Object.fromEntries([...found].map(([pattern, list]) => [pattern, list.map(({ start }) => start)]));
}

it('finds every pattern, also inside another one, and none over itself', () => {
  expect(places('张三丰和张三，aaaa', ['张三丰', '三丰', '张三', 'aa', 'A', '', '张三'])).toEqual({
    张三丰: [0],
    三丰: [1],
    张三: [0, 4],
    aa: [7, 9],
    A: [],
  });
  expect(places('𠮷田', ['田'])).toEqual({ 田: [2] });
  expect(places('', ['a'])).toEqual({ a: [] });
  expect(places('a', [''])).toEqual({});
});

it('finds what a search for each pattern alone finds', () => {
  const text = 'abcabcababcbcaabbcc'.repeat(3);
  const patterns = ['a', 'ab', 'abc', 'bca', 'cab', 'abab', 'bcb', 'ccab', 'zz'];
  for (const [pattern, count] of countPatternOccurrences(text, patterns)) {
    expect(count, pattern).toBe(text.split(pattern).length - 1);
  }
});
