import { entryFile } from './app-entry.ts';
import { type RequestOptions, WorkerClient } from './worker-client.ts';
import type { WorkerCalls } from './worker-protocol.ts';

function clientOf<Calls extends WorkerCalls<Calls>>(program: string, heapMb?: number): WorkerClient<Calls> {
  return new WorkerClient<Calls>(entryFile(`main/workers/${program}`), {
    cancelGraceMs: 0,
    thread: { resourceLimits: { maxOldGenerationSizeMb: heapMb } },
  });
}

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
  const client = clientOf<Calls>(program, options.heapMb);
  try {
    return await client.request(method, input, options);
  } finally {
    // The answer doesn't wait for a large heap to be torn down.
    void client.dispose();
  }
}

/**
 * As `runInThread`, for requests that come in long rows and may take less than the start of a thread: one that has
 * answered waits `idleMs` for the next. Each request still has its thread to itself, so giving it up harms no other.
 */
export function lingeringThreads<Calls extends WorkerCalls<Calls>>(
  program: string,
  { idleMs, heapMb }: { idleMs: number; heapMb?: number },
) {
  const idle: { client: WorkerClient<Calls>; timer: NodeJS.Timeout }[] = [];
  return async <Method extends keyof Calls & string>(
    method: Method,
    input: Calls[Method]['input'],
    options: RequestOptions<Calls[Method]['progress']> & { limitMs: number },
  ): Promise<Calls[Method]['result']> => {
    const waiting = idle.pop();
    clearTimeout(waiting?.timer);
    const client = waiting?.client ?? clientOf<Calls>(program, heapMb);
    try {
      return await client.request(method, input, options);
    } finally {
      // All wait equally long, so the first in the list is the one whose time is up.
      const timer = setTimeout(() => void idle.shift()?.client.dispose(), idleMs);
      idle.push({ client, timer: timer.unref() });
    }
  };
}
