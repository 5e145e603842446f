import { expect, it } from 'vitest';
import { LinearPattern } from './linear-pattern.ts';

const PATTERNS = [
  '(?<head>a{1,3}b)?[ab]{2,4}?c(?:(?!ca)[abc]){0,3}b?',
  '(?:a|ab)(?:c|bcb|b)*(?<tail>a)?(?<!cca)',
  '[abc]{1,5}?(?:ab|ba|c{2})(?=a|b)',
  '(?:a*b)+c|[bc]+a',
];

it('finds what the plain regular expression finds, groups included', () => {
  let seed = 7;
  const next = (range: number) => {
    seed = (seed * 48271) % 2147483647;
    return seed % range;
  };
  for (let round = 0; round < 400; round++) {
    const text = Array.from({ length: 40 }, () => 'aabbc'[next(5)]).join('');
    for (const source of PATTERNS) {
      const expected = [...text.matchAll(new RegExp(source, 'g'))].map((match) => [
        match.index,
        match[0],
        { ...match.groups },
      ]);
      const pattern = new LinearPattern(source, { landmark: /[abc]/, reach: 0 });
      const found = pattern.matchAll(text).map((match) => [match.start, match.text, match.groups]);
      expect(found, `${source} in ${text}`).toEqual(expected);
    }
  }
});

it('takes no longer than the text where pieces compete for the same characters', () => {
  const pattern = new LinearPattern('(?:a{2,30}b?){0,9}a{2,50}(?:a*b)*a{0,80}?c', {
    landmark: /a/,
    reach: 0,
  });
  expect(pattern.matchAll('a'.repeat(20_000))).toEqual([]);
  const [match] = pattern.matchAll(`${'a'.repeat(300)}c`);
  expect(match.end).toBe(301);
});
