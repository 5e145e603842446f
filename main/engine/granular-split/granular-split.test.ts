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
