import { entryFile } from './app-entry.ts';
import { type RequestOptions, WorkerClient } from './worker-client.ts';
import type { WorkerCalls } from './worker-protocol.ts';

/**
 * Starts a program of `main/workers` for one request. For work whose length a document decides: the application goes
 * on meanwhile, and the thread is given up after a while, or at once when the user cancels.
 */
export async function runInThread<Calls extends WorkerCalls<Calls>, Method extends keyof Calls & string>(
  program: string,
  method: Method,
  input: Calls[Method]['input'],
  options: RequestOptions<Calls[Method]['progress']> & { limitMs: number; heapMb?: number },
): Promise<Calls[Method]['result']> {
  const client = new WorkerClient<Calls>(entryFile(`main/workers/${program}`), {
    cancelGraceMs: 0,
    thread: { resourceLimits: { maxOldGenerationSizeMb: options.heapMb } },
  });
  try {
    return await client.request(method, input, options);
  } finally {
    // The answer doesn't wait for a large heap to be torn down.
    void client.dispose();
  }
}
