import { expect, test } from 'vitest';
import { applyEvidenceScreenshotPatterns } from './evidence-patterns.ts';

const PAYMENT = '转账\n姓名：张小明';

test.each([
  [PAYMENT, 'other', 0.9, undefined, true],
  [PAYMENT, 'judgment', 0.8, undefined, false],
  [PAYMENT, 'judgment', 0.4, undefined, true],
  [PAYMENT, 'judgment', 0.8, 'screenshot', true],
  ['姓名：张小明', 'other', 0.9, undefined, false],
])('%j as %s (%d, hint %s) is read as a form: %s', (text, type, confidence, hint, isForm) => {
  const { matches, hinted } = applyEvidenceScreenshotPatterns(text, [], { type, confidence }, { hint });
  expect([hinted, matches.some(({ original }) => original === '张小明')]).toEqual([isForm, isForm]);
});
