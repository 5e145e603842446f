/** Every cancellation in the back end is an error of this name and code; callers tell it apart by either. */
export interface AbortError extends Error {
  name: 'AbortError';
  code: 'TASK_CANCELLED';
}

export function createAbortError(message = '已取消当前任务'): AbortError {
  return Object.assign(new Error(message), { name: 'AbortError', code: 'TASK_CANCELLED' } as const);
}

export function throwIfAborted(signal?: AbortSignal | null): void {
  if (signal?.aborted) throw createAbortError();
}

export function isAbortError(error: unknown): boolean {
  if (typeof error !== 'object' || error === null) return false;
  const { name, code } = error as { name?: unknown; code?: unknown };
  return name === 'AbortError' || code === 'TASK_CANCELLED';
}
