import { describe, expect, test } from 'vitest';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { splitMatchToGranular } from './granular-split.ts';
import { detectDocumentType, type SplitDocumentType } from './split-document-type.ts';

/** A match of `original` where the text holds it (or at `start`). */
function matchIn(
  text: string,
  type: string,
  original: string,
  start = text.indexOf(original),
  meta: PIIMatchMeta = {},
): PIIMatch {
  const position = { start, end: start + original.length };
  return { type, original, position, confidence: 0.9, meta };
}

function split(match: PIIMatch, text: string, documentType: SplitDocumentType = 'other') {
  return splitMatchToGranular(match, text, documentType).map(
    ({ original, position }) => `${original}@${position.start}`,
  );
}

describe('organisations', () => {
  test.each([
    // [text, match text, where the match says it stands, expected]
    ['名单：1）北京甲乙科技有限公司', '1）北京甲乙科技有限公司', 3, ['北京甲乙科技有限公司@5']],
    ['深圳ABC科技有限公司', '科技有限公司', 5, ['深圳ABC科技有限公司@0']],
    ['上海甲乙会计师事务所有限公司', '上海甲乙会计师事务所', 0, ['上海甲乙会计师事务所有限公司@0']],
    ['北京甲乙科技有限公司部分资产', '北京甲乙科技有限公司部', 0, ['北京甲乙科技有限公司@0']],
    [
      '认北京甲乙科技有限公司系北京丙丁科技有限公司',
      '认北京甲乙科技有限公司系北京丙丁科技有限公司',
      0,
      ['北京甲乙科技有限公司@1'],
    ],
    [
      '甲方为北京甲乙科技有限公司、上海丙丁贸易有限公司。',
      '北京甲乙科技有限公司、上海丙丁贸易有限公司',
      3,
      ['北京甲乙科技有限公司@3', '上海丙丁贸易有限公司@14'],
    ],
    ['北京市朝阳区人民法院', '京市朝阳区人民法院', 1, ['北京市朝阳区人民法院@0']],
    ['向原北京甲乙科技有限公司', '原北京甲乙科技有限公司', 1, ['北京甲乙科技有限公司@2']],
    ['青山工业大学（深圳）', '青山工业大学（深圳）', 0, ['青山工业大学（深圳）@0']],
    ['用人单位', '用人单位', 0, []],
    // A span that lost its text goes to the nearest place; without any it stays where it was.
    [`${'甲'.repeat(700)}北京甲乙科技有限公司`, '北京甲乙科技有限公司', 3, ['北京甲乙科技有限公司@700']],
    ['甲'.repeat(40), '北京甲乙科技有限公司', 3, ['北京甲乙科技有限公司@3']],
    ['经历：甲乙 智能硬件研发中心', '甲乙 智能硬件研发中心', 3, ['甲乙 智能硬件研发中心@3']],
    ['签章：原告 北京甲乙科技有限公司', '原告 北京甲乙科技有限公司', 3, ['北京甲乙科技有限公司@6']],
    ['乙方：1 北京甲乙科技有限公司', '1 北京甲乙科技有限公司', 3, ['北京甲乙科技有限公司@5']],
    ['被告OPPO广东甲乙有限公司', 'OPPO广东甲乙有限公司', 2, ['OPPO广东甲乙有限公司@2']],
  ])('%s', (text, original, start, expected) => {
    expect(split(matchIn(text, 'org_name', original, start), text)).toEqual(expected);
  });

  test('a name that the text breaks over two lines stays where it stands', () => {
    const text = '被告深圳市甲乙智能科技\n有限公司负担。深圳市甲乙智能科技有限公司';
    const broken = {
      ...matchIn(text, 'org_name', '深圳市甲乙智能科技有限公司', 2),
      position: { start: 2, end: 16 },
    };
    expect(splitMatchToGranular(broken, text, 'judgment')).toEqual([broken]);
  });
});

