/*
 * Runs the exported functions that join table findings with text findings on small hand-made
 * matches and tables. The matches come from two builders that derive the end of a span from its
 * text, so a test states just the start. Several cases put a match that must go beside a near twin
 * that must stay, which pins the exact condition.
 */
import { expect, test } from 'vitest';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { tableOf } from '#tests/helpers/tables.ts';
import {
  applyAddressLabelAnchors,
  buildTableCellUnits,
  detectDocxNonAmountNumericCells,
  dropAmountsInsideExclusions,
  dropMatchesOverlappingTableMatches,
  filterMatchesAgainstTableMatches,
  mergeOverrideMatches,
  resolveOverlappingNameMatches,
} from './table-text-reconcile.ts';

function match(
  type: string,
  original: string,
  start: number,
  meta: PIIMatchMeta = {},
  confidence = 0.9,
): PIIMatch {
  return { type, original, masked: '*', position: { start, end: start + original.length }, confidence, meta };
}

/**
 * The region alone makes the code take a match for one of table detection, whatever its source.
 */
const inTable = (type: string, original: string, start: number) =>
  match(type, original, start, { region: 'table' });
const textsOf = (matches: PIIMatch[]) => matches.map(({ original }) => original);

test('numbers of a table that are no money take no amount of the text chain', () => {
  const body = '单位12,000\n品名\t数量\n钢板\t12,000\n铁板\t13,000';
  const cells = tableOf([
    ['品名', '数量'],
    ['不在正文', '99,999'],
    ['钢板', '12,000'],
    ['铁板', '13,000'],
  ]);
  // The header cells move the search past the first 12,000, which belongs to no cell. 99,999 isn't
  // in the body, so it yields no exclusion and doesn't hold up the cells after it.
  const exclusions = detectDocxNonAmountNumericCells(cells, body);
  expect(exclusions.map(({ position }) => position.start)).toEqual([
    body.lastIndexOf('12,000'),
    body.indexOf('13,000'),
  ]);
  const amounts = [
    match('contract_amount', '12,000', 2),
    match('contract_amount', '12,000', body.lastIndexOf('12,000')),
    match('contract_amount', '13,000', body.indexOf('13,000'), { source: 'table_financial_amount_docx' }),
  ];
  // The first amount lies outside the exclusions. The last one falls on 13,000 but stays, because
  // its source marks it as a financial amount of a table.
  expect(dropAmountsInsideExclusions(amounts, exclusions)).toEqual([amounts[0], amounts[2]]);
});

test('an overriding match takes the place of its twin and keeps its evidence', () => {
  const own = match('phone', '123', 5, { source: 'text', label: '电话' });
  // The match at 5 merges with its twin; the one at 50 has none and is appended.
  const merged = mergeOverrideMatches([own], [inTable('phone', '123', 5), inTable('phone', '123', 50)]);
  expect(merged).toHaveLength(2);
  expect(merged[0]!.meta).toEqual({ source: 'text', label: '电话', region: 'table' });
});

test('in tables the identifiers of table detection stand alone', () => {
  const table = [inTable('bank_card', '62220212', 10), inTable('org_name', '某某公司', 30)];
  const kept = dropMatchesOverlappingTableMatches(
    [
      match('bank_account', '6222', 10),
      match('phone', '6222', 10),
      match('org_name', '某某公司甲', 30),
      match('mobile', '138\n0013', 60),
      ...table,
    ],
    table,
  );
  // The account number falls on the card 62220212 and belongs to the same group, so it goes, while
  // the phone at that place belongs to another. The mobile number goes for its line break alone.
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
  // Each entry meets a rule of its own kind: the mobile number equals the table's phone without 86
  // although it stands elsewhere, 张三公司 begins with a name of the table, and 乙方某某公司 ends with its
  // organisation. The last entry shows that a table match goes too when it is a mere header word.
  const dropped = [
    match('mobile', '13800138000', 0),
    match('name_cn', '联系人', 10),
    match('org_name', '法定代表人注册资本', 20),
    match('org_name', '张三诉被告某某公司', 30),
    match('org_name', '张三公司', 200),
    match('org_name', '乙方某某公司', 298),
    match('address', '深圳市南山区某路1号', 397),
    match('contract_amount', '1,000元', 500),
    match('id_card', '1101\n05', 600),
    inTable('org_name', '公司名称', 700),
  ];
  const kept = [
    match('mobile', '13900139000', 0),
    match('org_name', '某某集团', 20),
    match('email', 'a@b.cn', 100),
  ];
  expect(textsOf(filterMatchesAgainstTableMatches([...dropped, ...kept], table))).toEqual(textsOf(kept));
  // Without table matches the same array comes back, even with entries that other rules would
  // drop.
  expect(filterMatchesAgainstTableMatches(dropped, [])).toBe(dropped);
});

