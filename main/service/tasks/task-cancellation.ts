// One way to stop background work, whoever asks: the user, a window that closes or crashes, the end of the
// application.

import { createAbortError, isAbortError } from '#main/base/abort-error.ts';
import type { AppPage } from '#platform/types.ts';

/** Aborts the running tasks of a page, or of every page, and answers how many it reached. */
export type BackgroundTaskCanceller = (page: AppPage | undefined, reason: string) => number;

export const backgroundTaskCancellers = new Set<BackgroundTaskCanceller>();

export const createTaskCancelledError = createAbortError;

export function cancelBackgroundTasks(page: AppPage | undefined, reason = '渲染进程已退出'): number {
  let canceled = 0;
  for (const cancel of backgroundTaskCancellers) canceled += cancel(page, reason);
  return canceled;
}

/** Cancellations that crossed a process may have lost their name and code, and a declined save is one too. */
export function isCancellationError(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false;
  const { code, message } = value as { code?: unknown; message?: unknown };
  return isAbortError(value) || code === 'MARKDOWN_SAVE_CANCELLED' || message === '已取消当前任务';
}
