import { expect, test } from 'vitest';
import { buildReviewedOperations } from './review/reviewed-operations.ts';
import {
  collapsedCharIndex,
  compactCharIndex,
  markdownCompactCharIndex,
  markdownCompactText,
  normalizeAnchoredSensitiveText,
} from './text-forms.ts';

test('texts are equal whatever their width, dashes, blanks and escapes', () => {
  expect(markdownCompactText('甲\\*乙 ')).toBe('甲*乙');
  for (const form of [normalizeAnchoredSensitiveText, (text: string) => compactCharIndex(text).text])
    expect(form('⻰思远')).toBe('龙思远');
  expect(normalizeAnchoredSensitiveText('Ａ　Ｂ－Ｃ')).toBe('A B-C');
  expect(collapsedCharIndex('Ａ　 Ｂ－Ｃ')).toEqual({
    text: 'A B-C',
    starts: Uint32Array.of(0, 1, 3, 4, 5),
    farEnds: new Map([[1, 3]]),
  });
  // One sign becomes three, and four of them more than the room of the input.
  const { text, starts } = compactCharIndex('㈱㈱㈱㈱');
  expect([text, [...starts]]).toEqual(['(株)(株)(株)(株)', [0, 0, 0, 1, 1, 1, 2, 2, 2, 3, 3, 3]]);
  const row = markdownCompactCharIndex('| 甲乙 | 丙丁 |', { isEscaped: true, skipsTableBars: true });
  expect([row.text, [...row.starts]]).toEqual(['甲乙丙丁', [2, 3, 7, 8]]);
});

const TEXT = '甲方：北京远航科技有限公司，乙方：张三。';
const match = (type: string, original: string, fields = {}) => {
  const start = TEXT.indexOf(original);
  const position = { start, end: start + original.length };
  return { type, original, masked: '某', position, confidence: 1, meta: {}, ...fields };
};

test('a finding inside a longer one of its type is no operation of its own', () => {
  const company = match('org_name', '北京远航科技有限公司');
  const name = match('org_name', '北京远航');
  expect(buildReviewedOperations([name, company], TEXT)).toMatchObject([
    { operationId: 'org_name:1', contextBefore: '甲方：', contextAfter: '，乙方：张三。' },
  ]);
  expect(buildReviewedOperations([{ ...name, type: 'address' }, company], TEXT)).toHaveLength(2);
});

test('whatever was reviewed becomes an operation, unless nobody knows where it stands', () => {
  const stars = match('name_cn', '张三', { meta: { restoreOriginal: '**' } });
  const seal = match('seal', '张三');
  const drawn = match('seal', '张三', { meta: { manual: true }, bbox: { x: 1, y: 1, width: 9, height: 9 } });
  const pending = match('contract_amount', '张三', { meta: { regionAmountStatus: 'pending' } });
  const kept = buildReviewedOperations(
    [pending, seal, match('name_cn', '张三', { masked: ' ' }), stars, drawn],
    TEXT,
  );
  expect(kept.map(({ original, occurrenceOrder }) => [original, occurrenceOrder])).toEqual([
    ['张三', 2],
    ['张三', 3],
    ['张三', 4],
  ]);
  expect(kept[0].masked).toBe('████');
  expect(kept[2].manualGeometricAnchor).toBe(true);
});
