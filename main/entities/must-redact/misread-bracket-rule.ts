// 青学发t2031】90号, 青学发【2031190号: recognition takes a bracket around the year for a letter or a 1.
import { HAN } from './characters.ts';
import type { MustRedactRule } from './findings.ts';

const YEAR = '(?:19|20)\\d{2}';
const YEAR_AND_NUMBER = new RegExp(
  `(?<!\\d)1?${YEAR}[)）〕\\]】]\\s?\\d{1,5}\\s?号|(?<=[(（〔\\[【])${YEAR}[1lI|]\\s?\\d{1,4}\\s?号`,
  'g',
);
const ISSUER = `(?:(?!的)${HAN}){0,5}[发字办函]\\s?`;
const HALF_BRACKET = new RegExp(`${ISSUER}[lI|tfCcJ{｛<《「『]?$`);
const WHOLE_BRACKET = new RegExp(`(?:${ISSUER})?[(（〔\\[【]$`);
const REACH = 10;

export const findMisreadBrackets: MustRedactRule = (text, findings) => {
  for (const { 0: number, index } of text.matchAll(YEAR_AND_NUMBER)) {
    const isOpen = /[(（〔[【]/.test(text.charAt(index - 1));
    // With both of them it is written as it should be, and has a rule of its own.
    if (isOpen && /[)）〕\]】]/.test(number)) continue;
    const before = text.slice(Math.max(0, index - REACH), index);
    const issuer = (isOpen ? WHOLE_BRACKET : HALF_BRACKET).exec(before)?.[0];
    if (issuer === undefined) continue;
    const start = index - issuer.length;
    const span = { start, end: index + number.length };
    if (findings.overlapping(span).length > 0) continue;
    const finding = { rule: 'document_no_misread', ruleId: 'case_number', type: 'case_number' };
    findings.add({
      ...finding,
      original: issuer + number,
      start,
      confidence: 0.88,
    });
  }
};
