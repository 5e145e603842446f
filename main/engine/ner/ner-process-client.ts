// The back end's side of the name model. The model runs in a process of its own, so that a crashing graphics driver
// cannot take the application down; this client chooses the process, and moves the work from DirectML to the CPU when
// the device fails.
import { join } from 'node:path';
import { entryFile } from '#main/base/app-entry.ts';
import { getAppRoot, getUserDataPath } from '#main/base/paths.ts';
import { startUtilityProcess } from '#platform/utility-process.ts';
import { codedError } from '#shared/errors.ts';
import { NerRuntimePolicy } from './device-policy.ts';
import {
  type Breakdown,
  logClient,
  ModelProcess,
  type ModelProcessSettings,
  type Question,
} from './model-process.ts';
import type { NerClient, NerMethod, NerPrediction, NerProvider, NerSpan } from './protocol.ts';

const POLICY_FILE = 'ner-runtime-policy.json';
const REQUEST_TIMEOUT_MS = 300_000;
const WORKER_START_TIMEOUT_MS = 30_000;

export interface NerProcessClientOptions extends Partial<ModelProcessSettings> {
  /** Whether this system has DirectML at all. */
  directMlAvailable?: boolean;
}

function disposedError(): Error {
  return codedError('NER_CLIENT_DISPOSED', 'NER worker client is disposed');
}

/**
 * Requests pass through request(), which waits for a change under way or starts a process when
 * none runs, then hands the question to the current ModelProcess. When that process breaks down,
 * replace() decides what is asked again on the CPU.
 */
export class NerProcessClient implements NerClient {
  private readonly settings: ModelProcessSettings;
  private readonly directMlAvailable: boolean;
  private readonly policy: NerRuntimePolicy;
  /** The last process that was started; it may have ended. */
  private current: ModelProcess | undefined;
  /** A start, or a move to the CPU. All requests that come meanwhile wait for it. */
  private change: Promise<void> | undefined;
  /**
   * Shared by overlapping init calls and cleared once settled, so a failed initialisation can be
   * tried again.
   */
  private initialising: Promise<boolean> | undefined;
  private sequence = 0;
  private disposed = false;

  constructor(options: NerProcessClientOptions = {}) {
    // Options left out take the defaults. For the two time limits 0 does so too, because of the
    // ||: a requestTimeoutMs of 0 becomes 300,000.
    this.settings = {
      userDataPath: options.userDataPath ?? getUserDataPath(),
      workerPath: options.workerPath ?? entryFile('main/workers/ner-process'),
      runtimeRoot: options.runtimeRoot ?? getAppRoot(),
      launch: options.launch ?? startUtilityProcess,
      requestTimeoutMs: options.requestTimeoutMs || REQUEST_TIMEOUT_MS,
      workerStartTimeoutMs: options.workerStartTimeoutMs || WORKER_START_TIMEOUT_MS,
    };
    this.directMlAvailable = options.directMlAvailable ?? process.platform === 'win32';
    this.policy = new NerRuntimePolicy(join(this.settings.userDataPath, POLICY_FILE));
    const state = this.policy.getState();
    logClient('policy-loaded', undefined, { provider: this.preferredProvider(), state });
  }

  init(): Promise<boolean> {
    if (this.isReady()) return Promise.resolve(true);
    this.initialising ??= this.request('init', [])
      .then((result) => result === true && this.isReady())
      .finally(() => {
        this.initialising = undefined;
      });
    return this.initialising;
  }

  isReady(): boolean {
    return this.current?.isReady ?? false;
  }

