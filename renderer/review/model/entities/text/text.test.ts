/*
 * Tries the text helpers on short strings: folding of blanks and dashes, line markers, occurrence
 * boundaries, search and replacement. Where offsets matter, the cases cut the source text by them,
 * so a shifted offset shows up as a wrong piece of text.
 */
import { expect, test } from 'vitest';
import { buildCompactTextIndex, compactText, foldAnchorText } from './blank-text.ts';
import { docxRegionAt, isInLineMarker } from './docx-line-region.ts';
import { isValidTypedOccurrenceContext } from './occurrence-boundaries.ts';
import { findSearchHits } from './search-hits.ts';
import { applyReviewedTextGroups } from './text-ranges.ts';

test('the forms by text and by character agree on every code unit, and lead back to the source', () => {
  // One string with all 65536 code units, single surrogates among them. It is also long enough to
  // fill a chunk of the index, so the seam between chunks is covered.
  const all = Array.from({ length: 0x10000 }, (_, code) => String.fromCharCode(code));
  const text = all.join('');
  const { normalized, normalizedToSource } = buildCompactTextIndex(text);
  expect(normalized === compactText(text)).toBe(true);
  expect(text[normalizedToSource[normalized.indexOf('龙')]]).toBe('龙');
  // The brackets, the colon and the dash are folded, but the full-width digit stays as it is.
  expect(foldAnchorText('（张\u200b三）：１—2')).toBe('(张三):１-2');
});

// The occurrence stands between the bars.
test.each([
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
  // The bars only mark the place: 第|500|号 becomes 第500号 with the span 1 to 4.
  const [before, own, after] = marked.split('|');
  const place = [before + own + after, before.length, before.length + own.length] as const;
  expect(isValidTypedOccurrenceContext(...place, type, own)).toBe(expected);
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

test('the marker of a line is no text of the document', () => {
  const text = '[页眉] 页1\n见[脚注 1]\n[脚注 1] 注1';
  // The same marker goes at the start of a line, with the blank after it, and stays in the middle
  // of one.
  expect([...text].filter((_, at) => !isInLineMarker(text, at)).join('')).toBe('页1\n见[脚注 1]\n注1');
});

test('searches take their text literally and keep the offsets of the document', () => {
  // İ grows to two code units in lower case, so hits from a lowered copy would be shifted. Hits
  // don't overlap either: four letters give two.
  expect(findSearchHits('İ aAaa', 'aa')).toEqual([
    { start: 2, end: 4 },
    { start: 4, end: 6 },
  ]);
  // Read as a pattern sign, the dot would also find "ab" at the start.
  expect(findSearchHits('ab a.', 'a.')).toEqual([{ start: 3, end: 5 }]);
});

// A blank in the query lets a hit cross a line break, which 张三 without one may not. A query of
// nothing but blanks finds nothing.
test.each([
  ['(2023)京01民初1号', '见（2023）京01民初1号', ['（2023）京01民初1号']],
  ['（京）+', '华远(京)+', ['(京)+']],
  ['张三', '张三、张\u3000三、张\n三、张\t三', ['张三', '张\u3000三']],
  ['张 三', '张三、张\n三', ['张三', '张\n三']],
  ['¥138a', '￥１３ ８Ａ', ['￥１３ ８Ａ']],
  ['𠮷田', '𠮷 田', ['𠮷 田']],
  ['\u200b', '张\u200b三', []],
])('the search for %j reads through widths and blanks', (query, text, expected) => {
  expect(findSearchHits(text, query).map(({ start, end }) => text.slice(start, end))).toEqual(expected);
});

test('ranges', () => {
  const group = (start: number, end: number) => ({ start, end, replacement: '*' });
  expect(applyReviewedTextGroups('abcde', [group(0, 2), group(2, 4)])).toBe('**e');
  expect(() => applyReviewedTextGroups('abcde', [group(0, 3), group(2, 4)])).toThrow('overlap');
});
