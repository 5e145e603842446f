// A worker that behaves and misbehaves on request.
import { threadId } from 'node:worker_threads';
import { deflateRawSync, inflateRawSync } from 'node:zlib';
import { withZlib } from '#main/base/ending-threads.ts';
import { serveRequests } from '#main/base/worker-protocol.ts';
import { codedError } from '#shared/errors.ts';

export interface SampleCalls {
  thread: { input: null; result: number };
  reverse: { input: Uint8Array<ArrayBuffer>; result: Uint8Array; progress: string };
  lastLength: { input: null; result: number };
  refuse: { input: null; result: never };
  uncloneable: { input: unknown; result: unknown };
  wait: { input: null; result: unknown; progress: string };
  spin: { input: null; result: never };
  unpack: { input: null; result: never; progress: string };
  exit: { input: null; result: never };
  crash: { input: null; result: unknown };
}

/**
 * Kept after its buffer was handed over for transfer. A view of a detached buffer has length 0, so
 * `lastLength` shows whether the bytes were moved or copied.
 */
let last = new Uint8Array();

serveRequests<SampleCalls>({
  thread: () => threadId,
  reverse(bytes, { report, transfer }) {
    report('started');
    transfer(bytes.buffer);
    last = bytes;
    // Reverses in place, so the result lies in the very buffer named for transfer.
    return bytes.reverse();
  },
  lastLength: () => last.length,
  refuse() {
    throw codedError('CELL_INVALID', '单元格有误', { issue: { cellRef: 'B2' } });
  },
  // The result is itself a function, which structured cloning refuses.
  uncloneable: () => () => 1,
  wait: (_, { signal, report }) =>
    new Promise((resolve) => {
      // An abort fulfils the promise with null. Binding the value keeps the event from becoming
      // the result.
      signal.addEventListener('abort', resolve.bind(null, null));
      report('waiting');
    }),
  spin() {
    // This blocks the thread's event loop, so no message is handled any more and only ending the
    // thread helps.
    for (;;);
  },
  unpack(_, { report }) {
    const packed = deflateRawSync(Uint8Array.of(1));
    report('unpacking');
    // It never yields either, but spends its time inside zlib calls.
    for (;;) withZlib(() => inflateRawSync(packed));
  },
  exit: () => process.exit(1),
  crash: () =>
    new Promise(() =>
      setImmediate(() => {
        // Thrown from a callback of its own, this can't reject the promise, which stays pending;
        // it is an uncaught error of the thread.
        throw new Error('outside any request');
      }),
    ),
});
