/*
 * Pins down which parts of an organisation name stay readable in the mask, and when 部 counts as an
 * organisation ending.
 */
import { expect, test } from 'vitest';
import { hasOrgCategorySuffix, maskOrgNameStarContext, ORG_MASK_OPTIONS } from './org-mask.ts';

// 青禾证券公司 keeps only 公司 because that entry stands before 证券公司 in the ending list. 青禾银行 hides two
// characters, not more than fallbackPrefixLength, so it gets no prefix.
test.each([
  ['北京某某科技有限公司', '北京**有限公司'],
  ['广东省青禾市星河区法院', '广东省**法院'],
  ['星河湾律师事务所', '星河**律师事务所'],
  ['青禾证券公司', '青禾**公司'],
  ['中国青禾', '中国**'],
  ['银行', '**银行'],
  ['青禾银行', '**银行'],
  ['青禾', '**'],
  ['青', '**'],
  ['', '**'],
])('%s is shown as %s', (name, masked) => {
  expect(maskOrgNameStarContext(name)).toBe(masked);
});

test('without the fallback a name without region keeps only its legal form', () => {
  expect(
    maskOrgNameStarContext('星河湾律师事务所', { ...ORG_MASK_OPTIONS, enableFallbackPrefix: false }),
  ).toBe('**律师事务所');
});

test('部 ends an organisation only after a word that names a department', () => {
  const answers = ['服务部', '服务 部', '指挥部', '办公部', '全部', '星河街道办', '张明'].map(
    hasOrgCategorySuffix,
  );
  expect(answers).toEqual([true, true, true, false, false, true, false]);
});
