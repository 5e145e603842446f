// Our end of a render process. Each operation has a process of its own, so a page that hangs or crashes the
// library costs that operation and nothing else.
import { entryFile } from '#main/base/app-entry.ts';
import { getResourcesPath } from '#main/base/paths.ts';
import { clearTaskTimeout, setTaskTimeout } from '#main/base/task-power-state.ts';
import { environmentWith } from '#platform/environment.ts';
import type { UtilityProcess } from '#platform/types.ts';
import { startUtilityProcess } from '#platform/utility-process.ts';
import { createAbortError, TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import { CodedError } from '#shared/errors.ts';
import { isObject } from '#shared/unknown-values.ts';
import type { PdfRenderReply, PdfRenderRequest, PdfRenderResults } from './render-protocol.ts';

/** A plan of 270 million pixels takes a minute, and longer on a busy machine. */
const DEFAULT_TIMEOUT_MS = 600_000;

const TEXTS = {
  loadFailed: '无法加载 PDF，请确认文件未损坏',
  renderFailed: 'PDF 页面图片准备失败，请保留审查进度后重试',
  busy: 'PDF 渲染任务不能同时准备两页',
  timedOut: 'PDF 图片准备超时：页面内容过于复杂，请将该页打印为新的 PDF 后重试',
  notStarted: 'PDF 后台渲染进程无法启动，请重试',
  exited: 'PDF 后台渲染进程提前结束，请保留审查进度后重试',
  notSent: 'PDF 后台渲染请求发送失败，请重试',
  ended: 'PDF 渲染任务已结束',
};

export type PdfRenderProcess = Pick<UtilityProcess, 'pid' | 'postMessage' | 'kill' | 'on'>;

export interface PdfRenderClientOptions {
  /** For each request; sleep doesn't count. */
  timeoutMs?: number;
  launch?: (entryPath: string) => PdfRenderProcess;
  entryPath?: string;
}

interface PendingRequest {
  message: PdfRenderRequest & { id: number };
  resolve(result: unknown): void;
  reject(error: Error): void;
}

const liveClients = new Set<PdfRenderClient>();

function launchPdfRenderProcess(entryPath: string): PdfRenderProcess {
  return startUtilityProcess(entryPath, {
    serviceName: 'Morvek PDF renderer',
    output: 'ignore',
    env: environmentWith({ MORVEK_PDF_RESOURCES_PATH: getResourcesPath() ?? '' }),
  });
}

/** "open" first and once, then "analyze" and "render" one at a time, and always `dispose`. */
export class PdfRenderClient {
  readonly #process: PdfRenderProcess;
  readonly #timeoutMs: number;
  readonly #signal: AbortSignal | undefined;
  readonly #cancel = () => this.dispose(createAbortError(TASK_CANCELLED_TEXT));
  #isReady = false;
  #sequence = 0;
  #pending: PendingRequest | undefined;
  #failure: Error | undefined;

  constructor(cancelSignal?: AbortSignal, options: PdfRenderClientOptions = {}) {
    const { launch = launchPdfRenderProcess, entryPath = entryFile('main/workers/pdf-render-process') } =
      options;
    this.#timeoutMs = options.timeoutMs ?? DEFAULT_TIMEOUT_MS;
    this.#signal = cancelSignal;
    this.#process = launch(entryPath);
    liveClients.add(this);
    this.#process.on('message', (message) => this.#receive(message));
    // A line that breaks under a running process is reported in the same way as a failed start.
    this.#process.on('error', () => this.dispose(new Error(this.#isReady ? TEXTS.exited : TEXTS.notStarted)));
    this.#process.on('exit', () => this.dispose(new Error(TEXTS.exited)));
    if (cancelSignal?.aborted) this.#cancel();
    else cancelSignal?.addEventListener('abort', this.#cancel, { once: true });
  }

  get processId(): number | undefined {
    return this.#process.pid;
  }

  async request<Request extends PdfRenderRequest>(
    request: Request,
  ): Promise<PdfRenderResults[Request['method']]> {
    throwIfAborted(this.#signal, TASK_CANCELLED_TEXT);
    if (this.#failure) throw this.#failure;
    if (this.#pending) throw new Error(TEXTS.busy);
    const timer = setTaskTimeout(() => {
      this.#takePending()?.reject(new CodedError('PDF_TIMEOUT', TEXTS.timedOut));
      this.dispose();
    }, this.#timeoutMs);
    try {
      const result = await new Promise((resolve, reject) => {
        this.#pending = { message: { ...request, id: ++this.#sequence }, resolve, reject };
        if (this.#isReady) this.#sendPending();
      });
      return result as PdfRenderResults[Request['method']];
    } finally {
      clearTaskTimeout(timer);
    }
  }

  dispose(error: Error = new Error(TEXTS.ended)): void {
    if (this.#failure) return;
    this.#failure = error;
    liveClients.delete(this);
    this.#signal?.removeEventListener('abort', this.#cancel);
    this.#takePending()?.reject(error);
    try {
      this.#process.kill();
    } catch {
      // It has gone already.
    }
  }

  #sendPending(): void {
    try {
      if (this.#pending) this.#process.postMessage(this.#pending.message);
    } catch (cause) {
      this.dispose(new Error(TEXTS.notSent, { cause }));
    }
  }

  #receive(message: unknown): void {
    if (this.#failure || !isObject(message)) return;
    const reply = message as PdfRenderReply;
    if (reply.type === 'ready') {
      if (this.#isReady) return;
      this.#isReady = true;
      this.#sendPending();
    } else if (reply.id === this.#pending?.message.id) {
      if (reply.type === 'result') this.#takePending()?.resolve(reply.result);
      if (reply.type === 'error') {
        const text = reply.code === 'PDF_LOAD_FAILED' ? TEXTS.loadFailed : TEXTS.renderFailed;
        this.#takePending()?.reject(new CodedError(reply.code, text));
      }
    }
  }

  #takePending(): PendingRequest | undefined {
    const pending = this.#pending;
    this.#pending = undefined;
    return pending;
  }
}

/** What a user of a client needs of it. */
export type PdfRenderer = Pick<PdfRenderClient, 'request' | 'dispose'>;

export const createPdfRenderClient = (cancelSignal?: AbortSignal): PdfRenderer =>
  new PdfRenderClient(cancelSignal);

/**
 * One process for all stages of a task, which open the same document one after another. To start one takes as long as to
 * draw several pages. After a failure the next stage gets a new one.
 */
export class SharedPdfRenderer {
  readonly #cancelSignal: AbortSignal | undefined;
  readonly #createClient: typeof createPdfRenderClient;
  #client: PdfRenderer | undefined;
  #pageCount: Promise<number> | undefined;
  #hasFailed = false;

  constructor(cancelSignal?: AbortSignal, createClient = createPdfRenderClient) {
    this.#cancelSignal = cancelSignal;
    this.#createClient = createClient;
  }

  /** For the next stage. The process stays when that disposes of it. */
  readonly createClient = (): PdfRenderer => {
    if (this.#hasFailed) this.dispose();
    this.#client ??= this.#createClient(this.#cancelSignal);
    const client = this.#client;
    const request = async (message: PdfRenderRequest) => {
      try {
        if (message.method !== 'open') return await client.request(message);
        this.#pageCount ??= client.request(message);
        return await this.#pageCount;
      } catch (error) {
        this.#hasFailed = true;
        throw error;
      }
    };
    return { request: request as PdfRenderer['request'], dispose: () => undefined };
  };

  dispose(): void {
    this.#client?.dispose();
    this.#client = undefined;
    this.#pageCount = undefined;
    this.#hasFailed = false;
  }
}

export function disposeAllPdfRenderClients(): void {
  for (const client of [...liveClients]) client.dispose();
}
