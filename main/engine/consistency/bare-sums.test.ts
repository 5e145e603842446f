import { expect, test } from 'vitest';
import { matchIn, textsOf } from '#tests/helpers/placed-match.ts';
import { findBareSums } from './bare-sums.ts';

test('a sum that the text names elsewhere is one in a calculation too', () => {
  const text =
    '收入23456.7元，价款1,234,500元，每天100元。(23456.7×20×40%)，（1234500－200000）×3%，100×21天，订单1234500，编号1234500-1，1234500×2台，23456.7㎡';
  const known = ['23456.7元', '1,234,500元', '100元'].map((sum) => matchIn(text, sum, {}, 'contract_amount'));
  expect(textsOf(findBareSums(text, known))).toEqual(['23456.7', '1234500', '1234500']);
});

test('a sum with its cents is one in each row', () => {
  const text = '房金\n180.00元\n房金\n180.00\n房金 180.00，180.00㎡，180房';
  const known = [matchIn(text, '180.00元', {}, 'contract_amount')];
  expect(textsOf(findBareSums(text, known))).toEqual(['180.00', '180.00']);
});
