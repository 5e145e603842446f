/*
 * Gives migration failures a code that starts with QAV_V1_, and lets `demand` narrow types after a
 * check.
 */
import { CodedError } from '#shared/errors.ts';

export class QavV1MigrationError extends CodedError<`QAV_V1_${string}`> {
  override readonly name = 'QavV1MigrationError';
}

export function demand(
  condition: unknown,
  code: QavV1MigrationError['code'],
  message: string,
): asserts condition {
  if (!condition) throw new QavV1MigrationError(code, message);
}
