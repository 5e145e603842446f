// One run of the model blocks the thread that asked for it. So every core gets a thread with the model loaded, and
// the windows of a document are read side by side.
import { availableParallelism } from 'node:os';
import { type MessagePort, Worker } from 'node:worker_threads';
import { messageOf } from '#shared/errors.ts';
import { type ModelSession, openOnnxSession, type SessionRecipe } from './onnx-session.ts';

const MOST_THREADS = 8;

type ThreadReply = { logits: Float32Array } | { error: string } | 'ready' | 'released';

interface Run {
  tokenIds: Int32Array;
  resolve: (logits: Float32Array) => void;
  reject: (error: Error) => void;
}

/** The inside of such a thread. */
export async function serveModelThread(port: MessagePort, recipe: SessionRecipe): Promise<void> {
  const answer = (reply: ThreadReply) => port.postMessage(reply);
  let session: ModelSession;
  try {
    session = await openOnnxSession(recipe);
  } catch (error) {
    answer({ error: messageOf(error) });
    port.close();
    return;
  }
  port.on('message', async (tokenIds: Int32Array | null) => {
    if (!tokenIds) {
      await session.release().catch(() => undefined);
      answer('released');
      port.close();
      return;
    }
    try {
      answer({ logits: await session.run(tokenIds) });
    } catch (error) {
      answer({ error: messageOf(error) });
    }
  });
  answer('ready');
}

/**
 * Loads the model in threads started from `program`. It is usable as soon as the first thread has it; the others
 * join while the first already works. A device other than the CPU gets one thread: it does its own sharing out.
 */
export async function openModelThreads(program: URL, recipe: SessionRecipe): Promise<ModelSession> {
  const waiting: Run[] = [];
  const idle: Worker[] = [];
  const busy = new Map<Worker, Run>();
  let released = false;

  const next = () => {
    while (idle.length > 0 && waiting.length > 0) {
      const thread = idle.pop()!;
      const run = waiting.shift()!;
      busy.set(thread, run);
      thread.postMessage(run.tokenIds);
    }
  };

  const startThread = () =>
    new Promise<void>((resolve, reject) => {
      const thread = new Worker(program, { workerData: recipe });
      const lose = (error: Error) => {
        reject(error);
        busy.get(thread)?.reject(error);
        busy.delete(thread);
        const place = idle.indexOf(thread);
        if (place >= 0) idle.splice(place, 1);
        if (idle.length + busy.size === 0) for (const run of waiting.splice(0)) run.reject(error);
      };
      thread.on('error', lose);
      thread.on('exit', () => lose(new Error('A model thread has ended')));
      thread.on('message', (reply: ThreadReply) => {
        const run = busy.get(thread);
        if (reply === 'released') return;
        if (reply === 'ready') {
          resolve();
          if (released) {
            thread.postMessage(null);
            return;
          }
        } else if ('error' in reply) {
          if (!run) return reject(new Error(reply.error));
          run.reject(new Error(reply.error));
        } else {
          run?.resolve(reply.logits);
        }
        busy.delete(thread);
        idle.push(thread);
        next();
      });
    });

  await startThread();
  const onCpu = recipe.executionProviders[0] === 'cpu';
  const wanted = onCpu ? Math.min(MOST_THREADS, availableParallelism()) : 1;
  // A thread that doesn't come up leaves the work to the others.
  for (let count = 1; count < wanted; count += 1) void startThread().catch(() => undefined);

  return {
    run(tokenIds) {
      if (released) return Promise.reject(new Error('The model has been released'));
      return new Promise((resolve, reject) => {
        waiting.push({ tokenIds, resolve, reject });
        next();
      });
    },
    async release() {
      released = true;
      for (const run of waiting.splice(0)) run.reject(new Error('The model has been released'));
      for (const thread of [...idle, ...busy.keys()]) thread.postMessage(null);
    },
  };
}
