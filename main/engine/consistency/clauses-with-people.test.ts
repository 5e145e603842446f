import { expect, test } from 'vitest';
import { matchAt, textsOf } from '#tests/helpers/placed-match.ts';
import { withoutClauses } from './clauses-with-people.ts';

test.each([
  ['沈岚帮助任远支付', ['沈岚', '任远']],
  ['沈岚为任远支付', ['沈岚', '任远']],
  ['任远等三人提出改聘青州岚衡会计师事务所', ['任远', '青州岚衡会计师事务所']],
  ['沈岚整理为三家银行', ['沈岚']],
  ['沈岚帮助青禾公司支付', ['沈岚帮助青禾公司支付']],
  ['青禾公司沈岚支付', ['青禾公司沈岚支付']],
  ['沈岚律师事务所', ['沈岚律师事务所']],
  ['任远为民银行', ['任远为民银行']],
  ['青禾支付', ['青禾支付']],
])('who acts in %s', (clause, names) => {
  const text = `沈岚、任远：${clause}`;
  const matches = [matchAt('name_cn', '沈岚', 0), matchAt('name_cn', '任远', 3)];
  expect(textsOf(withoutClauses(text, [...matches, matchAt('org_name', clause, 6)])).slice(2)).toEqual(names);
});
