import { expect, it } from 'vitest';
import { codedError } from '#shared/errors.ts';
import { applyFailureCode } from './failure-code.ts';

it.each([
  [codedError('EPERM', 'x'), 'EPERM'],
  [new Error('PDF_TEXT_ANCHOR_REQUIRED: 请重新识别'), 'PDF_TEXT_ANCHOR_REQUIRED'],
  [new Error('Oops: x'), 'APPLY_EXCEPTION'],
])('names the failure of an export: %s', (error, code) => {
  expect(applyFailureCode(error)).toBe(code);
});
