/*
 * Checks the steps that decide whether a candidate text is an organisation name. Well-known names
 * are accepted first; then fragments, sentences, weak short names and whatever a refusal test
 * matches are turned down. Each rule in the two tables carries its own example, so a rule added
 * there is covered without a change here.
 */
import { describe, expect, test } from 'vitest';
import { ORG_REFUSAL_TESTS } from './org-candidate-tests.ts';
import { ORG_FRAGMENT_TESTS } from './org-fragment-tests.ts';
import { isChineseOrgSentenceNoise, isOrgFragment, isValidOrgName } from './org-name-validation.ts';

describe('isValidOrgName', () => {
  // 青禾投资 has four characters and none of the endings a short name needs, so even 0.99 does not
  // help it.
  test.each([
    ['腾讯', 0, true],
    ['青禾科技有限公司', 0, true],
    ['星河律师事务所', 0.3, true],
    ['北京对外服务有限公司', 0, true],
    ['四川向阳科技有限公司', 0, true],
    ['广东美的制冷设备有限公司', 0, true],
    // A short name needs more confidence the less its ending says.
    ['青禾公司', 0.94, false],
    ['青禾公司', 0.95, true],
    ['青禾银行', 0.55, true],
    ['青禾投资', 0.99, false],
    ['或然科技', 0.96, false],
    ['我的科技有限公司', 1, false],
    ['青禾科技，有限公司', 1, false],
    ['国家市场监督管理总局', 1, false],
    ['授予购股权等证券', 1, false],
  ])('%s at %s: %s', (text, confidence, valid) => {
    expect(isValidOrgName(text, confidence)).toBe(valid);
  });

  test('each refusal catches what it stands for', () => {
    const silent = ORG_REFUSAL_TESTS.filter(({ example, test: refuses }) => !refuses(example));
    expect(silent).toEqual([]);
    // Confidence 1 clears the threshold for short names. An example that is also a well-known name
    // would fail here, because those are accepted before any refusal runs.
    expect(ORG_REFUSAL_TESTS.filter(({ example }) => isValidOrgName(example, 1))).toEqual([]);
  });
});

describe('isOrgFragment', () => {
  test('each test catches what it stands for', () => {
    expect(ORG_FRAGMENT_TESTS.filter(({ example, test: catches }) => !catches(example))).toEqual([]);
  });

  test('real names pass', () => {
    const names = `
      华为公司 招商银行 平安保险公司 太平洋保险公司 自贡市青禾有限公司 经济和信息化局 自然资源局 从化区人民法院 经纬纺织有限公司
      青禾新能源产业基金 青禾股权投资合伙企业 青禾派出所 青禾人民法院 青禾总部 司法部 青禾大学 青禾市自来水公司
    `;
    expect(names.trim().split(/\s+/).filter(isOrgFragment)).toEqual([]);
  });

  test('clauses and generic words do not', () => {
    const fragments = `
      本公司 该公司 基金 私募投资基金 受托管理受托管理基金 某某银行流水 向青禾有限公司 经济损失由青禾公司 方保险公司 股东会
    `;
    expect(
      fragments
        .trim()
        .split(/\s+/)
        .filter((text) => !isOrgFragment(text)),
    ).toEqual([]);
  });
});

test('a text reads like a sentence by its words, its punctuation or its length', () => {
  expect(isChineseOrgSentenceNoise('青禾公司应当付款')).toBe(true);
  // Sixteen repeats make 32 characters and count as a sentence; fifteen make 30 and do not.
  expect(isChineseOrgSentenceNoise('青禾'.repeat(16))).toBe(true);
  expect(isChineseOrgSentenceNoise('青禾'.repeat(15))).toBe(false);
  expect(isChineseOrgSentenceNoise('Apple, Inc.')).toBe(false);
});

// Nothing is asserted: a pattern that backtracks heavily shows up as a test that runs out of time.
test('long runs of the characters that the tests look for do not hang them', () => {
  const runs = ['受托管理', '向阳', '银行', '张明向', '公司', '（一', '基金', '及企业', '本案当事人公司'];
  for (const run of runs) {
    // Rounding up gives every run at least 20,000 characters, so 公司 is repeated 10,000 times.
    const text = run.repeat(Math.ceil(20_000 / run.length));
    for (const { test: check } of [...ORG_FRAGMENT_TESTS, ...ORG_REFUSAL_TESTS]) check(text);
  }
});
