import { expect, test } from 'vitest';
import { entityAt, idsOf } from '#tests/helpers/review-entities.ts';
import { buildCompactTextIndex, compactText, foldAnchorChar, foldAnchorText } from './blank-text.ts';
import { docxRegionAt } from './docx-line-region.ts';
import { isValidEntityOccurrenceBoundary, isValidTypedOccurrenceContext } from './occurrence-boundaries.ts';
import { buildDocxTreeMatchRegex, findSearchHits } from './search-hits.ts';
import { applyReviewedTextGroups, entitiesWithinRange } from './text-ranges.ts';

test('the forms by text and by character agree on every code unit, and lead back to the source', () => {
  const all = Array.from({ length: 0x10000 }, (_, code) => String.fromCharCode(code));
  const text = all.join('');
  const { normalized, normalizedToSource } = buildCompactTextIndex(text);
  expect(normalized === compactText(text)).toBe(true);
  expect(all.map(foldAnchorChar).join('') === foldAnchorText(text)).toBe(true);
  expect(text[normalizedToSource[normalized.indexOf('龙')]]).toBe('龙');
  expect(foldAnchorText('（张\u200b三）：１—2')).toBe('(张三):１-2');
});

// The occurrence stands between the bars. Without a type it is tested as a number.
test.each([
  ['', '共 |120| 件', true],
  ['', '|120|0', false],
  ['', '|120|.5', false],
  ['', '|120| ％', false],
  ['', '电话,|13800138000|,', true],
  ['', '9|13800138000|', false],
  ['', '1|张三|1', true],
  ['mobile', '|13800138000|-1', false],
  ['email', '|a@b.cn|/x', false],
  ['email', '：|a@b.cn|。', true],
  ['contract_amount', '第|500|号', false],
  ['contract_amount', '|500|元', true],
  ['contract_amount', '金额：|500|', true],
  ['contract_amount', '1,|500元|', false],
  ['org_name', '《|华远|管理办法》', false],
  ['org_name', '见《关于|华远|的合同》', true],
  ['org_name', '《民法典》|华远|', true],
  ['org_name', '《未闭合，|华远|', true],
  ['org_name', '|华远|示范文本', false],
])('%s %s', (type, marked, expected) => {
  const [before, own, after] = marked.split('|');
  const place = [before + own + after, before.length, before.length + own.length] as const;
  expect(
    type
      ? isValidTypedOccurrenceContext(...place, type, own)
      : isValidEntityOccurrenceBoundary(...place, own),
  ).toBe(expected);
});

test('a line says which part of the file it comes from', () => {
  const text = '甲\n[页脚] 乙\n[图片OCR] 丙\n[尾注] 丁\n戊';
  expect([...'甲乙丙丁戊'].map((one) => docxRegionAt(text, text.indexOf(one)).region)).toEqual([
    'body',
    'header_footer',
    'image_ocr',
    'endnote',
    'body',
  ]);
});

test('searches take their text literally and keep the offsets of the document', () => {
  expect(findSearchHits('İ aAaa', 'aa')).toEqual([
    { start: 2, end: 4 },
    { start: 4, end: 6 },
  ]);
  expect(findSearchHits('ab a.', 'a.')).toEqual([{ start: 3, end: 5 }]);
  expect('华 远（京）+'.match(buildDocxTreeMatchRegex('华远(京)+') as RegExp)).toEqual(['华 远（京）+']);
});

test('ranges', () => {
  const group = (start: number, end: number) => ({ start, end, replacement: '*' });
  expect(applyReviewedTextGroups('abcde', [group(0, 2), group(2, 4)])).toBe('**e');
  expect(() => applyReviewedTextGroups('abcde', [group(0, 3), group(2, 4)])).toThrow('overlap');
  const entities = [entityAt('a', '甲乙', 1), entityAt('b', '很长很长很长', 2), entityAt('c', '丙丁', 4)];
  expect(idsOf(entitiesWithinRange(entities, 2, 6))).toEqual(['c']);
});
