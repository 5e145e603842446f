// What every operation on a job shares: one operation at a time for a job, who may touch it, and saving it so that the
// page and waiting assistants hear of it.
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import type { McpAutomationSettings } from '#shared/aicollab/connectors.ts';
import type { AiCollabJobState } from '#shared/aicollab/job-states.ts';
import type { AiCollabJobView, AiOutputDirectories, AiWorkflow } from '#shared/aicollab/job-view.ts';
import { isFiniteNumber, isOneOf } from '#shared/unknown-values.ts';
import type { DiagnosticEvent } from '../diagnostics/diagnostic-event.ts';
import { isSameCaller } from '../jobs/callers.ts';
import { normalizeAiCollabErrorCode } from '../jobs/error-codes.ts';
import type { AiCollabJob } from '../jobs/job.ts';
import { AiCollabError } from '../jobs/job-error.ts';
import type { AiJobIndexStore } from '../jobs/job-index-store.ts';
import { projectJob, type ViewOptions } from '../jobs/job-views.ts';

const LONGEST_WAIT_S = 45;
const REMEMBERED_STATES = 512;

const ANNOUNCED_CHILD_STATES = ['restoring', 'restore_failed', 'round_completed'] as const;
const ENDED_CHILD_STATES = ['completed', 'round_completed', 'failed', 'cancelled_by_user'] as const;
/** Nothing more comes of these without the user or the assistant. */
const FINAL_FOR_WAITING = [
  'completed',
  'cancelled_by_user',
  'failed',
  'ai_result_rejected',
  'restore_failed',
] as const;

/** Nothing more comes of these without the page. */
const WAITING_FOR_PAGE = [
  'waiting_for_session_authorization',
  'waiting_for_user_file_selection',
  'waiting_for_human_review',
  'waiting_for_restore_approval',
  'restore_failed',
] as const;

export interface SavedConfiguration {
  profiles: { id: unknown; name: unknown; source?: unknown }[];
  ruleSets: { id: unknown; name: unknown }[];
}

export interface JobServiceDependencies {
  /** Never fails an operation. */
  diagnostics?: { record(event: DiagnosticEvent): unknown };
  /** The tokens of a protected pseudonym table. */
  readApprovedTokens(mappingPath: string): Promise<string[]>;
  /** For whom they stand. Never for an assistant. */
  readOriginals(mappingPath: string): Promise<Record<string, string>>;
  getAutomationSettings(): Promise<Pick<McpAutomationSettings, 'sanitizedOutputDir' | 'restoredOutputDir'>>;
  captureSourceSnapshot(path: string, bytes: Uint8Array): Promise<unknown>;
  getConfigurationCatalog?(): Promise<SavedConfiguration>;
  verifyExportReceipt(outputPath: string, sourceIdentity: string, bytes: Uint8Array): boolean;
}

export interface JobDeskSetup {
  store: AiJobIndexStore;
  /** The folder "ai-collab" of the user-data folder. */
  root: string;
  /** The page must see this job. */
  onJobChanged(view: AiCollabJobView): void;
  dependencies: JobServiceDependencies;
}

type JobIds = Pick<AiCollabJob, 'jobId' | 'parentJobId'>;

/** An assistant's answer about a job; "wait" says whether to ask again. */
export type WaitedView = AiCollabJobView & { wait?: { timedOut: boolean; retry: boolean } };

export class JobDesk {
  readonly store: AiJobIndexStore;
  readonly root: string;
  readonly dependencies: JobServiceDependencies;
  /** The dates and sums of the copies that left, by file name: each result is held against those of other jobs. */
  readonly copyFigures = new Map<string, ReadonlyMap<string, boolean>>();
  readonly #onJobChanged: (view: AiCollabJobView) => void;
  readonly #locks = new Map<string, Promise<unknown>>();
  readonly #starts = new Map<string, Promise<unknown>>();
  readonly #waiters = new Map<string, Set<() => void>>();
  /** The last state that the journal knows, with its time, the oldest first. */
  readonly #recordedStates = new Map<string, { state: AiCollabJobState; at: number }>();
  /** The jobs that the page has been shown in this run. */
  readonly #shownJobs = new Set<string>();

