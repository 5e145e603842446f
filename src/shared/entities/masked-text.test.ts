import { expect, test } from 'vitest';
import { maskKeepFirstChar } from './masked-text.ts';

test('the first character of a name stays readable unless it is all there is', () => {
  expect(['张三丰', '𠮷田', '张', ''].map(maskKeepFirstChar)).toEqual(['张**', '𠮷*', '*', '*']);
});
