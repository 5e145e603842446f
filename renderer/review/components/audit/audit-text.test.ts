import { expect, test } from 'vitest';
import { stripImageOcrAppendix } from './audit-text.ts';

test.each([
  ['正文\n\n [图片OCR]\n张三', 1, '正文'],
  ['见[图片OCR]一节\n[图片OCR]张三', 1, '见[图片OCR]一节'],
  ['[图片OCR]张三', 1, ''],
  ['正文\n[图片OCR]张三', 0, '正文\n[图片OCR]张三'],
])('the appendix of %j with %i pictures', (text, pictures, expected) => {
  expect(stripImageOcrAppendix(text, Array(pictures).fill({}))).toBe(expected);
});
