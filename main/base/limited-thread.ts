import { Worker } from 'node:worker_threads';
import { createAbortError, throwIfAborted } from './abort-error.ts';
import { entryFile } from './app-entry.ts';

/**
 * Runs a program of `main/workers` and answers its one message. For work whose length a document decides: the
 * application goes on meanwhile, and the thread is given up after a while.
 */
export function runInThread(
  program: string,
  input: unknown,
  limitMs: number,
  signal?: AbortSignal,
): Promise<unknown> {
  throwIfAborted(signal);
  return new Promise((resolve, reject) => {
    const worker = new Worker(entryFile(`main/workers/${program}`), { workerData: input });
    const stop = () => void worker.terminate();
    const timer = setTimeout(stop, limitMs);
    signal?.addEventListener('abort', stop);
    worker.once('message', resolve);
    worker.once('error', reject);
    worker.once('exit', () => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', stop);
      reject(signal?.aborted ? createAbortError() : new Error(`${program} took too long.`));
    });
  });
}
