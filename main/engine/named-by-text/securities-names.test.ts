import { expect, test } from 'vitest';
import { matchIn, textsOf } from '#tests/helpers/placed-match.ts';
import { withSecuritiesNames } from './securities-names.ts';

test.each([
  ['证券代码：600999证券简称：石岭重机公告编号：2015-012', ['石岭重机', '600999']],
  ['股票简称：*ST石岭 股票代码 600999,900999，编号：600998', ['*ST石岭', '600999', '900999']],
  ['证券简称：海宁证券证券代码：600999', ['海宁证券', '600999']],
  ['公司代码：600999   公司代码：1000', ['600999']],
  [
    '云帆股份（600999）、石岭音响（600998）和海宁生活（600997），住青州市（600996）',
    ['云帆股份', '石岭音响', '海宁生活', '600999', '600998', '600997'],
  ],
  ['云帆股份，石岭大学（610000）', ['云帆股份']],
  ['云帆股份（600999）买入石和股份（600998）', ['云帆股份', '600999']],
])('the companies in %s, and their codes', (text, names) => {
  const known = text.includes('云帆') ? [matchIn(text, '云帆股份', {}, 'org_name')] : [];
  expect(textsOf(withSecuritiesNames(text, known))).toEqual(names);
});
