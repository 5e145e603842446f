import { expect, test } from 'vitest';
import { matchAt, textsOf } from '#tests/helpers/placed-match.ts';
import { withoutSeldomNames } from './seldom-names.ts';

test.each([
  ['因⟦车险⟧赔付，车险到期，车险续保', '', []],
  ['不合⟦常理⟧，有违常理，常理可知', '', []],
  ['不合⟦常理⟧，有违常理，常理可知', '常理', ['常理']],
  // Seen at most places, or seldom named at all
  ['⟦高峰⟧离开，⟦高峰⟧未付款，登上高峰', '', ['高峰', '高峰']],
  ['不合⟦常理⟧，有违常理', '', ['常理']],
  ['⟦钱多多⟧来了，⟦钱多多⟧你看，⟦多多⟧别急', '', ['钱多多', '钱多多', '多多']],
  ['被告⟦高峰⟧在高峰期驾车，高峰期拥堵，高峰路，高峰镇，高峰论坛', '', ['高峰']],
])('of %s only people stay', (marked, introduced, expected) => {
  const text = marked.replace(/[⟦⟧]/g, '');
  const found = [...marked.matchAll(/⟦([^⟧]+)⟧/g)].map(({ 1: name, index }, at) =>
    matchAt('name_cn', name, index - 2 * at),
  );
  const known = introduced ? [matchAt('name_cn', introduced, 0)] : [];
  expect(textsOf(withoutSeldomNames(text, found, known))).toEqual(expected);
});
