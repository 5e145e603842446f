import { expect, test } from 'vitest';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { findWatermarkDigits } from './watermark-digits.ts';

test.each([
  ['王小明1234 王小明1234\n王小明1234\n王小明12342024年5月，小明1234 王小明2023年', 5],
  ['王小明1234 王小明1234', 0],
  ['王小明2020年、王小明2020年、王小明2020年、王小明5000元', 0],
])('digits of a number behind the name in a watermark: %j', (text, count) => {
  const people = [...text.matchAll(/王?小明/g)].map(({ 0: name, index }) => matchAt('name_cn', name, index));
  const found = findWatermarkDigits(text, people);
  expect(found.map(({ original }) => original)).toEqual(Array(count).fill('1234'));
});
