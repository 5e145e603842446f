/*
 * Makes the coded errors of key handling. The code is put together from a prefix and a fault, so
 * 'LOCKED' gives KEY_HIERARCHY_LOCKED. `keyError` starts from a fault, `asKeyError` from whatever
 * was caught, and it wraps a `PasswordKeyDerivationError` too, since that is another class.
 */
import { CodedError } from '#shared/errors.ts';

type Fault =
  | 'INVALID'
  | 'INVALID_KEY'
  | 'AUTH_FAILED'
  | 'NOT_CONFIGURED'
  | 'ALREADY_CONFIGURED'
  | 'LOCKED'
  | 'SLOT_INVALID'
  | 'DEVICE_PROTECTION_UNAVAILABLE'
  | 'DEVICE_MISMATCH'
  | 'RECOVERY_SELF_TEST_FAILED'
  | 'RECOVERY_FAILED';

export class KeyHierarchyError extends CodedError<`KEY_HIERARCHY_${Fault}`> {
  override readonly name = 'KeyHierarchyError';
}

export class PasswordKeyDerivationError extends CodedError<`PASSWORD_${'INVALID' | 'WEAK' | 'KDF_INVALID' | 'KDF_FAILED'}`> {
  override readonly name = 'PasswordKeyDerivationError';
}

export function keyError(fault: Fault, message: string, cause?: unknown): KeyHierarchyError {
  return new KeyHierarchyError(
    `KEY_HIERARCHY_${fault}`,
    message,
    cause === undefined ? undefined : { cause },
  );
}

/** Our own errors pass; any other becomes the cause of one. */
export function asKeyError(error: unknown, fault: Fault, message: string): KeyHierarchyError {
  return error instanceof KeyHierarchyError ? error : keyError(fault, message, error);
}
