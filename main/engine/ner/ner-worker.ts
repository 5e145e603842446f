// The inside of the model's process: answers requests, and reports ready only after the model has found something
// in a sentence that it cannot miss. A model that loads and finds nothing would let every name through.

import { setUserDataPath } from '#main/base/paths.ts';
import { environment } from '#platform/environment.ts';
import { NerService, type NerServiceOptions } from './model-service.ts';
import { appendNerRuntimeLog } from './ner-runtime-log.ts';
import type { NerProvider, NerRequest, NerResponse, NerWorkerReady } from './protocol.ts';

const COMPONENT = 'NerWorker';
const HEALTH_CHECK_TEXT = '被告北京华信科技有限公司，法定代表人王建国，住所地北京市海淀区中关村大街1号。';
const CONSOLE_TEXT_LENGTH = 2000;

export interface WorkerPort {
  postMessage(message: unknown): void;
  onMessage(listener: (message: unknown) => void): unknown;
}

/**
 * The process announces itself once its listener is attached, so a request sent in reply finds it.
 * `worker-ready` says nothing about the model, which is loaded by an `init` request.
 */
export function startNerWorker(port: WorkerPort | undefined, options: NerServiceOptions): void {
  if (!port) throw new Error('The NER process must run as a utility process of the desktop shell');
  // Only the exact value '1' chooses the processor; anything else, even 'true', gives 'dml'.
  const provider: NerProvider = environment.ONNX_FORCE_CPU === '1' ? 'cpu' : 'dml';
  const userData = environment.MORVEK_USER_DATA_PATH?.trim();
  if (userData) setUserDataPath(userData);
  redirectConsole();

  const worker = new NerWorker(provider, options);
  // Requests are not queued here: a second one may start while the first awaits, and replies may
  // overtake each other. The id tells them apart.
  port.onMessage(async (message) => {
    const request = message as NerRequest | null;
    // Without an id there is nothing to address a reply to, so such messages are dropped.
    if (request?.type !== 'request' || typeof request.id !== 'string') return;
    port.postMessage(await worker.answer(request));
  });
  // Goes through the worker, so it reaches the service in use at exit, even after a fallback has
  // replaced the first. Nothing asynchronous is finished at this point.
  process.once('exit', () => worker.release());
  port.postMessage({ type: 'worker-ready', provider } satisfies NerWorkerReady);
}

/** Nobody watches this process's console; its log does get read. */
function redirectConsole(): void {
  const describeValue = (value: unknown) =>
    value instanceof Error ? `${value.name}: ${value.message}` : String(value);
  for (const level of ['log', 'warn', 'error'] as const) {
    console[level] = (...values: unknown[]) => {
      const message = values.map(describeValue).join(' ').slice(0, CONSOLE_TEXT_LENGTH);
      appendNerRuntimeLog(COMPONENT, `console-${level}`, undefined, { message });
    };
  }
}

export class NerWorker {
  private readonly provider: NerProvider;
  private readonly options: NerServiceOptions;
  /**
   * Replaced by the fallback, so read it anew after an `init` and don't keep a reference.
   */
  private service: NerService;

  constructor(provider: NerProvider, options: NerServiceOptions) {
    this.provider = provider;
    this.options = options;
    this.service = new NerService(options);
  }

  /**
   * Turns a failure into a reply with `ok: false`. Readiness is read after the work, so it shows
   * the state the request left behind: a failed `init` reports false.
   */
  async answer({ id, method, args }: NerRequest): Promise<NerResponse> {
    const reply = { type: 'response', id } as const;
    try {
      const result = await this.handle(method, args ?? []);
      return { ...reply, ok: true, result, readiness: this.readiness() };
    } catch (cause) {
      const error =
        cause instanceof Error
          ? { name: cause.name, message: cause.message, stack: cause.stack }
          : { message: String(cause) };
      return { ...reply, ok: false, error, readiness: this.readiness() };
    }
  }

  release(): void {
    this.service.release();
  }

  private readiness() {
    return { ready: this.service.isLoaded(), provider: this.provider };
  }

  private async handle(method: string, args: unknown[]): Promise<unknown> {
    if (method === 'init') {
      // A failed start is thrown, not returned as false, so that it arrives as an error.
      if (await this.initialise()) return true;
      throw new Error(`NER ${this.provider} worker initialization failed`);
    }
    if (method !== 'predict' && method !== 'predictFull') {
      throw new Error(`Unsupported NER worker method: ${method}`);
    }
    if (!this.service.isLoaded()) throw new Error(`NER ${this.provider} worker is not initialized`);
    // Without the `||`, a missing text would be read as the word 'undefined'.
    const text = String(args[0] || '');
    if (method === 'predictFull') return this.service.predictFull(text);
    return this.service.predict(text, args[1] as { start: number; end: number }[] | undefined);
  }

  private async initialise(): Promise<boolean> {
    if (!(await this.service.init())) return false;
    if (environment.NER_CN_DISABLE_V3 === '1') return true;
    // One span of any type is enough; which names were found is not compared.
    if ((await this.countHealthCheckSpans()) > 0) return true;
    return this.fallBackToBaseline();
  }

  /** For the rest of this process's life; a new process starts with the better model again. */
  private async fallBackToBaseline(): Promise<boolean> {
    this.log('v3-healthcheck-empty', { action: 'fallback-to-baseline-model' });
    const { baselinePath } = this.service;
    // Released before the baseline is looked for, so that on either way out the model that found
    // nothing no longer counts as loaded and `handle` refuses predictions.
    this.service.release();
    if (!baselinePath) {
      this.log('baseline-model-missing', { action: 'skip-fallback-fail-closed' });
      return false;
    }
    // Has to be set before the new service is initialised, or that would open the same model
    // again.
    environment.NER_CN_DISABLE_V3 = '1';
    this.service = new NerService(this.options);
    if (!(await this.service.init())) return false;
    const entities = await this.countHealthCheckSpans();
    const healthy = entities > 0;
    this.log('baseline-healthcheck', { ready: this.service.isLoaded(), entities, healthy });
    if (healthy) return true;
    // Leaves the worker not ready, though the model itself did load.
    this.service.release();
    // Only a log entry; the change to the processor does not happen in this class.
    if (this.provider === 'dml') this.log('healthcheck-empty', { action: 'fail-init-for-cpu-failover' });
    return false;
  }

  /**
   * Takes the same way through the service as a real `predictFull` request, so it tests reading
   * and decoding along with the model.
   */
  private async countHealthCheckSpans(): Promise<number> {
    return (await this.service.predictFull(HEALTH_CHECK_TEXT)).length;
  }

  private log(event: string, details: Record<string, unknown>): void {
    appendNerRuntimeLog(COMPONENT, `${this.provider}-${event}`, undefined, details);
  }
}