  /**
   * Failure and lateness both give false. The limit ends only the waiting: the initialisation goes
   * on, and a later call can find it finished.
   */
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
    // Set before the process ends, so that requests woken by the ending throw instead of starting
    // another one.
    this.disposed = true;
    this.current?.end(disposedError());
    // A normal quit must not look like a crash at the next start.
    this.policy.clearDirectMlAttempt();
  }

  private async request(method: NerMethod, args: unknown[]): Promise<unknown> {
    this.assertNotDisposed();
    // Checked again after each wait, because the process may have ended or another change begun by
    // then. Nothing is awaited between the last check and ask(), so the question goes to a process
    // that is running.
    while (this.change || !this.current?.isRunning) {
      await (this.change ?? this.share(this.startPreferred()));
      this.assertNotDisposed();
    }
    return this.ask(this.current, method, args);
  }

  private ask(model: ModelProcess, method: NerMethod, args: unknown[], isRetry = false): Promise<unknown> {
    this.sequence += 1;
    // The counter keeps ids apart within one millisecond: the first two calls at 1700000000000 in
    // process 42 give 1700000000000-42-1 and 1700000000000-42-2.
    const id = `${Date.now()}-${process.pid}-${this.sequence}`;
    return new Promise((resolve, reject) => {
      // The callbacks travel with the question, so a second process can settle the promise that
      // the first left open.
      model.send({ request: { type: 'request', id, method, args }, resolve, reject, isRetry });
    });
  }

  private share(change: Promise<void>): Promise<void> {
    this.change = change;
    const forget = () => {
      this.change = undefined;
    };
    // Without the second handler a failed start would stay in `change` and fail the requests that
    // come after it.
    change.then(forget, forget);
    return change;
  }

  private preferredProvider(): NerProvider {
    return this.directMlAvailable ? this.policy.resolveProvider() : 'cpu';
  }

  private async startPreferred(): Promise<void> {
    const provider = this.preferredProvider();
    // A probe is due when an old failure still keeps the policy on the CPU: with a failure 25
    // hours back, resolveProvider gives 'cpu', and DirectML is started all the same.
    const isProbe = provider === 'cpu' && this.directMlAvailable && this.policy.shouldProbeRecovery();
    if (isProbe) logClient('dml-recovery-probe', undefined, { state: this.policy.getState() });
    try {
      await this.start(isProbe ? 'dml' : provider, isProbe);
    } catch (error) {
      // Disposal during the start also ends up here; it must not be noted as a device failure or
      // start a CPU process.
      this.assertNotDisposed();
      if (isProbe) logClient('dml-recovery-probe-failed', error);
      else logClient('worker-start-failed', error, { provider });
      if (provider === 'cpu' && !isProbe) throw error;
      this.policy.openCircuit(isProbe ? 'dml_recovery_probe_failed' : 'directml_worker_start_failed');
      await this.start('cpu');
    }
  }

  private async start(provider: NerProvider, isProbe = false): Promise<ModelProcess> {
    const model = new ModelProcess(provider, this.settings, {
      policy: this.policy,
      isProbe,
      onBreakdown: (breakdown) => this.replace(provider, breakdown),
    });
    // Assigned before the wait, so that dispose() can reach a process that is still starting.
    this.current = model;
    await model.started;
    return model;
  }

  /** What a process has left unanswered is asked once more when the device may be at fault, or when it just quit. */
  private replace(provider: NerProvider, breakdown: Breakdown): void {
    const { reason, hasQuitInOrder, unanswered, errorOf } = breakdown;
    if (provider === 'dml') this.policy.openCircuit(reason);
    const again: Question[] = [];
    for (const question of unanswered) {
      // A question that was already retried fails for good, which bounds the moves. One asked for
      // the first time fails on a CPU crash, but goes again after a DirectML breakdown or an
      // orderly CPU exit.
      if (question.isRetry || (provider === 'cpu' && !hasQuitInOrder)) question.reject(errorOf(question));
      else again.push({ ...question, isRetry: true });
    }
    // With nothing to save, no process is started; the next request does that.
    if (again.length === 0) return;
    if (provider === 'cpu') {
      logClient('cpu-startup-exit-retry', undefined, { code: 0, pendingRequests: again.length });
    }
    this.share(this.moveToCpu(again));
  }

  /** Never rejects: a failure here is the failure of the requests that it was to save. */
  private async moveToCpu(questions: readonly Question[]): Promise<void> {
    try {
      const model = await this.start('cpu');
      // Questions that are only init initialise the new process themselves; a prediction needs an
      // init ahead of it.
      if (questions.some(({ request }) => request.method !== 'init')) {
        // Asked directly, as request() would wait for `change`, which is this very move. Marked as
        // a retry, so that its failure rejects instead of setting off another move.
        const result = await this.ask(model, 'init', [], true);
        if (result !== true || !model.isReady) {
          throw new Error('NER CPU worker initialization failed during failover');
        }
      }
      for (const question of questions) model.send(question);
    } catch (error) {
      for (const question of questions) question.reject(error as Error);
    }
  }

  private assertNotDisposed(): void {
    if (this.disposed) throw disposedError();
  }
}