test('a cell becomes a unit that knows its headers', () => {
  const cells = tableOf([
    ['姓名', '联系电话'],
    ['张三', '13800138000'],
    ['地址', '某路1号'],
  ]);
  const units = buildTableCellUnits(cells);
  expect(units).toHaveLength(6);
  // 张三 is no label, so the unit has a column header but no row header.
  expect(units[3]).toEqual({
    unitId: 'table-0-1-1',
    sourceRegion: 'table',
    kind: 'table_cell',
    text: '13800138000',
    anchorStatus: 'ok',
    structure: { tableIndex: 0, rowIndex: 1, colIndex: 1, rowSpan: 1, colSpan: 1 },
    context: { colHeaderText: '联系电话', nearbyLabels: ['联系电话'] },
    anchor: { tableIndex: 0, rowIndex: 1, colIndex: 1 },
  });
  expect(units[5]!.context).toEqual({
    rowHeaderText: '地址',
    colHeaderText: '联系电话',
    nearbyLabels: ['地址', '联系电话'],
  });
  // The cell is a label itself, yet it isn't listed among its own neighbours.
  expect(units[0]!.context).toEqual({ nearbyLabels: ['联系电话', '地址'] });
});

test('of overlapping names the repaired one stays, then the surer one, then the shorter one', () => {
  const repaired = { boundaryNormalizedFrom: '张三丰等' };
  // In the second case the repaired name wins in spite of its lower confidence. In the third the
  // names touch at 2 without overlapping, and the organisation at the place of 张三 is no rival,
  // since only person names compete.
  const cases: [PIIMatch[], string[]][] = [
    [[match('name_cn', '张三', 0, {}, 0.8), match('name_cn', '张三丰', 0, {}, 0.9)], ['张三丰']],
    [[match('name_cn', '张三丰', 0, {}, 0.95), match('name_cn', '三丰', 1, repaired, 0.5)], ['三丰']],
    [
      [match('name_cn', '张三', 0), match('name_cn', '李四', 2), match('org_name', '张三', 0)],
      ['张三', '张三', '李四'],
    ],
  ];
  for (const [matches, expected] of cases)
    expect(textsOf(resolveOverlappingNameMatches(matches))).toEqual(expected);
});

test('addresses are widened to their whole length and found behind their labels', () => {
  const text = '住址：北京市朝阳区某某路1号，送达地址：广东省深圳市某某街2号。';
  const partial = match('address', '朝阳区某某路', text.indexOf('朝阳区'));
  const found = applyAddressLabelAnchors([partial], text);
  // The first address is the widened partial match, found once although a label precedes it; the
  // second comes from its label alone.
  expect(textsOf(found)).toEqual(['北京市朝阳区某某路1号', '广东省深圳市某某街2号']);
  expect(found[1]!.meta.source).toBe('address_label_anchor');
  expect(applyAddressLabelAnchors([partial], '')).toEqual([partial]);
});

test('the exact address of a cell outlives a longer one around it, and nothing is lost with that', () => {
  const text = '深圳市南山区某某路1号甲栋';
  const cell = { region: 'table', tableId: 0, rowIndex: 0, colIndex: 0, cellTextStart: 0, cellTextEnd: 4 };
  const whole = match('address', text, 0);
  const exact = match('address', '某某路1号', 6, cell);
  const beside = match('address', '深圳市南山区', 0, cell);
  // The whole address spans 0 to 13 and holds both cell addresses. It has no cell coordinates, so
  // it goes first and can't take 深圳市南山区 with it.
  expect(textsOf(applyAddressLabelAnchors([beside, whole, exact], text))).toEqual([
    '深圳市南山区',
    '某某路1号',
  ]);
});
