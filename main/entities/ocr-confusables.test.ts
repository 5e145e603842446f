import { expect, test } from 'vitest';
import { normalizeForMatching, ocrConfusableKey } from './ocr-confusables.ts';

test('numbers read by OCR compare equal to what was printed', () => {
  expect(normalizeForMatching('138-OO13 8oo1 | “ｌ”')).toBe('138001380' + '0111');
});

test('compares e-mail addresses whatever OCR made of a 1', () => {
  expect(ocrConfusableKey('zhang1l@Mail.cn')).toBe(ocrConfusableKey('zhangIi@mai1.cn'));
});
