import { expect, test } from 'vitest';
import { matchAt, places } from '#tests/helpers/placed-match.ts';
import { findRepeatedFirms } from './repeated-firms.ts';

test.each([
  // The model has seen the first two places.
  ['由砺岚发货，砺岚验收。砺岚检验员签字，《砺岚史话》', '砺岚', ['砺岚@11']],
  ['由ZEK发货，ZEK验收。ZEK检验员签字，ZEKO', 'ZEK', ['ZEK@13']],
  ['由星光照亮，星光灿烂，星光大道', '星光', []],
  [`由砺岚发货，砺岚验收。${'砺岚参数，'.repeat(9)}`, '砺岚', []],
])('what the model finds again and again in %s is a firm everywhere', (text, name, found) => {
  const meta = { source: 'ner_direct' } as const;
  const first = text.indexOf(name);
  const seen = [first, text.indexOf(name, first + 1)].map((start) => matchAt('org_name', name, start, meta));
  expect(places(findRepeatedFirms(text, seen))).toEqual(found);
});
