/*
 * One case puts look-alike letters, blanks, a dash and quotes through the normaliser.
 */
import { expect, test } from 'vitest';
import { normalizeForMatching } from './ocr-confusables.ts';

test('numbers read by OCR compare equal to what was printed', () => {
  expect(normalizeForMatching('138-OO13 8oo1 | “ｌ”')).toBe('138001380' + '0111');
});
