import { expect, test } from 'vitest';
import { matchAt, textsOf } from '#tests/helpers/placed-match.ts';
import { withoutHouseholds } from './households.ts';

test('a name ends before 被', () => {
  const text = '申请人：林昌家被申请人：青禾公司';
  expect(textsOf(withoutHouseholds(text, [matchAt('name_cn', '林昌家被', 4)]))).toEqual(['林昌家']);
});

test.each([
  ['将林昌家放在一楼的酒盗走', ['林昌']],
  ['林昌家房屋后的窗户被剪断，来到林昌家，', ['林昌', '林昌']],
  ['林昌家称，林昌家房屋被拆', ['林昌家', '林昌家']],
  ['林昌家放在一楼的酒', ['林昌家']],
  ['原告林昌家与青禾公司签订合同，林昌家房屋', ['林昌家', '林昌家']],
  ['在被告林昌家中，林昌家房屋', ['林昌', '林昌']],
  ['联系人：林昌家\n林昌家房屋', ['林昌家', '林昌家']],
])('whose house it is in %s', (text, names) => {
  const matches = [...text.matchAll(/林昌家/g)].map(({ index }) => matchAt('name_cn', '林昌家', index));
  expect(textsOf(withoutHouseholds(text, matches))).toEqual(names);
});
