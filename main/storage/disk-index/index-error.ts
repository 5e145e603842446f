/*
 * Turns the faults of the disk index into coded errors. The fault name becomes the end of the
 * code, so LEASE_BUSY gives QAV_V3_INDEX_LEASE_BUSY, and the checks for conditions and aborts
 * throw through the same function.
 */
import { CodedError } from '#shared/errors.ts';

type Fault =
  | 'OPTIONS'
  | 'RECORD'
  | 'ITEM_LIMIT'
  | 'INTEGRITY'
  | 'PATH'
  | 'DUPLICATE'
  | 'LIMIT'
  | 'QUERY_LIMIT'
  | 'READONLY'
  | 'LEASE_BUSY'
  | 'CLOSED'
  | 'ABORTED';

export function indexError(fault: Fault, message: string, options?: ErrorOptions): CodedError {
  return new CodedError(`QAV_V3_INDEX_${fault}`, message, options);
}

export function demand(condition: unknown, fault: Fault, message: string): asserts condition {
  if (!condition) throw indexError(fault, message);
}

export function abortedError(): CodedError {
  return indexError('ABORTED', '磁盘索引构建已经取消');
}

export function checkAbort(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw abortedError();
}
