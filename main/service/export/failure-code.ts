import { textOf } from '#shared/unknown-values.ts';

/** "PDF_TEXT_ANCHOR_REQUIRED: 请重新识别" */
const CODE_BEFORE_TEXT = /^([A-Z][A-Z0-9_]{2,63}):/;

/** The answer and the logs name a failure by the same code. */
export function applyFailureCode(error: unknown, otherwise = 'APPLY_EXCEPTION'): string {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  if (typeof code === 'string' && code) return code;
  return CODE_BEFORE_TEXT.exec(textOf(message))?.[1] ?? otherwise;
}
