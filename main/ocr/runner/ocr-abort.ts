import {
  type AbortError,
  createAbortError,
  isAbortError,
  TASK_CANCELLED_TEXT,
  throwIfAborted,
} from '#shared/abort-error.ts';

export function createOcrAbortError(message = TASK_CANCELLED_TEXT): AbortError {
  return createAbortError(message);
}

export function throwIfOcrAborted(signal?: AbortSignal | null): void {
  throwIfAborted(signal, TASK_CANCELLED_TEXT);
}

/** For a `catch` that goes on with another way: a cancellation has none. */
export function rethrowCancellation(error: unknown, signal: AbortSignal | undefined): void {
  if (isAbortError(error)) throw error;
  throwIfOcrAborted(signal);
}

/** Stops the waiting, not the work. */
export function unlessCancelled<Value>(work: Promise<Value>, signal?: AbortSignal): Promise<Value> {
  if (!signal) return work;
  return new Promise((resolve, reject) => {
    const cancel = () => reject(createOcrAbortError());
    if (signal.aborted) cancel();
    else signal.addEventListener('abort', cancel, { once: true });
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', cancel));
  });
}
