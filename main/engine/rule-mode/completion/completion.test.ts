import { expect, test } from 'vitest';
import { matchIn, places } from '#tests/helpers/placed-match.ts';
import { applyFinalOrgBoundaryGate } from './boundary-repair.ts';
import { backfillGlossaryAbbreviations } from './glossary-abbreviations.ts';
import { detectKinshipAndRoleNames } from './kinship-names.ts';
import { applyPrimaryPartyConsistency } from './party-consistency.ts';

test('the organisations at the head of a judgment are found in its reasons, and those of a contract are not', () => {
  const name = '深圳甲乙科技有限公司';
  const text = `法院民事判决书\n被告：${name}，住所地深圳。\n经查，${name}未答辩。`;
  const company = matchIn(text, name, { source: 'role_line_org' }, 'org_name');
  const found = applyPrimaryPartyConsistency([company], text, 'judgment').slice(1);
  expect(places(found)).toEqual([`${name}@${text.lastIndexOf(name)}`]);
  const contract = text.replace('民事判决书', '采购合同');
  const party = matchIn(contract, name, { source: 'role_line_org' }, 'org_name');
  expect(applyPrimaryPartyConsistency([party], contract, 'contract')).toHaveLength(1);
});

test('names stand beside kinship words, in brackets and behind roles', () => {
  const text =
    '其父亲李建国，到场的有王晓明之母，证人（张秀兰、刘伟东）作证，被害人陈志强因故缺席，证人赵文斌称，';
  expect(places(detectKinshipAndRoleNames([], text)).sort()).toEqual(
    ['李建国', '王晓明', '张秀兰', '刘伟东', '陈志强', '赵文斌']
      .map((name) => `${name}@${text.indexOf(name)}`)
      .sort(),
  );
  expect(detectKinshipAndRoleNames([], text.slice(0, 19))).toEqual([]);
  const known = matchIn(text, '李建国');
  expect(detectKinshipAndRoleNames([known], text).filter(({ original }) => original === '李建国')).toEqual([
    known,
  ]);
});

test('short forms of a glossary sentence are found everywhere', () => {
  const name = '北京甲乙科技有限公司';
  const text = `甲乙科技 指 ${name}。本协议指${name}。甲乙科技付款。`;
  const full = matchIn(text, name, {}, 'org_name');
  const again = { ...full, position: { start: 22, end: 32 } };
  expect(places(backfillGlossaryAbbreviations([full, again], text, 'contract').slice(2))).toEqual([
    '甲乙科技@0',
    '甲乙科技@33',
  ]);
  expect(backfillGlossaryAbbreviations([full, again], text, 'judgment')).toHaveLength(2);
});

test('short forms of a glossary table need three characters', () => {
  const text = '甲乙商向丙丁付款';
  const aliases = ['甲乙商', '丙丁'].map((alias) => ({
    ...matchIn(text, alias, { source: 'table_glossary_docx', matchMode: 'glossary_alias' }, 'org_name'),
    position: { start: 90, end: 93 },
  }));
  expect(places(backfillGlossaryAbbreviations(aliases, text, 'contract').slice(2))).toEqual(['甲乙商@0']);
});

test.each([
  ['本院认为某某科技有限公司', ['某某科技有限公司@4']],
  ['判令被告某某公司', []],
  ['判令被告某某有限公司', ['判令被告某某有限公司@0']],
])('of %s the organisation stays, not the sentence', (text, expected) => {
  expect(places(applyFinalOrgBoundaryGate([matchIn(text, text, {}, 'org_name')]))).toEqual(expected);
});
