// The back end's side of the name model. The model runs in a process of its own, so that a crashing graphics driver
// cannot take the application down; this client starts the process, matches answers to requests, and moves the work
// from DirectML to the CPU when the device fails.
import { join } from 'node:path';
import { entryFile } from '#main/base/app-entry.ts';
import { getAppRoot, getUserDataPath } from '#main/base/paths.ts';
import type { UtilityProcess, UtilityProcessOptions } from '#platform/types.ts';
import { startUtilityProcess } from '#platform/utility-process.ts';
import { codedError } from '#shared/errors.ts';
import { NerRuntimePolicy } from './device-policy.ts';
import { appendNerRuntimeLog } from './ner-runtime-log.ts';
import type {
  NerClient,
  NerMethod,
  NerPrediction,
  NerProvider,
  NerReadiness,
  NerRequest,
  NerResponse,
  NerSpan,
  NerWorkerReady,
} from './protocol.ts';

const COMPONENT = 'NerProcessClient';
const POLICY_FILE = 'ner-runtime-policy.json';
const REQUEST_TIMEOUT_MS = 300_000;
const WORKER_START_TIMEOUT_MS = 30_000;
const OUTPUT_LOG_LENGTH = 2000;

export type ProcessLauncher = (entry: string, options: UtilityProcessOptions) => UtilityProcess;

export interface NerProcessClientOptions {
  userDataPath?: string;
  /** The built entry script of the process. */
  workerPath?: string;
  /** The folder under which the process looks for its models. */
  runtimeRoot?: string;
  launch?: ProcessLauncher;
  requestTimeoutMs?: number;
  workerStartTimeoutMs?: number;
  /** Whether this system has DirectML at all. */
  directMlAvailable?: boolean;
}

interface PendingRequest {
  request: NerRequest;
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
  timer: NodeJS.Timeout | undefined;
  retriedOnCpu: boolean;
}

function disposedError(): Error {
  return codedError('NER_CLIENT_DISPOSED', 'NER worker client is disposed');
}

function asError(cause: unknown): Error {
  return cause instanceof Error ? cause : new Error(String(cause));
}

export class NerProcessClient implements NerClient {
  private readonly userDataPath: string;
  private readonly workerPath: string;
  private readonly runtimeRoot: string;
  private readonly launch: ProcessLauncher;
  private readonly requestTimeoutMs: number;
  private readonly workerStartTimeoutMs: number;
  private readonly directMlAvailable: boolean;
  private readonly policy: NerRuntimePolicy;

  private worker: UtilityProcess | undefined;
  private provider: NerProvider | undefined;
  private readiness: NerReadiness = { ready: false, provider: 'cpu' };
  private readonly pending = new Map<string, PendingRequest>();
  /** Requests on their way from one process to the next; they stand in no map meanwhile. */
  private readonly retrying = new Set<PendingRequest>();
  private startPromise: Promise<void> | undefined;
  private failoverPromise: Promise<void> | undefined;
  private initPromise: Promise<boolean> | undefined;
  private sequence = 0;
  private recoveryProbed = false;
  private disposed = false;
  /** Processes that this client ended itself: what they still report concerns nobody. */
  private readonly retired = new WeakSet<UtilityProcess>();
  private readonly cancelStarts = new Set<(error: Error) => void>();

  constructor(options: NerProcessClientOptions = {}) {
    this.userDataPath = options.userDataPath ?? getUserDataPath();
    this.workerPath = options.workerPath ?? entryFile('main/workers/ner-process');
    this.runtimeRoot = options.runtimeRoot ?? getAppRoot();
    this.launch = options.launch ?? startUtilityProcess;
    this.requestTimeoutMs = options.requestTimeoutMs || REQUEST_TIMEOUT_MS;
    this.workerStartTimeoutMs = options.workerStartTimeoutMs || WORKER_START_TIMEOUT_MS;
    this.directMlAvailable = options.directMlAvailable ?? process.platform === 'win32';
    this.policy = new NerRuntimePolicy(join(this.userDataPath, POLICY_FILE));
    this.log('policy-loaded', undefined, {
      provider: this.preferredProvider(),
      state: this.policy.getState(),
    });
  }

  // ---- what detection calls ----

  init(): Promise<boolean> {
    if (this.isReady()) return Promise.resolve(true);
    if (this.initPromise) return this.initPromise;
    const initialising = this.request('init', []).then((result) => result === true && this.readiness.ready);
    this.initPromise = initialising;
    const forget = () => {
      if (this.initPromise === initialising) this.initPromise = undefined;
    };
    initialising.then(forget, forget);
    return initialising;
  }

