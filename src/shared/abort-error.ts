import { CodedError, codeOf } from './errors.ts';
import { isObject } from './unknown-values.ts';

/** What the engine and the pipelines say when they are stopped; the service has the default text. */
export const TASK_CANCELLED_TEXT = '任务已取消';

/** Every cancellation is an error of this name and code; callers tell it apart by either. */
export interface AbortError extends Error {
  name: 'AbortError';
  code: 'TASK_CANCELLED';
}

export function createAbortError(message = '已取消当前任务'): AbortError {
  return Object.assign(new CodedError('TASK_CANCELLED', message), { name: 'AbortError' } as const);
}

export function throwIfAborted(signal?: AbortSignal | null, message?: string): void {
  if (signal?.aborted) throw createAbortError(message);
}

export function isAbortError(error: unknown): boolean {
  return (isObject(error) && error.name === 'AbortError') || codeOf(error) === 'TASK_CANCELLED';
}
