/*
 * Gives failed checks an error with a typed code; demand throws it and narrows the tested value
 * for the compiler.
 */
import { CodedError } from '#shared/errors.ts';

export type QavV3Code = `QAV_V3_${string}`;

export class QavV3SegmentError extends CodedError<QavV3Code> {
  override readonly name = 'QavV3SegmentError';
}

export function demand(condition: unknown, code: QavV3Code, message: string): asserts condition {
  if (!condition) throw new QavV3SegmentError(code, message);
}