  isReady(): boolean {
    return !this.disposed && this.readiness.ready;
  }

  async waitForReady(milliseconds: number): Promise<boolean> {
    let timer: NodeJS.Timeout | undefined;
    const tooLate = new Promise<boolean>((resolve) => {
      timer = setTimeout(() => resolve(false), Math.max(0, milliseconds));
    });
    try {
      return await Promise.race([this.init().catch(() => false), tooLate]);
    } finally {
      clearTimeout(timer);
    }
  }

  async predictFull(text: string): Promise<NerSpan[]> {
    return (await this.request('predictFull', [text])) as NerSpan[];
  }

  async predict(text: string, spans?: { start: number; end: number }[]): Promise<NerPrediction> {
    return (await this.request('predict', [text, spans])) as NerPrediction;
  }

  dispose(): void {
    if (this.disposed) return;
    this.disposed = true;
    this.readiness = { ready: false, provider: 'cpu' };
    const { worker, provider } = this;
    this.worker = undefined;
    this.provider = undefined;
    if (worker) this.end(worker);
    this.startPromise = undefined;
    this.failoverPromise = undefined;
    this.initPromise = undefined;
    for (const cancel of [...this.cancelStarts]) cancel(disposedError());
    const waiting = [...this.takePending(), ...this.retrying];
    this.retrying.clear();
    for (const entry of waiting) entry.reject(disposedError());
    // A normal quit must not look like a crash at the next start.
    if (provider === 'dml') this.policy.clearDirectMlAttempt();
  }

  // ---- requests ----

  private async request(method: NerMethod, args: unknown[]): Promise<unknown> {
    this.assertNotDisposed();
    while (this.failoverPromise || this.startPromise || !this.worker) {
      await (this.failoverPromise ?? this.ensureWorker());
      this.assertNotDisposed();
    }
    return this.postRequest(method, args);
  }

  private postRequest(method: NerMethod, args: unknown[], retriedOnCpu = false): Promise<unknown> {
    if (this.disposed) return Promise.reject(disposedError());
    if (!this.worker) return Promise.reject(new Error('NER worker is unavailable'));
    this.sequence += 1;
    const id = `${Date.now()}-${process.pid}-${this.sequence}`;
    const request: NerRequest = { type: 'request', id, method, args };
    return new Promise((resolve, reject) => {
      const entry: PendingRequest = { request, resolve, reject, timer: undefined, retriedOnCpu };
      try {
        this.send(entry);
      } catch (error) {
        this.forget(entry);
        this.handleRequestFailure(entry, `post_message_failed_${method}`, asError(error));
      }
    });
  }

  /** Puts a request on the books and on the line; throws when the line is broken. */
  private send(entry: PendingRequest): void {
    const { id, method } = entry.request;
    if (!this.worker) throw new Error('NER worker is unavailable');
    entry.timer = setTimeout(() => {
      if (!this.forget(entry)) return;
      this.handleRequestFailure(entry, `timeout_${method}`);
    }, this.requestTimeoutMs);
    this.pending.set(id, entry);
    if (this.provider === 'dml') this.policy.beginDirectMlAttempt(id, method);
    this.worker.postMessage(entry.request);
  }

  /** Takes a request off the books; false when it wasn't there any more. */
  private forget(entry: PendingRequest): boolean {
    clearTimeout(entry.timer);
    return this.pending.delete(entry.request.id);
  }

  private takePending(): PendingRequest[] {
    const entries = [...this.pending.values()];
    this.pending.clear();
    for (const entry of entries) clearTimeout(entry.timer);
    return entries;
  }

  private handleMessage(worker: UtilityProcess, message: unknown): void {
    if (this.disposed || worker !== this.worker) return;
    const reply = message as NerResponse | null;
    if (reply?.type !== 'response') return;
    const entry = this.pending.get(reply.id);
    if (!entry) return;
    this.forget(entry);
    this.readiness = reply.readiness;
    if (!reply.ok) {
      const error = new Error(reply.error?.message || 'NER worker request failed');
      this.handleRequestFailure(entry, `worker_error_${entry.request.method}`, error);
      return;
    }
    if (this.provider === 'dml') {
      if (this.pending.size === 0) this.policy.completeDirectMlAttempt();
      if (this.recoveryProbed) {
        this.recoveryProbed = false;
        this.log('dml-recovery-succeeded', undefined, { provider: this.provider });
      }
    }
    entry.resolve(reply.result);
  }

