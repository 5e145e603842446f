// Node.js takes the whole application down when a thread is ended at the moment at which it creates a zlib stream. So a
// thread says when it is about to, and whoever ends it waits until that has passed.
import { type Worker, workerData } from 'node:worker_threads';
import { sleep } from '#shared/sleep.ts';

const BUSY = 1;
const ENDING = 2;
const LOOK_MS = 1;

/** For the `workerData` of a thread that may be ended while it works. */
export const createEndGate = (): Int32Array =>
  new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT));

export async function endThread(worker: Worker, gate: Int32Array): Promise<void> {
  Atomics.or(gate, 0, ENDING);
  const hasEnded = () => worker.threadId === -1;
  while (!hasEnded() && Atomics.load(gate, 0) & BUSY) await sleep(LOOK_MS);
  await worker.terminate();
}

/** Around everything that creates a zlib stream; the functions that pack or unpack at once do too. */
export function withZlib<Result>(use: () => Result): Result {
  const gate: unknown = workerData;
  if (!(gate instanceof Int32Array)) return use();
  if (Atomics.or(gate, 0, BUSY) & ENDING) {
    Atomics.and(gate, 0, ~BUSY);
    // The thread doesn't come back from here.
    Atomics.wait(gate, 0, ENDING);
  }
  try {
    return use();
  } finally {
    Atomics.and(gate, 0, ~BUSY);
  }
}
