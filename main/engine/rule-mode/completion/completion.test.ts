import { describe, expect, test } from 'vitest';
import { matchIn, places } from '#tests/helpers/placed-match.ts';
import { applyFinalOrgBoundaryGate } from './boundary-repair.ts';
import { backfillGlossaryAbbreviations } from './glossary-abbreviations.ts';
import { detectKinshipAndRoleNames } from './kinship-names.ts';
import { applyPrimaryPartyConsistency } from './party-consistency.ts';

describe('the parties of a judgment', () => {
  const body = '法院民事判决书\n原告：李建国，男。\n被告：深圳甲乙科技有限公司，住所地深圳。\n';
  const reasons = '经查，李建国已付款。深圳甲乙科技有限公司未答辩。';

  test('are found in its reasons when the model knows the name', () => {
    const text = body + reasons;
    const known = matchIn(text, '李建国', { source: 'ner:name' });
    const company = matchIn(text, '深圳甲乙科技有限公司', { source: 'ner' }, 'org_name');
    const found = applyPrimaryPartyConsistency([known, company], text, 'judgment').slice(2);
    expect(places(found)).toEqual([
      `李建国@${text.lastIndexOf('李建国')}`,
      `深圳甲乙科技有限公司@${text.lastIndexOf('深圳甲乙')}`,
    ]);
    const unconfirmed = matchIn(text, '李建国', { source: 'ner_direct' });
    expect(applyPrimaryPartyConsistency([unconfirmed], text, 'judgment')).toHaveLength(1);
  });

  test('are no business of a contract, and two characters are never spread', () => {
    const contract = (body + reasons).replace('民事判决书', '采购合同');
    const known = matchIn(contract, '李建国', { source: 'ner' });
    expect(applyPrimaryPartyConsistency([known], contract, 'contract')).toHaveLength(1);
    const short = (body + reasons).replaceAll('李建国', '李国');
    expect(
      applyPrimaryPartyConsistency([matchIn(short, '李国', { source: 'ner' })], short, 'judgment'),
    ).toHaveLength(1);
  });
});

test('names stand beside kinship words, in brackets and behind roles', () => {
  const text = '其父亲李建国，到场的有王晓明之母，证人（张秀兰、刘伟东）作证，被害人陈志强因故缺席。';
  expect(places(detectKinshipAndRoleNames([], text)).sort()).toEqual(
    ['李建国', '王晓明', '张秀兰', '刘伟东', '陈志强'].map((name) => `${name}@${text.indexOf(name)}`).sort(),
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