  private handleRequestFailure(entry: PendingRequest, reason: string, error?: Error): void {
    if (this.disposed) {
      entry.reject(disposedError());
      return;
    }
    const { method } = entry.request;
    if (this.provider === 'dml' && !entry.retriedOnCpu) {
      this.log('directml-request-failed', error, { reason, method });
      this.policy.openCircuit(reason);
      this.moveToCpu([entry, ...this.takePending()]);
      return;
    }
    const provider = this.provider ?? 'cpu';
    this.log(`${provider}-request-failed`, error, { reason, method, retriedOnCpu: entry.retriedOnCpu });
    for (const other of this.takePending()) {
      other.reject(new Error(`NER ${provider} worker retired after ${reason}`));
    }
    if (this.worker) this.retireWorker(this.worker, provider);
    entry.reject(error ?? new Error(`NER CPU worker failed: ${reason}`));
  }

  // ---- moving to the CPU ----

  private moveToCpu(entries: PendingRequest[]): void {
    for (const entry of entries) entry.retriedOnCpu = true;
    void this.switchToCpuAndRetry(entries);
  }

  private async switchToCpuAndRetry(entries: PendingRequest[]): Promise<void> {
    for (const entry of entries) this.retrying.add(entry);
    if (this.failoverPromise) {
      await this.failoverPromise;
      this.resend(entries);
      return;
    }
    const failover = this.prepareCpuAndRetry(entries);
    this.failoverPromise = failover;
    await failover;
    if (this.failoverPromise === failover) this.failoverPromise = undefined;
  }

  /** Never rejects: a failure here is the failure of the requests that it was to save. */
  private async prepareCpuAndRetry(entries: PendingRequest[]): Promise<void> {
    try {
      this.assertNotDisposed();
      const old = this.worker;
      this.worker = undefined;
      this.provider = undefined;
      this.startPromise = undefined;
      this.initPromise = undefined;
      this.recoveryProbed = false;
      this.readiness = { ready: false, provider: 'cpu' };
      if (old) this.end(old);
      await this.shareStart(this.startWorker('cpu'));
      if (entries.some((entry) => entry.request.method !== 'init')) {
        // Marked as retried: if this process ends too, the request must fail instead of waiting for itself.
        const result = await this.postRequest('init', [], true);
        if (result !== true || !this.readiness.ready) {
          throw new Error('NER CPU worker initialization failed during failover');
        }
      }
      this.resend(entries);
    } catch (error) {
      for (const entry of entries) {
        if (this.retrying.delete(entry)) entry.reject(this.disposed ? disposedError() : asError(error));
      }
    }
  }

  private resend(entries: PendingRequest[]): void {
    for (const entry of entries) {
      // Disposal has answered those that it found here.
      if (!this.retrying.delete(entry)) continue;
      try {
        this.send(entry);
      } catch (error) {
        this.forget(entry);
        entry.reject(asError(error));
      }
    }
  }

  // ---- the process ----

  private preferredProvider(): NerProvider {
    return this.directMlAvailable ? this.policy.resolveProvider() : 'cpu';
  }

  private ensureWorker(): Promise<void> {
    return this.startPromise ?? this.shareStart(this.startPreferredWorker());
  }

  private shareStart(start: Promise<void>): Promise<void> {
    this.startPromise = start;
    const forget = () => {
      if (this.startPromise === start) this.startPromise = undefined;
    };
    start.then(forget, forget);
    return start;
  }

  private async startPreferredWorker(): Promise<void> {
    const provider = this.preferredProvider();
    if (provider === 'cpu' && this.directMlAvailable && this.policy.shouldProbeRecovery()) {
      this.log('dml-recovery-probe', undefined, { state: this.policy.getState() });
      try {
        await this.startWorker('dml');
        this.recoveryProbed = true;
        return;
      } catch (error) {
        this.assertNotDisposed();
        this.log('dml-recovery-probe-failed', error);
        this.policy.openCircuit('dml_recovery_probe_failed');
      }
      return this.startWorker('cpu');
    }
    try {
      await this.startWorker(provider);
    } catch (error) {
      this.assertNotDisposed();
      this.log('worker-start-failed', error, { provider });
      if (provider === 'cpu') throw error;
      this.policy.openCircuit('directml_worker_start_failed');
      await this.startWorker('cpu');
    }
  }