  constructor({ store, root, onJobChanged, dependencies }: JobDeskSetup) {
    this.store = store;
    this.root = root;
    this.dependencies = dependencies;
    this.#onJobChanged = onJobChanged;
  }

  /** Operations under one key run one after another; a failed one doesn't stop the next. */
  async withJobLock<Result>(key: string, operation: () => Promise<Result>): Promise<Result> {
    const previous = this.#locks.get(key) ?? Promise.resolve();
    const running = previous.then(operation, operation);
    this.#locks.set(key, running);
    try {
      return await running;
    } catch (error) {
      await this.#recordFailure(key, error);
      throw error;
    } finally {
      if (this.#locks.get(key) === running) this.#locks.delete(key);
    }
  }

  async #recordFailure(key: string, error: unknown): Promise<void> {
    const job = await this.store.get(key).catch(() => undefined);
    if (!job) return;
    this.record({
      stage: 'request',
      outcome: 'failed',
      ...factsOf(job),
      state: job.state,
      code: normalizeAiCollabErrorCode(error),
      details: job,
      error,
    });
  }

  /** A start that a conversation asks for again while it runs gets the answer of the running one. */
  singleStart<Result>(
    workflow: AiWorkflow,
    { adapterId, sessionId }: AiCollabCaller,
    args: unknown,
    operation: () => Promise<Result>,
  ): Promise<Result> {
    const key = JSON.stringify([workflow, adapterId, sessionId, args]);
    const running = this.#starts.get(key) as Promise<Result> | undefined;
    if (running) return running;
    const start = operation().finally(() => this.#starts.delete(key));
    this.#starts.set(key, start);
    return start;
  }

  /** The job that this conversation owns, or the last of those that carry it on. Others learn nothing about it. */
  async owned(caller: AiCollabCaller, jobId: unknown): Promise<AiCollabJob> {
    if (typeof jobId !== 'string') throw new AiCollabError('INVALID_ARGUMENTS', 'job_id 格式无效');
    let job = await this.store.get(jobId);
    if (!job || !isSameCaller(job.caller, caller)) {
      throw new AiCollabError('JOB_NOT_AVAILABLE', `当前 ${caller.displayName} 会话无权访问该任务`);
    }
    while (job.resumedJobId) {
      job = await this.store.get(job.resumedJobId);
      if (!job || !isSameCaller(job.caller, caller)) {
        throw new AiCollabError('JOB_NOT_AVAILABLE', '当前会话无权访问已接续任务');
      }
    }
    return job;
  }

  /** Runs an operation on the job that the caller owns, one at a time. It must read the job again. */
  async withOwnedJob<Result>(
    caller: AiCollabCaller,
    jobId: unknown,
    operation: () => Promise<Result>,
  ): Promise<Result> {
    const job = await this.owned(caller, jobId);
    return this.withJobLock(job.jobId, operation);
  }

  /** For new jobs, which nobody waits for yet. */
  async add(jobs: readonly AiCollabJob[]): Promise<void> {
    const forgotten = await this.store.createMany(jobs);
    for (const job of jobs) this.recordJob(job);
    for (const jobId of forgotten) {
      await this.clearFolders({ jobId });
      await rm(this.reviewFile({ jobId }), { force: true }).catch(() => undefined);
    }
  }

  announce(view: AiCollabJobView): void {
    this.#shownJobs.add(view.jobId);
    this.#onJobChanged(view);
  }

  /** A page that started after the job knows nothing of it: an assistant that still waits for it brings it back. */
  async showAgain(job: AiCollabJob): Promise<void> {
    const shown = isAnnounced(job) ? job : await this.store.get(job.parentJobId!);
    if (!shown || this.#shownJobs.has(shown.jobId) || !isOneOf(shown.state, WAITING_FOR_PAGE)) return;
    this.announce(await this.projectWithDocuments(shown, { renderer: true }));
  }

  async save(job: AiCollabJob, { announce = true } = {}): Promise<AiCollabJob> {
    await this.saveAll([job], { announce });
    return job;
  }

  /** All of them or none. The index is written whole each time, so a batch is better saved at once. */
  async saveAll(jobs: readonly AiCollabJob[], { announce = true } = {}): Promise<void> {
    await this.saveQuietly(jobs);
    for (const job of jobs) {
      const isNews = announce && isAnnounced(job);
      if (isNews) this.announce(await this.projectWithDocuments(job, { renderer: true }));
      this.wake(job.jobId);
      if (job.parentJobId && isOneOf(job.state, ENDED_CHILD_STATES)) await this.#rollUp(job.parentJobId);
    }
  }

  /** Neither the page nor a waiting assistant hears of it. */
  async saveQuietly(jobs: readonly AiCollabJob[]): Promise<void> {
    for (const job of jobs) touch(job);
    await this.store.updateMany(jobs);
    for (const job of jobs) this.recordJob(job);
  }

  /** Whoever waits for the job looks at it again. */
  wake(jobId: string): void {
    const waiters = this.#waiters.get(jobId) ?? [];
    this.#waiters.delete(jobId);
    for (const wake of waiters) wake();
  }

  /** A batch ends with the last of its documents. */
  async #rollUp(parentId: string): Promise<void> {
    const parent = await this.store.get(parentId);
    const isOpen =
      parent && !isOneOf(parent.state, ['waiting_for_human_review', 'cancelled_by_user'] as const);
    if (!isOpen || !parent.childJobIds?.length || parent.rounds.length > 0) return;
    const children = await this.childrenOf(parent);
    const haveEnded = children.every((child) => isOneOf(child.state, ENDED_CHILD_STATES));
    if (!haveEnded || children.length < parent.childJobIds.length) return;
    const hasResult = children.some(({ state }) => state === 'completed' || state === 'round_completed');
    parent.state = hasResult ? 'completed' : 'failed';
    await this.save(parent);
  }

  /** Those that still exist, in their order. */
  async childrenOf({ childJobIds }: AiCollabJob): Promise<AiCollabJob[]> {
    return childJobIds?.length ? this.store.getMany(childJobIds) : [];
  }

  async projectWithDocuments(job: AiCollabJob, options: ViewOptions = {}): Promise<AiCollabJobView> {
    const view = projectJob(job, options);
    if (!job.childJobIds?.length) return view;
    const children = await this.childrenOf(job);
    return { ...view, documents: children.map((child) => projectJob(child, options)) };
  }

  recordJob(job: AiCollabJob): void {
    const { jobId, state } = job;
    const last = this.#recordedStates.get(jobId);
    const now = Date.now();
    this.record({
      stage: 'task_state',
      outcome: outcomeOf(state),
      ...factsOf(job),
      state,
      code: failureCodeOf(job),
      ...(last && { durationMs: now - last.at }),
      details: job,
    });
    if (last?.state === state) return;
    this.#recordedStates.set(jobId, { state, at: now });
    if (this.#recordedStates.size > REMEMBERED_STATES) {
      this.#recordedStates.delete(this.#recordedStates.keys().next().value!);
    }
  }

  record(event: DiagnosticEvent): void {
    this.dependencies.diagnostics?.record(event);
  }

  /** True once the job has changed since `knownUpdate`, false when the time is up. */
  async waitForNextChange(jobId: string, knownUpdate: string, timeoutMs: number): Promise<boolean> {
    const waiters = this.#waiters.get(jobId) ?? new Set<() => void>();
    let timer: NodeJS.Timeout | undefined;
    let wake = () => {};
    const hasChanged = await new Promise<boolean>((end) => {
      wake = () => end(true);
      this.#waiters.set(jobId, waiters.add(wake));
      timer = setTimeout(() => end(false), timeoutMs);
      // Read only now, so that no save between the caller's last look and this wait can be missed.
      this.store.get(jobId).then(
        (job) => {
          if (job?.updatedAt !== knownUpdate) end(true);
        },
        () => end(true),
      );
    });
    clearTimeout(timer);
    waiters.delete(wake);
    if (waiters.size === 0 && this.#waiters.get(jobId) === waiters) this.#waiters.delete(jobId);
    return hasChanged;
  }

  /** A long poll: answers when the job has reached what the caller waits for, has ended, or the time is up. */
  async waitForStates(
    caller: AiCollabCaller,
    jobId: unknown,
    waitSeconds: unknown,
    wanted: readonly AiCollabJobState[],
    isReached: (job: AiCollabJob) => boolean = () => false,
  ): Promise<WaitedView> {
    const seconds = waitSeconds ?? 0;
    if (!isFiniteNumber(seconds) || seconds < 0 || seconds > LONGEST_WAIT_S) {
      throw new AiCollabError('INVALID_ARGUMENTS', 'wait_seconds 必须在 0 到 45 秒之间');
    }
    const deadline = Date.now() + Math.round(seconds * 1000);
    for (;;) {
      const job = await this.owned(caller, jobId);
      if (wanted.includes(job.state) || isOneOf(job.state, FINAL_FOR_WAITING) || isReached(job)) {
        return projectJob(job);
      }
      const left = deadline - Date.now();
      if (left > 0 && (await this.waitForNextChange(job.jobId, job.updatedAt, left))) continue;
      const latest = left > 0 ? await this.owned(caller, jobId) : job;
      return { ...projectJob(latest), wait: { timedOut: true, retry: true } };
    }
  }

  async defaultOutputDirectories(): Promise<Required<AiOutputDirectories>> {
    const settings = await this.dependencies.getAutomationSettings();
    return {
      sanitizedOutputDir: settings.sanitizedOutputDir || join(this.root, 'outputs', 'sanitized'),
      restoredOutputDir: settings.restoredOutputDir || join(this.root, 'outputs', 'restored'),
    };
  }

  /** Those that the user agreed to for this job. */
  async outputDirectoriesOf(job: AiCollabJob): Promise<Required<AiOutputDirectories>> {
    return { ...(await this.defaultOutputDirectories()), ...job.authorizedOutputDirectories };
  }

  /** A folder of the exchange area that belongs to one job. */
  exchangeFolder(jobId: string, ...parts: string[]): string {
    return join(this.root, 'exchange', jobId, ...parts);
  }

  /** What an automatic run has masked, for the user to look at. */
  reviewFile({ jobId, parentJobId = jobId }: JobIds): string {
    return join(this.root, 'private-review', 'automatic', `${parentJobId}.qav`);
  }

  /** In which the copy that a restore reads is kept from the assistant. */
  restoreFolder(jobId: string): string {
    return join(this.root, 'private-restore-input', jobId);
  }

  /**
   * Assistants read the exchange area without asking: what was corrected or called off must not stay there, nor what
   * they have made of it, alone or with the rest of its batch.
   */
  async clearExchange({ jobId, parentJobId }: JobIds): Promise<void> {
    await removeFolder(this.exchangeFolder(jobId));
    if (parentJobId) await removeFolder(this.exchangeFolder(parentJobId));
  }

  /** For the end of a job. */
  async clearFolders(job: JobIds): Promise<void> {
    await this.clearExchange(job);
    await removeFolder(this.restoreFolder(job.jobId));
  }
}

/** One that cannot be removed now, because somebody has a file of it open, goes when the job is forgotten. */
async function removeFolder(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true }).catch(() => undefined);
}

