// One way to stop background work, whoever asks: the user, a window that closes or crashes, the end of the
// application.

import type { AppPage } from '#platform/types.ts';
import { createAbortError, isAbortError } from '#shared/abort-error.ts';
import { isObject } from '#shared/unknown-values.ts';

/** Aborts the running tasks of a page, or of every page, and answers how many it reached. */
export type BackgroundTaskCanceller = (page: AppPage | undefined, reason: string) => number;

export const createTaskCancelledError = createAbortError;

/** Cancellations that crossed a process may have lost their name and code, and a declined save is one too. */
export function isCancellationError(value: unknown): boolean {
  if (!isObject(value)) return false;
  const { code, message } = value;
  return isAbortError(value) || code === 'MARKDOWN_SAVE_CANCELLED' || message === '已取消当前任务';
}
