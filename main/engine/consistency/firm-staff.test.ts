import { expect, test } from 'vitest';
import { matchIn, places } from '#tests/helpers/placed-match.ts';
import { findFirmsByStaff, findLargeFirms } from './firm-staff.ts';

test.each([
  ['从航芯那边借用。航芯到场，联系航芯的同事。航芯新设备', ['航芯@8', '航芯@15', '航芯@21']],
  ['从航芯借用两台。航芯人员到场，航芯工程师签字。航芯的同事', []],
])('a guess is a firm throughout %s where the text speaks of its people', (text, found) => {
  const guess = matchIn(text, '航芯', { source: 'ner_direct' }, 'org_name');
  expect(places(findFirmsByStaff(text, [guess]))).toEqual(found);
});

test('a large firm is meant where the text speaks of its people, not of its products', () => {
  const text = '催海尔客服回电，曾任格力华东大区经理，用格力空调，清洗海尔冰箱';
  expect(places(findLargeFirms(text, []))).toEqual(['海尔@1', '格力@10']);
});

test('a large firm that the text names in full is meant wherever its goods are not', () => {
  const text = '被告：青州海信贸易有限公司。后海信拒绝付款，海信电视已退';
  const firm = matchIn(text, '青州海信贸易有限公司', {}, 'org_name');
  expect(places(findLargeFirms(text, [firm]))).toEqual(['海信@15']);
});
