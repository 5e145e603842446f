import { expect, test } from 'vitest';
import { hasOrgCategorySuffix } from './org-category-suffix.ts';

test('部 ends an organisation only after a word that names a department', () => {
  const answers = ['服务部', '服务 部', '指挥部', '办公部', '全部', '星河街道办', '张明'].map(
    hasOrgCategorySuffix,
  );
  expect(answers).toEqual([true, true, true, false, false, true, false]);
});
