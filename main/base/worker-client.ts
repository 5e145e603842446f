// Our end of a worker thread that serves many requests (`serveRequests`). The thread starts with the first request,
// and anew with the first one after its loss.
import { type TransferListItem, Worker, type WorkerOptions } from 'node:worker_threads';
import { reviveError } from '#platform/wire-format.ts';
import { createAbortError, throwIfAborted } from '#shared/abort-error.ts';
import { CodedError } from '#shared/errors.ts';
import { createEndGate, endThread } from './ending-threads.ts';
import { clearTaskTimeout, setTaskTimeout, type TaskTimer } from './task-power-state.ts';
import type { FromWorker, ToWorker, WorkerCalls } from './worker-protocol.ts';

const FAILURE_TEXTS = {
  WORKER_LOST: '后台处理意外结束，请重试',
  WORKER_TIMEOUT: '后台处理超时，请重试',
  WORKER_CLOSED: '后台处理已关闭，请先保存审查进度，再重新打开',
};

export interface WorkerClientOptions {
  thread?: Pick<WorkerOptions, 'env' | 'resourceLimits'>;
  /** How long a cancelled request may go on before the thread is ended for it. Without this, as long as it takes. */
  cancelGraceMs?: number;
  /** The thread is gone, with all that it held. Called before any caller hears of it, and not for `dispose`. */
  onLost?: () => void;
}

export interface RequestOptions<Progress = unknown> {
  /** Moved to the thread, not copied. */
  transfer?: TransferListItem[];
  onProgress?(progress: Progress): void;
  /** The request fails as cancelled once the thread has stopped working on it. */
  signal?: AbortSignal;
  /** Sleep doesn't count. A thread that overruns it can't be trusted to listen, so it is ended. */
  limitMs?: number;
}

interface OpenRequest {
  options: RequestOptions;
  resolve(result: unknown): void;
  reject(error: Error): void;
  release(): void;
}

export class WorkerClient<Calls extends WorkerCalls<Calls>> {
  readonly #file: string;
  readonly #options: WorkerClientOptions;
  readonly #open = new Map<number, OpenRequest>();
  #worker: Worker | undefined;
  #endGate = createEndGate();
  #ended: Promise<unknown> = Promise.resolve();
  #lastId = 0;
  #isDisposed = false;

  constructor(file: string, options: WorkerClientOptions = {}) {
    this.#file = file;
    this.#options = options;
  }

  request<Method extends keyof Calls & string>(
    method: Method,
    input: Calls[Method]['input'],
    options: RequestOptions<Calls[Method]['progress']> = {},
  ): Promise<Calls[Method]['result']> {
    return new Promise((resolve, reject) => {
      throwIfAborted(options.signal);
      if (this.#isDisposed) throw failure('WORKER_CLOSED');
      const worker = (this.#worker ??= this.#start());
      const id = ++this.#lastId;
      this.#open.set(id, { options, resolve, reject, release: this.#watch(worker, id, options) });
      worker.ref();
      try {
        worker.postMessage({ kind: 'request', id, method, input } satisfies ToWorker, options.transfer);
      } catch (error) {
        this.#take(id)?.reject(error as Error);
      }
    });
  }

  /** Ends the thread and fails what is open. */
  async dispose(): Promise<void> {
    this.#isDisposed = true;
    this.#endThread(failure('WORKER_CLOSED'));
    await this.#ended;
  }

  #start(): Worker {
    this.#endGate = createEndGate();
    const worker = new Worker(this.#file, { ...this.#options.thread, workerData: this.#endGate });
    const lose = (cause: unknown) => {
      if (this.#worker === worker) this.#endThread(failure('WORKER_LOST', cause));
    };
    worker.on('message', (message: FromWorker) => this.#receive(message));
    worker.on('messageerror', lose).on('error', lose).on('exit', lose);
    return worker;
  }

  /** Arms the time limit and the cancellation of a request; the returned function disarms them. */
  #watch(worker: Worker, id: number, { signal, limitMs }: RequestOptions): () => void {
    const timers: TaskTimer[] = [];
    const giveUpAfter = (ms: number | undefined) => {
      if (ms === undefined) return;
      const giveUp = () => {
        this.#take(id)?.reject(failure('WORKER_TIMEOUT'));
        this.#endThread(failure('WORKER_LOST'));
      };
      timers.push(setTaskTimeout(giveUp, ms));
    };
    const cancel = () => {
      worker.postMessage({ kind: 'cancel', id } satisfies ToWorker);
      giveUpAfter(this.#options.cancelGraceMs);
    };
    giveUpAfter(limitMs);
    signal?.addEventListener('abort', cancel);
    return () => {
      timers.forEach(clearTaskTimeout);
      signal?.removeEventListener('abort', cancel);
    };
  }

  #receive(message: FromWorker): void {
    if (message.kind === 'progress') {
      const options = this.#open.get(message.id)?.options;
      if (!options?.signal?.aborted) options?.onProgress?.(message.progress);
    } else if (message.kind === 'result') this.#take(message.id)?.resolve(message.result);
    else this.#take(message.id)?.reject(Object.assign(reviveError(message.error), message.details));
  }

  /** Closes a request for its outcome. One that was cancelled ends as that, whatever else became of it. */
  #take(id: number): OpenRequest | undefined {
    const request = this.#open.get(id);
    if (!request) return undefined;
    this.#open.delete(id);
    request.release();
    // A thread without work doesn't keep the process alive.
    if (this.#open.size === 0) this.#worker?.unref();
    if (!request.options.signal?.aborted) return request;
    request.reject(createAbortError());
    return undefined;
  }

  #endThread(error: Error): void {
    const worker = this.#worker;
    if (!worker) return;
    this.#worker = undefined;
    this.#ended = endThread(worker, this.#endGate);
    for (const id of [...this.#open.keys()]) this.#take(id)?.reject(error);
    if (!this.#isDisposed) this.#options.onLost?.();
  }
}

function failure(code: keyof typeof FAILURE_TEXTS, cause?: unknown): CodedError {
  return new CodedError(code, FAILURE_TEXTS[code], { cause });
}