  private async startWorker(provider: NerProvider): Promise<void> {
    const env: Record<string, string | undefined> = {
      ...process.env,
      MORVEK_USER_DATA_PATH: this.userDataPath,
      MORVEK_APP_ROOT: this.runtimeRoot,
      MORVEK_NER_WORKER: '1',
      ONNX_FORCE_CPU: '1',
    };
    if (provider === 'dml') delete env.ONNX_FORCE_CPU;
    const worker = this.launch(this.workerPath, {
      env,
      output: 'pipe',
      serviceName: `Morvek NER (${provider.toUpperCase()})`,
    });
    if (this.disposed) {
      this.end(worker);
      throw disposedError();
    }
    this.worker = worker;
    this.provider = provider;
    this.readiness = { ready: false, provider };
    worker.on('spawn', () => {
      if (this.disposed || worker !== this.worker || this.retired.has(worker)) this.end(worker);
      else this.log('worker-spawned', undefined, { provider, pid: worker.pid });
    });
    this.relayOutput(worker, provider);
    worker.on('message', (message) => this.handleMessage(worker, message));
    worker.on('exit', (code) => this.handleExit(worker, provider, code));
    try {
      await this.handshake(worker, provider);
      if (worker !== this.worker) throw new Error('NER worker retired before ready');
    } catch (error) {
      this.retireWorker(worker, provider, true);
      throw error;
    }
  }

  private handshake(worker: UtilityProcess, provider: NerProvider): Promise<void> {
    return new Promise((resolve, reject) => {
      const settle = (error?: Error) => {
        clearTimeout(timer);
        for (const stop of listeners) stop();
        this.cancelStarts.delete(settle);
        if (error) reject(error);
        else resolve();
      };
      const timer = setTimeout(
        () => settle(new Error(`NER worker start timeout (${provider})`)),
        this.workerStartTimeoutMs,
      );
      const listeners = [
        worker.on('message', (message) => {
          if ((message as NerWorkerReady | null)?.type === 'worker-ready') settle();
        }),
        worker.on('exit', (code) =>
          settle(new Error(`NER worker exited before ready (${provider}, ${code})`)),
        ),
        worker.on('error', settle),
      ];
      this.cancelStarts.add(settle);
    });
  }

  private relayOutput(worker: UtilityProcess, provider: NerProvider): void {
    for (const stage of ['stdout', 'stderr'] as const) {
      worker[stage]?.on('data', (chunk: Buffer | string) => {
        const message = String(chunk).trim().slice(0, OUTPUT_LOG_LENGTH);
        appendNerRuntimeLog('NerWorker', stage, undefined, { provider, message });
      });
    }
  }

  private handleExit(worker: UtilityProcess, provider: NerProvider, code: number): void {
    if (this.disposed || this.retired.has(worker) || worker !== this.worker) return;
    this.worker = undefined;
    if (!this.startPromise) this.initPromise = undefined;
    this.readiness = { ready: false, provider };
    const waiting = this.takePending();
    this.log('worker-exited', undefined, { provider, code, pendingRequests: waiting.length });
    const fail = (entry: PendingRequest) =>
      entry.reject(new Error(`NER ${provider} worker exited with code ${code}`));
    if (provider === 'dml') {
      this.policy.openCircuit(`directml_worker_exit_${code}`);
      if (waiting.length > 0) this.moveToCpu(waiting);
      return;
    }
    if (code !== 0) {
      waiting.forEach(fail);
      return;
    }
    waiting.filter((entry) => entry.retriedOnCpu).forEach(fail);
    const fresh = waiting.filter((entry) => !entry.retriedOnCpu);
    if (fresh.length === 0) return;
    this.log('cpu-startup-exit-retry', undefined, { code, pendingRequests: fresh.length });
    this.moveToCpu(fresh);
  }

  private retireWorker(worker: UtilityProcess, provider: NerProvider, keepStart = false): void {
    if (this.retired.has(worker)) return;
    if (worker === this.worker) {
      this.worker = undefined;
      this.provider = undefined;
      if (!keepStart) {
        this.startPromise = undefined;
        this.initPromise = undefined;
      }
      this.readiness = { ready: false, provider };
    }
    this.end(worker);
  }

  private end(worker: UtilityProcess): void {
    this.retired.add(worker);
    try {
      worker.kill();
    } catch {
      // It has ended already.
    }
  }

  private assertNotDisposed(): void {
    if (this.disposed) throw disposedError();
  }

  private log(stage: string, error?: unknown, details?: Record<string, unknown>): void {
    appendNerRuntimeLog(COMPONENT, stage, error, details);
  }
}
