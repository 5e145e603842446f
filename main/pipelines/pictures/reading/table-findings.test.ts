import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { matchIn, textsOf } from '#tests/helpers/placed-match.ts';
import { withSettledTables } from './table-findings.ts';

const TEXT = '华中赛区-青禾大学 东湖学院 西部赛区\nDate of Issue\n阴性（-) FQ-PCR\n委托单位 明德检测有限公司';

const IN_TABLE = { visualTable: true, visualTableBBox: { x: 0, y: 0, width: 9, height: 9 } };

test.each([
  [['华中赛区-青禾大学', '东湖学院 西部赛区'], [], ['青禾大学', '东湖学院']],
  [['华中赛区-青禾大学'], ['青禾大学'], ['青禾大学']],
  [['Date of Issue', '阴性（-) FQ-PCR', '明德检测有限公司'], [], ['明德检测有限公司']],
])('of %j in tables and %j in the text stays %j', (inTables, inText, names) => {
  const matches = [
    ...inText.map((name) => matchIn(TEXT, name, {}, 'org_name')),
    ...inTables.map((name) => matchIn(TEXT, name, IN_TABLE, 'org_name')),
  ];
  const settled = withSettledTables(TEXT, matches);
  expect(textsOf(settled)).toEqual(names);
  // A name that was cut gets its box from the text.
  const isCut = ({ original }: PIIMatch) => !inTables.includes(original);
  expect(settled.filter(isCut).some(({ meta }) => meta.visualTableBBox)).toBe(false);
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
  expect(withSettledTables(text, [whole, lost('青禾市东湖区柳林路12号创新大厦905室'), ...others])).toEqual([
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
  expect(withSettledTables(text, [whole, lost])).toEqual([whole, lost]);
});
