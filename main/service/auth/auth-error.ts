import { CodedError } from '#shared/errors.ts';

type Fault =
  | 'NOT_CONFIGURED'
  | 'ALREADY_CONFIGURED'
  | 'INVALID_CREDENTIALS'
  | 'LEGACY_MIGRATION_REQUIRED'
  | 'LEGACY_PASSWORD_MISSING'
  | 'LEGACY_STORAGE_UNAVAILABLE'
  | 'LEGACY_PASSWORD_INVALID';

export class AuthServiceError extends CodedError<`AUTH_${Fault}`> {
  override readonly name = 'AuthServiceError';
}