export function touch(job: AiCollabJob): void {
  const previous = Date.parse(job.updatedAt);
  job.updatedAt = new Date(Math.max(Date.now(), previous + 1)).toISOString();
}

function isAnnounced({ parentJobId, state, rounds }: AiCollabJob): boolean {
  return !parentJobId || isOneOf(state, ANNOUNCED_CHILD_STATES) || (state === 'failed' && rounds.length > 0);
}

/** What names a job in the journal. */
export function factsOf(job: AiCollabJob): Partial<DiagnosticEvent> {
  return {
    adapter: job.caller.adapterId,
    sessionId: job.caller.sessionId,
    jobId: job.jobId,
    parentJobId: job.parentJobId,
    roundId: job.rounds.at(-1)?.roundId,
  };
}

function outcomeOf(state: AiCollabJobState): string {
  if (state === 'failed' || state === 'restore_failed' || state === 'ai_result_rejected') return 'failed';
  if (state === 'cancelled_by_user') return 'cancelled';
  return state.startsWith('waiting_') ? 'waiting' : 'succeeded';
}

function failureCodeOf({ state, failureCode }: AiCollabJob): string | undefined {
  if (outcomeOf(state) !== 'failed') return undefined;
  if (failureCode) return failureCode;
  if (state === 'restore_failed') return 'RESTORE_FAILED';
  return state === 'ai_result_rejected' ? 'RESULT_REJECTED' : 'INTERNAL_ERROR';
}
