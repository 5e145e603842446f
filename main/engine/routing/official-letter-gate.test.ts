import { expect, test } from 'vitest';
import { shouldApplyOfficialLetterPatterns } from './official-letter-gate.ts';

test.each([
  ['', '关于合同的通知.pdf', false],
  ['', '律师函.docx', true],
  ['某某法院民事判决书', '律师函.docx', false],
  ['甲方：北京甲乙有限公司', '律师函.docx', false],
  ['甲方\n北京甲乙有限公司', '律师函.docx', true],
  ['请到银行办理', '', true],
  ['请到现场办理', '', false],
])('%s in %s: %s', (text, fileName, expected) => {
  expect(shouldApplyOfficialLetterPatterns(text, fileName)).toBe(expected);
});
