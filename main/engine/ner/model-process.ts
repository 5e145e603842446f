// One process with the name model, from its start to its end. A request that fails ends the process, and what the
// process leaves unanswered is handed back.
import { environmentWith } from '#platform/environment.ts';
import type { UtilityProcess, UtilityProcessOptions } from '#platform/types.ts';
import type { NerRuntimePolicy } from './device-policy.ts';
import { appendNerRuntimeLog } from './ner-runtime-log.ts';
import type { NerProvider, NerRequest, NerResponse, NerWorkerReady } from './protocol.ts';

const OUTPUT_LOG_LENGTH = 2000;

export interface ModelProcessSettings {
  userDataPath: string;
  /** The built entry script of the process. */
  workerPath: string;
  /** The folder under which the process looks for its models. */
  runtimeRoot: string;
  launch: (entry: string, options: UtilityProcessOptions) => UtilityProcess;
  requestTimeoutMs: number;
  workerStartTimeoutMs: number;
}

/** A request, and whoever waits for the answer. It may outlive the process that it was sent to. */
export interface Question {
  request: NerRequest;
  resolve(result: unknown): void;
  reject(error: Error): void;
  /** An earlier process has left it unanswered. */
  isRetry: boolean;
}

/** An end that nobody has asked for. */
export interface Breakdown {
  /** "timeout_predict", "directml_worker_exit_9" */
  reason: string;
  hasQuitInOrder: boolean;
  unanswered: Question[];
  errorOf(question: Question): Error;
}

export interface ModelProcessOwner {
  /** Notes what DirectML is asked, so that the next start knows of a crash. */
  policy: NerRuntimePolicy;
  /** Whether DirectML is tried again after a failure. */
  isProbe: boolean;
  onBreakdown(breakdown: Breakdown): void;
}

export function logClient(stage: string, error?: unknown, details?: Record<string, unknown>): void {
  appendNerRuntimeLog('NerProcessClient', stage, error, details);
}

export class ModelProcess {
  readonly provider: NerProvider;
  /** Says only that the process runs: whether its device works shows in the first answers. */
  readonly started: Promise<void>;
  readonly #owner: ModelProcessOwner;
  readonly #child: UtilityProcess;
  readonly #requestTimeoutMs: number;
  readonly #pending = new Map<string, { question: Question; timer: NodeJS.Timeout }>();
  #cancelStart: (error: Error) => void = () => undefined;
  #isProbe: boolean;
  #hasModel = false;
  #hasEnded = false;

