import { expect, test } from 'vitest';
import { matchIn, textsOf } from '#tests/helpers/placed-match.ts';
import { findCalculatedShares } from './calculated-shares.ts';

test('a calculation is money where its result is', () => {
  const text =
    '2031年3月2日\n88.20/7 = 12.6\n付款人\n12.6元\n95.2/8=11.9\n面积4*10 = 40\n面积：2.1*6=12.6\n40元\n126*0.1 = 12.6米';
  const known = ['12.6元', '40元'].map((sum) => matchIn(text, sum, {}, 'contract_amount'));
  expect(textsOf(findCalculatedShares(text, known))).toEqual(['88.20/7 = 12.6']);
});
