import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { matchIn, textsOf } from '#tests/helpers/placed-match.ts';
import { withSettledTables } from './table-findings.ts';

const IN_TABLE = { visualTable: true, visualTableBBox: { x: 0, y: 0, width: 9, height: 9 } };

test('what a table holds passes the same gate as the text', () => {
  const text = '发证机关 明德检测有限公司';
  const matches = ['发证机关', '明德检测有限公司'].map((name) => matchIn(text, name, IN_TABLE, 'org_name'));
  expect(textsOf(withSettledTables(matches))).toEqual(['明德检测有限公司']);
});

test('what the text has with a label in its middle is not found once more without a place', () => {
  const text = '青禾市东湖区柳林路12号创新住所大厦905室';
  const whole = matchIn(text, text, {}, 'address');
  const lost = (original: string): PIIMatch => ({
    ...matchIn(text, text, IN_TABLE, 'address'),
    original,
    position: { start: 0, end: 0 },
  });
  const others = ['青禾市东湖区柳林路18号', '青禾市东湖区柳林路2号'].map(lost);
  expect(withSettledTables([whole, lost('青禾市东湖区柳林路12号创新大厦905室'), ...others])).toEqual([
    whole,
    ...others,
  ]);
});

test('a short name without a place is not taken for a longer one elsewhere', () => {
  const text = '债权人：王小明';
  const whole = matchIn(text, '王小明', {}, 'name_cn');
  const lost = {
    ...matchIn(text, '王小明', IN_TABLE, 'name_cn'),
    original: '王明',
    position: { start: 0, end: 0 },
  };
  expect(withSettledTables([whole, lost])).toEqual([whole, lost]);
});
