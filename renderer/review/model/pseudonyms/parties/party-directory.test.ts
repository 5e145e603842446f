import { expect, test } from 'vitest';
import { buildPartyDirectory } from './party-directory.ts';
import { roleAtName } from './role-terms.ts';

test.each([
  ['被上诉人（原审被告）：张三，男', { 张三: '被上诉人' }],
  ['（原审被告）：张三', {}],
  ['原告：董明远，男。被告：欧某某。', { 董明远: '原告', 欧某某: '被告' }],
  ['证人：张三。', { 张三: null }],
  ['证人：张三。原告：张三。被告：张三。', { 张三: '原告' }],
  ['民初123号原告：欧阳某1', { 欧阳某1: '原告' }],
  ['经查原告：张三', {}],
  ['原告 于被告协商', {}],
  ['甲方　北京甲乙有限公司（以下简称甲方）', { 北京甲乙有限公司: '甲方' }],
  [
    '原告：甲乙科技有限公司（曾用名：丙丁商贸有限公司）',
    { 甲乙科技有限公司: '原告', 丙丁商贸有限公司: '原告' },
  ],
  ['原告：甲乙有限公司（北京）', { 甲乙有限公司: '原告', '甲乙有限公司（北京）': '原告' }],
])('%s declares %j', (text, titles) => {
  const { subjects, orgs } = buildPartyDirectory(text);
  const parties = [...subjects.values(), ...orgs.values()];
  expect(Object.fromEntries(parties.map(({ name, mainTitle }) => [name, mainTitle]))).toEqual(titles);
});

test('an organisation is found across a line break', () => {
  const { ofOrg } = buildPartyDirectory('被告：北京甲乙科技\n有限公司');
  expect(ofOrg('北京甲乙科技有限公司', 3)).toMatchObject({ mainTitle: '被告', nature: '公司' });
  expect(ofOrg('北京甲乙科技发展公司', 3)).toBeNull();
});

test.each([
  ['原告（甲方）：张三', { roleFamily: '原告' }],
  ['被告人张三', { roleFamily: '被告' }],
  ['证人张三', { identityTerm: '证人' }],
  ['上诉人（原审被告、反诉原告）：张三', { roleFamily: '上诉人' }],
  ['原告方张三', null],
])('the role in %s is %j', (text, role) => {
  expect(roleAtName(text, text.indexOf('张三'))).toEqual(role);
});
