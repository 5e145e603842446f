import { expect, test } from 'vitest';
import { unrestoredTokensIn } from './unrestored-tokens.ts';

const MAPPINGS = {
  '【秦某1】': '秦建国',
  '【秦某12】': '秦明',
  '【姓名001】': '李小明',
  '【出借人】': '赵敏',
  '【某某1】': '张某1',
};

test.each([
  ['张三诉李四。', []],
  ['[秦某1]与【 秦某1 】、【秦某1]、秦某12', ['[秦某1]', '【 秦某1 】', '【秦某1]', '秦某12']],
  ['【姓名009】、【联系003】和【赵某】', ['【姓名009】', '【联系003】', '【赵某】']],
  ['[出借人]（出借人）', ['[出借人]']],
  // What the document itself says: headings, enclosures, case numbers, and names that the court had masked.
  ['【重要提示】见【附件1】，【2023】沪01民初1号，案号2023，账号6222021234567890123。张某1', []],
])('still to be seen in %j', (text, tokens) => {
  expect(unrestoredTokensIn(text, MAPPINGS)).toEqual(tokens);
});
