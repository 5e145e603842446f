/*
 * Builds the coded errors of password recovery: recoveryError puts RECOVERY_ before a fault that
 * the compiler has checked, so TOKEN_EXPIRED becomes RECOVERY_TOKEN_EXPIRED.
 */
import { CodedError } from '#shared/errors.ts';

type Fault =
  | 'CONTEXT_INVALID'
  | 'KEY_BUNDLE_INVALID'
  | 'SESSION_REQUIRED'
  | `REQUEST_${'INVALID' | 'EXPIRED' | 'BINDING_MISMATCH'}`
  | `TOKEN_${'REQUIRED' | 'INVALID' | 'EXPIRED' | 'BINDING_MISMATCH' | 'REDEEM_FAILED'}`
  | `TOKEN_${'KEY_UNKNOWN' | 'KEY_INVALID' | 'SIGNATURE_INVALID'}`;

export class RecoveryTokenError extends CodedError<`RECOVERY_${Fault}`> {
  override readonly name = 'RecoveryTokenError';
}

export function recoveryError(fault: Fault, message: string, cause?: unknown): RecoveryTokenError {
  // Without a cause no options are passed at all.
  return new RecoveryTokenError(`RECOVERY_${fault}`, message, cause === undefined ? undefined : { cause });
}
