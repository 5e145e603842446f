import { expect, test } from 'vitest';
import { matchAt, textsOf } from '#tests/helpers/placed-match.ts';
import {
  dropMatchesOverlappingTableMatches,
  filterMatchesAgainstTableMatches,
  mergeOverrideMatches,
} from './table-and-text-matches.ts';

const inTable = (type: string, original: string, start: number) =>
  matchAt(type, original, start, { region: 'table' });

test('an overriding match takes the place of its twin and keeps its evidence', () => {
  const own = matchAt('phone', '123', 5, { source: 'text', label: '电话' });
  const merged = mergeOverrideMatches([own], [inTable('phone', '123', 5), inTable('phone', '123', 50)]);
  expect(merged).toHaveLength(2);
  expect(merged[0].meta).toEqual({ source: 'text', label: '电话', region: 'table' });
});

test('in tables the identifiers of table detection stand alone', () => {
  const table = [inTable('bank_card', '62220212', 10), inTable('org_name', '某某公司', 30)];
  const kept = dropMatchesOverlappingTableMatches(
    [
      matchAt('bank_account', '6222', 10),
      matchAt('phone', '6222', 10),
      matchAt('org_name', '某某公司甲', 30),
      matchAt('mobile', '138\n0013', 60),
      ...table,
    ],
    table,
  );
  expect(kept.map(({ type }) => type)).toEqual(['phone', 'org_name', 'bank_card', 'org_name']);
});

test('text matches that repeat or contradict a table go', () => {
  const table = [
    inTable('phone', '86 13800138000', 100),
    inTable('name_cn', '张三', 200),
    inTable('org_name', '某某公司', 300),
    inTable('address', '南山区某路1号', 400),
    inTable('contract_amount', '1,000', 500),
  ];
  const dropped = [
    matchAt('mobile', '13800138000', 0),
    matchAt('name_cn', '联系人', 10),
    matchAt('org_name', '法定代表人注册资本', 20),
    matchAt('org_name', '张三诉被告某某公司', 30),
    matchAt('org_name', '张三公司', 200),
    matchAt('org_name', '乙方某某公司', 298),
    matchAt('address', '深圳市南山区某路1号', 397),
    matchAt('contract_amount', '1,000元', 500),
    matchAt('id_card', '1101\n05', 600),
    inTable('org_name', '公司名称', 700),
  ];
  const kept = [
    matchAt('mobile', '13900139000', 0),
    matchAt('org_name', '某某集团', 20),
    matchAt('email', 'a@b.cn', 100),
  ];
  expect(textsOf(filterMatchesAgainstTableMatches([...dropped, ...kept], table))).toEqual(textsOf(kept));
  expect(filterMatchesAgainstTableMatches(dropped, [])).toBe(dropped);
});
