import { expect, test } from 'vitest';
import { textPlaces } from './text-places.ts';

test.each([
  ['由Acme、ＡＣＭＥ和 a c m e 承办', 'ACME', ['Acme', 'ＡＣＭＥ', 'a c m e']],
  ['O’Brien到场，Ｏ＇ＢＲＩＥＮ签字', "o'brien", ['O’Brien', 'Ｏ＇ＢＲＩＥＮ']],
  // A short text stands in other words by chance, unless it was taken from one.
  ['ace in PALACE, Ace', 'ACE', ['ace', 'ACE', 'Ace']],
  ['ACE in Palace', 'ace', ['ACE', 'ace']],
  ['Holding，holdings', 'HOLDING', ['Holding', 'holding']],
  ['a a', ' ', []],
])('in %j stands %j', (text, wanted, places) => {
  expect(textPlaces(text)(wanted).map(({ start, end }) => text.slice(start, end))).toEqual(places);
});
