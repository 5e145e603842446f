import { expect, test } from 'vitest';
import { leftIn, unrestoredTokensIn } from './unrestored-tokens.ts';

const MAPPINGS = {
  '【秦某1】': '秦建国',
  '【秦某12】': '秦明',
  '【姓名001】': '李小明',
  '【出借人】': '赵敏',
  '【原告覃某】': '覃建国',
  '【被告甲】': '钱进',
  '【某某1】': '张某1',
  '【上诉人吴某某】': '吴某某',
};

test.each([
  ['张三诉李四。', []],
  ['[秦某1]与【 秦某1 】、【秦某1]、秦某12', ['[秦某1]', '【 秦某1 】', '【秦某1]', '秦某12']],
  ['【姓名009】、【联系003】和【赵某】', ['【姓名009】', '【联系003】', '【赵某】']],
  ['[出借人]（出借人）与秦某１', ['[出借人]', '秦某１']],
  ['原告覃某称：被告甲未还款，出借人与原告覃某某无关。覃某签字', ['原告覃某', '被告甲', '覃某']],
  [
    '【姓名\n001】【**姓名001**】【姓名００１】【机构\\_002】【姓名1】【Name001】 HT001 [注] [1]',
    ['【姓名\n001】', '【**姓名001**】', '【姓名００１】', '【机构\\_002】', '【姓名1】', '【Name001】'],
  ],
  // Other scripts, and what a translation leaves.
  [
    '【機構009】、【聯繫003】、【聯絡001】、[秦某1]、被告錢某；【ORG 001】【Qin Mou 1】【Party A某Company】',
    [
      '【機構009】',
      '【聯繫003】',
      '【聯絡001】',
      '[秦某1]',
      '【ORG 001】',
      '【Qin Mou 1】',
      '【Party A某Company】',
    ],
  ],
  ['【Annex 1】【Amount】【Party A】[Note 12]【附件001】【重要提示】【ISO 9001】', []],
  // What the document itself says: headings, enclosures, case numbers, and names that the court had masked.
  ['【重要提示】见【附件1】，【2023】沪01民初1号，案号2023，账号6222021234567890123。张某1', []],
  ['上诉人吴某某称，吴某某未到庭；另见【上诉人吴某某】', ['【上诉人吴某某】']],
])('still to be seen in %j', (text, tokens) => {
  expect(unrestoredTokensIn(text, { mappings: MAPPINGS })).toEqual(tokens);
});

test('what only other documents left with is named in whatever form it was typed', () => {
  const foreignTokens = ['星辰公司', 'Tom Lee', '【保证人李某】'];
  const text = '星辰公司与 Tom Lee 到场，Tom Leeson 未到场。';
  expect(leftIn(text, { mappings: MAPPINGS, foreignTokens })).toEqual({
    residual_tokens: ['星辰公司', 'Tom Lee'],
    has_others_tokens: true,
  });
  expect(leftIn('[秦某1]', { mappings: MAPPINGS, foreignTokens })).toEqual({ residual_tokens: ['[秦某1]'] });
});

test('what the document itself calls somebody is no pseudonym, though he has his full name elsewhere', () => {
  const occurrences = ['戚建国', '戚某'].map((original) => ({ token: '【原告戚某】', original }));
  const table = { mappings: { '【原告戚某】': '戚建国' }, occurrences };
  expect(unrestoredTokensIn('原告戚建国到场，戚某称已付款。', table)).toEqual([]);
  expect(unrestoredTokensIn('[原告戚某]与【戚某】到场。', table)).toEqual(['[原告戚某]', '【戚某】']);
});
