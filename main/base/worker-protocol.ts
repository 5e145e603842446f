// What a `WorkerClient` and its thread say to each other, and the thread's side of it.
import { parentPort, type TransferListItem } from 'node:worker_threads';
import { describeError, type ErrorRecord } from '#platform/wire-format.ts';
import { createAbortError } from '#shared/abort-error.ts';

interface WorkerCall {
  input: unknown;
  result: unknown;
  progress?: unknown;
}

/** A worker's methods by name. Both sides name the same type. */
export type WorkerCalls<Calls> = Record<keyof Calls, WorkerCall>;

export type ToWorker =
  { kind: 'request'; id: number; method: string; input: unknown } | { kind: 'cancel'; id: number };

export type FromWorker =
  | { kind: 'progress'; id: number; progress: unknown }
  | { kind: 'result'; id: number; result: unknown }
  | { kind: 'failure'; id: number; error: ErrorRecord; details?: object };

export interface RequestContext<Progress = unknown> {
  /** Fires only while the handler lets the thread's event loop turn. */
  signal: AbortSignal;
  report(progress: Progress): void;
  /** Has these moved with the result, not copied. */
  transfer(...items: TransferListItem[]): void;
}

export type RequestHandlers<Calls extends WorkerCalls<Calls>> = {
  [Method in keyof Calls]: (
    input: Calls[Method]['input'],
    context: RequestContext<Calls[Method]['progress']>,
  ) => Calls[Method]['result'] | Promise<Calls[Method]['result']>;
};

/** Answers the client's requests. They start in the order of their arrival and don't wait for one another. */
export function serveRequests<Calls extends WorkerCalls<Calls>>(handlers: RequestHandlers<Calls>): void {
  const port = parentPort;
  if (!port) throw new Error('This program runs as a worker thread only.');
  const post = (message: FromWorker, moved?: TransferListItem[]) => port.postMessage(message, moved);
  const running = new Map<number, AbortController>();

  const answer = async (id: number, method: string, input: unknown) => {
    const controller = new AbortController();
    const moved: TransferListItem[] = [];
    running.set(id, controller);
    try {
      if (!Object.hasOwn(handlers, method)) throw new Error(`The worker has no method "${method}".`);
      const result = await handlers[method as keyof Calls](input, {
        signal: controller.signal,
        report: (progress) => post({ kind: 'progress', id, progress }),
        transfer: (...items) => moved.push(...items),
      });
      post({ kind: 'result', id, result }, moved);
    } catch (error) {
      post({ kind: 'failure', id, error: describeError(error), details: detailsOf(error) });
    } finally {
      running.delete(id);
    }
  };

  port.on('message', (message: ToWorker) => {
    if (message.kind === 'cancel') running.get(message.id)?.abort(createAbortError());
    else void answer(message.id, message.method, message.input);
  });
}

/** What an error says besides, such as the place of the fault. */
function detailsOf(error: unknown): object | undefined {
  if (!(error instanceof Error)) return undefined;
  try {
    return structuredClone({ ...error });
  } catch {
    // Details that can't cross must not keep the error from it.
    return undefined;
  }
}
