import { expect, test } from 'vitest';
import { matchAt, textsOf } from '#tests/helpers/placed-match.ts';
import {
  dropMatchesOverlappingTableMatches,
  filterMatchesAgainstTableMatches,
  mergeJoinedMatches,
  mergeOverrideMatches,
  partNumbersAtCells,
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

/** What `keep` leaves of the first of the texts, each of which stands in a paragraph of its own. */
test.each([
  [
    'of whole cells nothing stays',
    '数量|100|13800138000',
    '100|13800138000',
    ['数量', '100', '13800138000'],
    [],
  ],
  [
    'of a longer cell its part stays',
    '电话13800138000|25',
    '13800138000|25',
    ['电话13800138000', '25'],
    ['13800138000'],
  ],
  [
    'one number may have a cell for each group',
    '138|0013|8000',
    '138|0013|8000',
    ['138', '0013', '8000'],
    ['138|0013|8000'],
  ],
  ['outside of cells a line end cuts nothing', '电话138|00138000', '138|00138000', [], ['138|00138000']],
])('%s', (_, written, found, cells, expected) => {
  const text = written.replaceAll('|', '\n\n');
  const spanOf = (part: string) => {
    const start = text.indexOf(part.replaceAll('|', '\n\n'));
    return { start, end: start + part.replaceAll('|', '\n\n').length };
  };
  const match = matchAt('bank_account', found.replaceAll('|', '\n\n'), spanOf(found).start);
  const kept = partNumbersAtCells([match], cells.map(spanOf), text);
  expect(textsOf(kept).map((original) => original.replaceAll('\n\n', '|'))).toEqual(expected);
});

test('the lines of a cell are one value, unless the text knows each of them', () => {
  const text = '张伟\n李强\n上海某某\n有限公司\n尉迟\n景行';
  const at = (type: string, original: string, meta = {}) =>
    matchAt(type, original, text.indexOf(original), meta);
  const inText = [
    ...['张伟', '李强', '尉迟', '景行'].map((name) => at('name_cn', name)),
    at('org_name', '上海某某'),
  ];
  const joined = [
    at('name_cn', '张伟\n李强', { region: 'table' }),
    at('org_name', '上海某某\n有限公司', { region: 'table' }),
    at('name_cn', '尉迟\n景行', { region: 'table' }),
  ];
  expect(textsOf(mergeJoinedMatches(inText, joined, text))).toEqual([
    ...['张伟', '李强', '上海某某\n有限公司', '尉迟\n景行'],
  ]);
});