describe('lists that came as one finding', () => {
  const masksOf = (match: PIIMatch, text: string, documentType: SplitDocumentType = 'other') =>
    splitMatchToGranular(match, text, documentType).map(
      ({ original, position, masked }) => `${original}@${position.start} ${masked}`,
    );

  test('a list of addresses becomes one match each, but a plain address is never cut', () => {
    const text = '分别位于广东省深圳市南山区科技路1号，广州市天河区体育路2号';
    const list = text.slice(4);
    expect(masksOf(matchIn(text, 'address_inline', list), text)).toEqual([
      '广东省深圳市南山区科技路1号@4 广东省深圳市****',
      '广州市天河区体育路2号@19 广州市****',
    ]);
    expect(split(matchIn(text, 'address', list), text)).toHaveLength(1);
  });

  test('legal prose is no address when it is long', () => {
    const prose = `根据${'本市规划'.repeat(30)}`;
    expect(split(matchIn(prose, 'address_label', prose), prose)).toEqual([]);
    const short = prose.slice(0, 50);
    expect(split(matchIn(short, 'address_label', short), short)).toHaveLength(1);
  });

  test.each<[string, SplitDocumentType, string[]]>([
    ['张三、李四', 'other', ['张三@0 张*', '李四@3 李*']],
    ['张三和李四', 'other', ['张三和李四@0 undefined']],
    ['借款三万、李四光', 'other', ['李四光@5 李**']],
    ['阿强、李四光', 'contract', ['李四光@3 李**']],
    ['阿强、李四光', 'other', ['阿强@0 阿*', '李四光@3 李**']],
    ['村口、李四光', 'other', ['李四光@3 李**']],
  ])('%s in a document of type %s', (text, documentType, expected) => {
    expect(masksOf(matchIn(text, 'name_sequence', text), text, documentType)).toEqual(expected);
  });

  test('the parties of a contract are told apart, and its brands are none', () => {
    const text = '北京甲乙科技有限公司、上海丙丁贸易有限公司';
    expect(masksOf(matchIn(text, 'org_name_party', text), text, 'contract')).toEqual([
      '北京甲乙科技有限公司@0 北京**有限公司',
      '上海丙丁贸易有限公司@11 上海**有限公司',
    ]);
    const brand = matchIn('甲乙商城中心', 'org_brand_app', '甲乙商城中心');
    expect(split(brand, '甲乙商城中心', 'contract')).toEqual([]);
    expect(split(brand, '甲乙商城中心')).toHaveLength(1);
  });
});

test.each([
  ['为甲乙公司、丙丁公司付款', 1, ['甲乙公司、丙丁公司@1']],
  ['付款给甲乙公司、丙丁公司', 0, ['甲乙公司、丙丁公司@3']],
  ['付款', 0, ['甲乙公司、丙丁公司@0']],
])('a short name that the document defines is one name: %s', (text, start, expected) => {
  const meta = { clusterInfo: { sources: ['name_model', 'doc_abbrev_fulltext'] } };
  expect(split(matchIn(text, 'org_name', '甲乙公司、丙丁公司', start, meta as never), text)).toEqual(
    expected,
  );
});

test('a short name keeps what follows the ending of a firm in it', () => {
  const meta = { source: 'org_short_form_definition' } as const;
  expect(
    split(matchIn('甲乙公司深圳办付款', 'org_name', '甲乙公司深圳办', 0, meta), '甲乙公司深圳办付款'),
  ).toEqual(['甲乙公司深圳办@0']);
});

test('findings of tables keep the shape of their cell', () => {
  const text = '北京甲乙科技有限公司、上海丙丁贸易有限公司';
  const box = { x: 0, y: 0, width: 9, height: 9 };
  expect(split(matchIn(text, 'org_name', text, 0, { source: 'table_engine_docx' }), text)).toHaveLength(1);
  expect(split(matchIn(text, 'org_name', text, 0, { visualTable: true, bbox: box }), text)).toHaveLength(1);
  expect(split(matchIn(text, 'org_name', text, 0, { visualTable: true }), text)).toHaveLength(2);
});

test('the type of a document is judged by what it says', () => {
  expect(detectDocumentType('起诉状\n甲方 甲方 甲方 本院认为')).toBe('complaint');
  expect(detectDocumentType('被告在庭上答辩称不服')).toBe('reply');
  expect(detectDocumentType('')).toBe('other');
  expect(detectDocumentType('甲方'.repeat(6))).toBe('contract');
  expect(detectDocumentType('原告'.repeat(14))).toBe('other');
  expect(detectDocumentType(`${'原告'.repeat(9)}审判员`)).toBe('judgment');
});

test('a long line that never completes a phrase is read to its end', () => {
  const text = '原告请求依照被告驳回撤销'.repeat(50_000);
  expect(detectDocumentType(text)).toBe('judgment');
});
