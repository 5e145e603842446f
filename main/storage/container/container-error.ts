/*
 * Gives container failures one error class whose code is a fixed prefix and a fault name, such as
 * SECURE_CONTAINER_TRUNCATED. Callers tell the cases apart by that code, and an unexpected error
 * from below is kept as the cause.
 */
import { CodedError } from '#shared/errors.ts';

type Fault =
  | 'INVALID_MAGIC'
  | 'INVALID_HEADER'
  | 'UNSUPPORTED_VERSION'
  | 'LIMIT_EXCEEDED'
  | 'TRUNCATED'
  | 'INVALID_CHUNK_SIZE'
  | 'INVALID_OBJECT_TYPE'
  | 'INVALID_OBJECT_ID'
  | 'INVALID_KEY'
  | 'INPUT_INVALID'
  | 'HEADER_TOO_LARGE'
  | 'WRITE_FAILED'
  | 'REPLACE_FAILED'
  | 'OPEN_FAILED'
  | 'AUTH_FAILED'
  | 'CLOSED'
  | 'RANGE_INVALID'
  | 'RANGE_TOO_LARGE';

export class SecureContainerError extends CodedError<`SECURE_CONTAINER_${Fault}`> {
  override readonly name = 'SecureContainerError';
}

export function containerError(fault: Fault, message: string, cause?: unknown): SecureContainerError {
  return new SecureContainerError(
    `SECURE_CONTAINER_${fault}`,
    message,
    cause === undefined ? undefined : { cause },
  );
}

/** Our own errors pass; any other becomes the cause of one. */
export function asContainerError(error: unknown, fault: Fault, message: string): SecureContainerError {
  // The more exact code wins: a TRUNCATED error that arrives here with the fault OPEN_FAILED stays
  // TRUNCATED.
  return error instanceof SecureContainerError ? error : containerError(fault, message, error);
}
