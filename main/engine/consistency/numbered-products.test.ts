import { expect, test } from 'vitest';
import { matchIn, textsOf } from '#tests/helpers/placed-match.ts';
import { findNumberedProducts } from './numbered-products.ts';

test.each([
  [
    '产品（石岭远航二号、岚禾一号、岚禾二号）。涉及石岭远航二号的案件',
    ['石岭远航二号', '石岭远航二号', '岚禾一号'],
  ],
  ['产品（石岭远航二\n号、岚禾二号）', ['石岭远航二\n号']],
  ['产品（石岭远航二号、岚禾三号）和岚禾二号', []],
])('the funds beside 岚禾二号 in %s', (text, found) => {
  expect(textsOf(findNumberedProducts(text, [matchIn(text, '岚禾二号', {}, 'org_name')]))).toEqual(found);
});
