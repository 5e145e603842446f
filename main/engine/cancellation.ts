import { createAbortError } from '#main/base/abort-error.ts';

/** Called between pages and steps, never inside one. */
export function throwIfTaskCancelled(signal?: AbortSignal | null): void {
  if (signal?.aborted) throw createAbortError('任务已取消');
}
