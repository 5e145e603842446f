// One way to stop background work, whoever asks: the user, a window that closes or crashes, the end of the
// application.

import type { AppPage } from '#platform/types.ts';
import { createAbortError, isAbortError } from '#shared/abort-error.ts';
import { codeOf } from '#shared/errors.ts';

/** Aborts the running tasks of a page, or of every page, and answers how many it reached. */
export type BackgroundTaskCanceller = (page: AppPage | undefined, reason: string) => number;

/** Whoever works for a page in the background adds itself, or its tasks outlive the window. */
export const backgroundTaskCancellers = new Set<BackgroundTaskCanceller>();

export function cancelBackgroundTasks(page: AppPage | undefined, reason = '渲染进程已退出'): number {
  let canceled = 0;
  for (const cancel of backgroundTaskCancellers) {
    try {
      canceled += cancel(page, reason);
    } catch {
      // The others have to be told too, and the window still closes.
    }
  }
  return canceled;
}

export const createTaskCancelledError = createAbortError;

/** A declined save is one too. */
export function isCancellationError(value: unknown): boolean {
  return isAbortError(value) || codeOf(value) === 'MARKDOWN_SAVE_CANCELLED';
}
