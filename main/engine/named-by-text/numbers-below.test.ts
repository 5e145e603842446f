import { expect, test } from 'vitest';
import { matchAt, textsOf } from '#tests/helpers/placed-match.ts';
import { findNumbersBelow } from './numbers-below.ts';

test.each([
  [
    'QQ：12345678 小田\n\n23456789 小程\n345678901 阿青\n4567890 阿青\n',
    ['23456789', '345678901', '4567890'],
  ],
  ['QQ：12345678\n23456789\n', ['23456789']],
  // Without a remark there is another column, and a date or a longer number is something else.
  ['QQ：12345678 小田\n23456789\n', []],
  ['QQ：12345678\n20230507\n23456789\n', []],
  ['QQ：12345678\n23456789012\n', []],
  // The cells of a table: the next one may hold a sum.
  ['QQ\n12345678\n15000000\n', []],
])('the numbers below a labelled one are of its kind: %j', (text, numbers) => {
  const known = matchAt('wechat_id', '12345678', text.indexOf('12345678'));
  expect(textsOf(findNumbersBelow(text, [known]))).toEqual(numbers);
});
