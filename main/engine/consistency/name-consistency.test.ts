import { describe, expect, test } from 'vitest';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import {
  detectKinshipAndRoleNames,
  type NameRegistry,
  propagateDocumentNameConsistency,
  propagateNameConsistency,
} from './name-consistency.ts';
import { applyPrimaryPartyConsistency } from './party-consistency.ts';

function matchIn(text: string, original: string, meta: PIIMatchMeta = {}, type = 'name_cn'): PIIMatch {
  const start = text.indexOf(original);
  const position = { start, end: start + original.length };
  return { type, original, masked: '', position, confidence: 0.9, meta };
}

function places(matches: PIIMatch[]) {
  return matches.map(({ original, position }) => `${original}@${position.start}`);
}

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

test('a confident name is found again, also inside an address, but not inside an organisation', () => {
  const text = '李建国付款。李建国故居路1号。李建国研究会收款。';
  const matches = [
    matchIn(text, '李建国', { source: 'ner_direct' }),
    matchIn(text, '李建国故居路1号', {}, 'address'),
    matchIn(text, '李建国研究会', {}, 'org_name'),
  ];
  expect(places(propagateNameConsistency(matches, text).slice(3))).toEqual(['李建国@6']);
  expect(propagateNameConsistency(matches, text)).toHaveLength(4);
});

test('pages share the names that one of them confirms', () => {
  const registry: NameRegistry = new Map();
  const first = '李国到场。王晓明签字。';
  propagateDocumentNameConsistency(first, [matchIn(first, '李国', { source: 'ner_direct' })], registry, 1);
  expect(registry.size).toBe(0);
  propagateDocumentNameConsistency(first, [matchIn(first, '李国', { source: 'role_line' })], registry, 1);

  const second = '李国签字，李国制衣有限公司盖章。';
  const company = matchIn(second, '李国制衣有限公司', {}, 'org_name');
  const [, added, ...more] = propagateDocumentNameConsistency(second, [company], registry, 2);
  expect(more).toEqual([]);
  expect(added).toMatchObject({ original: '李国', position: { start: 0, end: 2 }, pageNumber: 2 });
  expect(added?.meta).toMatchObject({ source: 'document_name_consistency', seedPageNumber: 1 });
});
