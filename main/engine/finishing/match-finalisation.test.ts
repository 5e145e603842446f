import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import {
  dropAddressMatchesWithIdFieldKeywords,
  finalizeOutputMatches,
  mapNormalizedMatchesToRawText,
  trimPhoneMatchesToNumber,
} from './match-finalisation.ts';
import { applyDesensitization, isLikelyCorruptHiddenPdfText } from './text-masking.ts';

function match(type: string, original: string, start = 0, rest: Partial<PIIMatch> = {}): PIIMatch {
  const position = { start, end: start + original.length };
  return { type, original, masked: '**', position, confidence: 0.9, meta: {}, ...rest };
}

test('page boxes stand on the match and in its meta', () => {
  const [first, second] = [10, 20].map((x) => ({ x, y: 0, width: 5, height: 5 }));
  const plain = match('phone', '1');
  const [boxed, unboxed] = finalizeOutputMatches([
    match('name_cn', '张三', 0, { bboxes: [], meta: { bboxes: [first!, second!] } }),
    plain,
  ]);
  const boxes = { bbox: first, bboxes: [first, second] };
  expect(boxed).toMatchObject({ ...boxes, meta: boxes });
  expect(unboxed).toBe(plain);
});

test('identity-card fields are no addresses unless a label says so or they hold one', () => {
  const kept = [match('address_label', '出生于广东省'), match('address', '青州市海岱路8号公民身份号码')];
  expect(dropAddressMatchesWithIdFieldKeywords([match('address', '出生于广东省'), ...kept])).toEqual(kept);
});

test('a phone match is the number alone', () => {
  const padded = match('mobile', ' 13800138000 ');
  const [trimmed, kept] = trimPhoneMatchesToNumber([match('phone', '电话13800138000', 10), padded]);
  expect(trimmed).toMatchObject({ original: '13800138000', position: { start: 12, end: 23 }, masked: '**' });
  expect(kept).toBe(padded);
});

test('matches of a normalised text go back to the raw one', () => {
  const found = [match('name_cn', '张三', 2)];
  const [mapped] = mapNormalizedMatchesToRawText(
    found,
    '原 告 张 三',
    '原告张三',
    [0, 2, 4, 6],
    'pdf_rendered_page',
  );
  expect(mapped).toMatchObject({
    original: '张 三',
    position: { start: 4, end: 7 },
    meta: {
      coordinateSpace: 'pdf_rendered_page',
      normalizedOriginal: '张三',
      canonicalSpan: { start: 4, end: 7 },
    },
  });
  expect(mapNormalizedMatchesToRawText(found, '原告张三', '原告张三', [0, 1, 2, 3])).toBe(found);
});

test('masking leaves nothing of overlapping matches', () => {
  const text = '住北京市海淀区中关村大街1号的张三';
  const masked = applyDesensitization(text, [
    match('name_cn', '张三', 15, { masked: '张*' }),
    match('org_name', '中关村', 7, { masked: '[机构]' }),
    match('address', '北京市海淀区中关村大街1号', 1, { masked: '[地址]' }),
    match('org_name', '大街1号的', 10, { masked: '[其他]' }),
  ]);
  expect(masked).toBe('住[地址][其他]张*');
  expect(applyDesensitization(text, [])).toBe(text);
});

test('a hidden text layer is rubbish from six signs in a hundred on', () => {
  expect(isLikelyCorruptHiddenPdfText('~'.repeat(39))).toBe(false);
  expect(isLikelyCorruptHiddenPdfText(`${'~'.repeat(6)}${'字 '.repeat(94)}`)).toBe(true);
  expect(isLikelyCorruptHiddenPdfText(`${'~'.repeat(5)}${'字 '.repeat(95)}`)).toBe(false);
});