  constructor(provider: NerProvider, settings: ModelProcessSettings, owner: ModelProcessOwner) {
    this.provider = provider;
    this.#owner = owner;
    this.#isProbe = owner.isProbe;
    this.#requestTimeoutMs = settings.requestTimeoutMs;
    this.#child = settings.launch(settings.workerPath, {
      env: environmentWith({
        MORVEK_USER_DATA_PATH: settings.userDataPath,
        MORVEK_APP_ROOT: settings.runtimeRoot,
        MORVEK_NER_WORKER: '1',
        ONNX_FORCE_CPU: provider === 'cpu' ? '1' : undefined,
      }),
      output: 'pipe',
      serviceName: `Morvek NER (${provider.toUpperCase()})`,
    });
    this.#child.on('spawn', () => {
      if (!this.#hasEnded) logClient('worker-spawned', undefined, { provider, pid: this.#child.pid });
    });
    for (const stage of ['stdout', 'stderr'] as const) {
      this.#child[stage]?.on('data', (chunk: Buffer | string) => {
        const message = String(chunk).trim().slice(0, OUTPUT_LOG_LENGTH);
        appendNerRuntimeLog('NerWorker', stage, undefined, { provider, message });
      });
    }
    this.#child.on('message', (message) => this.#receive(message as NerResponse | null));
    this.#child.on('exit', (code) => this.#exited(code));
    this.started = this.#start(settings.workerStartTimeoutMs);
  }

  get isRunning(): boolean {
    return !this.#hasEnded;
  }

  /** Whether its model can be asked. */
  get isReady(): boolean {
    return this.#hasModel && !this.#hasEnded;
  }

  send(question: Question): void {
    if (this.#hasEnded) {
      question.reject(new Error('NER worker is unavailable'));
      return;
    }
    const { id, method } = question.request;
    const timer = setTimeout(() => this.#fail(question, `timeout_${method}`), this.#requestTimeoutMs);
    this.#pending.set(id, { question, timer });
    if (this.provider === 'dml') this.#owner.policy.beginDirectMlAttempt(id, method);
    try {
      this.#child.postMessage(question.request);
    } catch (error) {
      this.#fail(question, `post_message_failed_${method}`, error as Error);
    }
  }

  /** Whoever waits for it, or for an answer of its, gets this error. */
  end(error: Error): void {
    this.#cancelStart(error);
    for (const question of this.#close()) question.reject(error);
  }

  async #start(limitMs: number): Promise<void> {
    const { provider } = this;
    let timer: NodeJS.Timeout | undefined;
    try {
      await new Promise<void>((resolve, reject) => {
        timer = setTimeout(() => reject(new Error(`NER worker start timeout (${provider})`)), limitMs);
        this.#cancelStart = reject;
        this.#child.on('message', (message) => {
          if ((message as NerWorkerReady | null)?.type === 'worker-ready') resolve();
        });
        this.#child.on('exit', (code) =>
          reject(new Error(`NER worker exited before ready (${provider}, ${code})`)),
        );
        this.#child.on('error', reject);
      });
    } catch (error) {
      this.#close();
      throw error;
    } finally {
      clearTimeout(timer);
    }
  }

  #receive(reply: NerResponse | null): void {
    const entry = reply?.type === 'response' && this.#pending.get(reply.id);
    if (!entry) return;
    const { question, timer } = entry;
    this.#hasModel = reply.readiness.ready;
    if (!reply.ok) {
      const error = new Error(reply.error?.message || 'NER worker request failed');
      this.#fail(question, `worker_error_${question.request.method}`, error);
      return;
    }
    clearTimeout(timer);
    this.#pending.delete(reply.id);
    if (this.provider === 'dml' && this.#pending.size === 0) this.#owner.policy.completeDirectMlAttempt();
    if (this.#isProbe) {
      this.#isProbe = false;
      logClient('dml-recovery-succeeded', undefined, { provider: this.provider });
    }
    question.resolve(reply.result);
  }

  #fail(failed: Question, reason: string, error?: Error): void {
    const { provider } = this;
    const { request, isRetry } = failed;
    const details = { reason, method: request.method, retriedOnCpu: isRetry };
    logClient(`${provider === 'dml' ? 'directml' : provider}-request-failed`, error, details);
    this.#owner.onBreakdown({
      reason,
      hasQuitInOrder: false,
      unanswered: this.#close(),
      errorOf: (question) =>
        question === failed
          ? (error ?? new Error(`NER CPU worker failed: ${reason}`))
          : new Error(`NER ${provider} worker retired after ${reason}`),
    });
  }

  #exited(code: number): void {
    if (this.#hasEnded) return;
    const { provider } = this;
    const unanswered = this.#close();
    logClient('worker-exited', undefined, { provider, code, pendingRequests: unanswered.length });
    this.#owner.onBreakdown({
      reason: `directml_worker_exit_${code}`,
      hasQuitInOrder: code === 0,
      unanswered,
      errorOf: () => new Error(`NER ${provider} worker exited with code ${code}`),
    });
  }

  /** Answers what it had still to answer. */
  #close(): Question[] {
    const entries = [...this.#pending.values()];
    this.#pending.clear();
    for (const { timer } of entries) clearTimeout(timer);
    if (!this.#hasEnded) {
      this.#hasEnded = true;
      this.#child.kill();
    }
    return entries.map(({ question }) => question);
  }
}
