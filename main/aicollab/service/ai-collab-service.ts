// The one object that owns the jobs of outside assistants. Here stands which operations exist and which of them run one
// at a time; what each does is in its own file. An assistant's operations take its identity, the page's a job's id.
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import type { AiJobIndexStatus } from '#shared/aicollab/connectors.ts';
import type { AiCollabJobState } from '#shared/aicollab/job-states.ts';
import type { AiArtifactView, AiCollabJobView, AiCollabPreparedExport } from '#shared/aicollab/job-view.ts';
import { fieldsOf, textOf } from '#shared/unknown-values.ts';
import type { AiCollabJob } from '../jobs/job.ts';
import { AiCollabError } from '../jobs/job-error.ts';
import { projectJob } from '../jobs/job-views.ts';
import { attachSelectedDocxPathsOnce } from './access/attach-files.ts';
import {
  authorizeOnce,
  requestedPathsForLocalAuthorization,
  rollbackAuthorizationOnce,
} from './access/authorise.ts';
import { requestSessionResumeOnce } from './access/resume.ts';
import { getArtifactOnce } from './delivery/deliver-artifact.ts';
import { type ReviewDelivery, waitForReviewDelivery } from './delivery/wait-for-delivery.ts';
import { factsOf, JobDesk, type JobDeskSetup } from './job-desk.ts';
import {
  cancelOnce,
  clearRecognitionHoldOnce,
  failOnce,
  holdRecognitionOnce,
  recordStatisticsOnce,
  setReviewIntentOnce,
} from './page-updates.ts';
import { listPendingForRenderer, listUnfinishedRestores } from './pending-tasks.ts';
import { finishBatchExportOnce } from './release/batch-export.ts';
import { withCopies } from './release/former-copies.ts';
import { prepareExportOnce } from './release/prepared-export.ts';
import { type ExportRelease, releaseExportOnce } from './release/release-export.ts';
import { withdrawCopiesOnce } from './release/withdraw-copies.ts';
import { continueReviewOnce } from './restore/continue-review.ts';
import { restartPreparationOnce } from './restore/restart-preparation.ts';
import {
  markRestoreCompletedOnce,
  markRestoreFailedOnce,
  markStandaloneRestoreCompletedOnce,
} from './restore/restore-outcome.ts';
import {
  changeRestoreDirectoryOnce,
  restoreSavedTaskOnce,
  resumeLocalRestoreOnce,
  retryRestoreConfirmation,
  retryRestoreOnce,
} from './restore/restore-recovery.ts';
import { type RestoreRequestAnswer, requestRestoreOnce } from './restore/restore-request.ts';
import { type RestoreCompletion, waitForRestoreCompletion } from './restore/wait-for-restore.ts';
import { takenPseudonyms } from './results/own-matter.ts';
import { allocateSlotOnce, type ResultSlot } from './results/result-slots.ts';
import { type ResultSubmission, submitResultOnce } from './results/submit-result.ts';
import { type ConfigurationAnswer, getConfigurationCatalog } from './start/configuration-catalogue.ts';
import { startLocalRestore } from './start/start-restore.ts';
import { startSecureReview } from './start/start-review.ts';

type Completion = NonNullable<AiCollabJobView['completion']>;

export class AiCollabService {
  readonly #desk: JobDesk;

  constructor(setup: JobDeskSetup) {
    this.#desk = new JobDesk(setup);
  }

  /** A restore or a release ended with the application that ran it. Before any request can come in. */
  async recoverInterruptedRestores(): Promise<void> {
    const pending = await this.#desk.store.listPending();
    const interrupted = pending.filter((job) => {
      const before = stateBeforeInterruption(job);
      const isInterrupted = before !== job.state;
      job.state = before;
      return isInterrupted;
    });
    if (interrupted.length > 0) await this.#desk.saveQuietly(interrupted);
  }

  // For assistants.

  startSecureReview(caller: AiCollabCaller, args: unknown): Promise<AiCollabJobView> {
    return startSecureReview(this.#desk, caller, args);
  }

  startLocalRestore(caller: AiCollabCaller, args: unknown): Promise<AiCollabJobView> {
    return startLocalRestore(this.#desk, caller, args);
  }

  requestSessionResume(caller: AiCollabCaller, args: unknown): Promise<AiCollabJobView> {
    return this.#desk.withJobLock(`resume:${caller.adapterId}:${caller.sessionId}`, () =>
      requestSessionResumeOnce(this.#desk, caller, args),
    );
  }

  getConfigurationCatalog(caller: AiCollabCaller): Promise<ConfigurationAnswer> {
    return getConfigurationCatalog(this.#desk, caller);
  }

  async getReviewStatus(caller: AiCollabCaller, jobId: unknown): Promise<AiCollabJobView> {
    return this.#desk.projectWithDocuments(await this.#desk.owned(caller, jobId));
  }

  waitForReviewDelivery(caller: AiCollabCaller, params: unknown): Promise<ReviewDelivery> {
    return waitForReviewDelivery(this.#desk, caller, params);
  }

  getArtifact(caller: AiCollabCaller, params: unknown): Promise<AiArtifactView> {
    return this.#owned(caller, params, getArtifactOnce);
  }

  allocateSlot(caller: AiCollabCaller, params: unknown): Promise<ResultSlot> {
    return this.#owned(caller, params, allocateSlotOnce);
  }

  submitResult(caller: AiCollabCaller, params: unknown): Promise<ResultSubmission> {
    return this.#owned(caller, params, submitResultOnce);
  }

  requestRestore(caller: AiCollabCaller, params: unknown): Promise<RestoreRequestAnswer> {
    return this.#owned(caller, params, requestRestoreOnce);
  }

  continueReview(caller: AiCollabCaller, params: unknown): Promise<AiArtifactView> {
    return this.#owned(caller, params, continueReviewOnce);
  }

  async completion(
    caller: AiCollabCaller,
    params: unknown,
  ): Promise<Completion | Pick<AiCollabJobView, 'jobId' | 'status'>> {
    const { completion, jobId, status } = projectJob(await this.#desk.owned(caller, fieldsOf(params).jobId));
    return completion ?? { jobId, status };
  }

  waitForRestoreCompletion(caller: AiCollabCaller, params: unknown): Promise<RestoreCompletion> {
    return waitForRestoreCompletion(this.#desk, caller, params);
  }

  /** One at a time for a job, whatever the assistant sends at once. */
  #owned<Result>(
    caller: AiCollabCaller,
    params: unknown,
    operation: (desk: JobDesk, caller: AiCollabCaller, params: unknown) => Promise<Result>,
  ): Promise<Result> {
    return this.#desk.withOwnedJob(caller, fieldsOf(params).jobId, () =>
      operation(this.#desk, caller, params),
    );
  }

  // For the page.

  async openTaskFromRenderer(jobId: string): Promise<AiCollabJobView> {
    const job = await this.#desk.store.get(textOf(jobId));
    if (!job) throw new AiCollabError('JOB_NOT_AVAILABLE', '任务不存在');
    const view = await this.#desk.projectWithDocuments(job, { renderer: true });
    return {
      ...(await withCopies(this.#desk, view)),
      takenPseudonyms: await takenPseudonyms(this.#desk, job),
    };
  }

  listPendingForRenderer(): Promise<AiCollabJobView[]> {
    return listPendingForRenderer(this.#desk);
  }

  listUnfinishedRestoresForRenderer(): Promise<AiCollabJobView[]> {
    return listUnfinishedRestores(this.#desk);
  }

  getTaskStorageStatus(): AiJobIndexStatus | undefined {
    return this.#desk.store.getRecoveryStatus();
  }

  async repairTaskStorageFromRenderer(): Promise<AiCollabJobView[]> {
    await this.#desk.store.isolateUnreadableIndex();
    return this.listPendingForRenderer();
  }

  requestedPathsForLocalAuthorization(jobId: string): Promise<string[]> {
    return requestedPathsForLocalAuthorization(this.#desk, jobId);
  }

  authorizeFromRenderer(jobId: string, authorization: unknown, hasPaths: boolean): Promise<AiCollabJobView> {
    return this.#locked(jobId, authorizeOnce, authorization, hasPaths);
  }

  attachSelectedDocx(jobId: string, path: string): Promise<AiCollabJobView> {
    return this.attachSelectedDocxPaths(jobId, [path]);
  }

  attachSelectedDocxPaths(jobId: string, paths: unknown): Promise<AiCollabJobView> {
    return this.#locked(jobId, attachSelectedDocxPathsOnce, paths);
  }

  rollbackAuthorizationAfterImportFailure(jobId: string): Promise<AiCollabJobView> {
    return this.#locked(jobId, rollbackAuthorizationOnce);
  }

  cancelFromRenderer(jobId: string): Promise<AiCollabJobView> {
    return this.#locked(jobId, cancelOnce);
  }

  failFromRenderer(jobId: string, failureCode: unknown): Promise<AiCollabJobView> {
    return this.#locked(jobId, failOnce, failureCode);
  }

  holdRecognitionFromRenderer(jobId: string, hold: unknown): Promise<AiCollabJobView> {
    return this.#locked(jobId, holdRecognitionOnce, hold);
  }

  clearRecognitionHoldFromRenderer(jobId: string): Promise<AiCollabJobView> {
    return this.#locked(jobId, clearRecognitionHoldOnce);
  }

  recordStatisticsFromRenderer(jobId: string, statistics: unknown): Promise<AiCollabJobView> {
    return this.#locked(jobId, recordStatisticsOnce, statistics);
  }

  setReviewIntentFromRenderer(jobId: string, intent: unknown): Promise<AiCollabJobView> {
    return this.#locked(jobId, setReviewIntentOnce, intent);
  }

  async recordRendererDiagnostic(jobId: string, event: object): Promise<void> {
    const job = await this.#desk.store.get(textOf(jobId));
    if (!job) return;
    const { stage = 'request', outcome = 'failed', code, details } = fieldsOf(event);
    this.#desk.record({
      ...factsOf(job),
      stage: textOf(stage),
      outcome: textOf(outcome),
      code: textOf(code),
      details,
    });
  }

  prepareExportFromRenderer(jobId: string): Promise<AiCollabPreparedExport> {
    return this.#locked(jobId, prepareExportOnce);
  }

  releaseExportFromRenderer(jobId: string, release: ExportRelease): Promise<AiCollabJobView> {
    return this.#locked(jobId, releaseExportOnce, release);
  }

  withdrawCopiesFromRenderer(jobId: string): Promise<AiCollabJobView> {
    return this.#locked(jobId, withdrawCopiesOnce);
  }

  finishBatchExportFromRenderer(jobId: string, projectMappingPath?: string): Promise<AiCollabJobView> {
    return this.#locked(jobId, finishBatchExportOnce, projectMappingPath);
  }

  restoreSavedTaskFromRenderer(jobId: string): Promise<AiCollabJobView> {
    return this.#locked(jobId, restoreSavedTaskOnce);
  }

  restartPreparationFromRenderer(jobId: string): Promise<AiCollabJobView> {
    return this.#locked(jobId, restartPreparationOnce);
  }

  changeRestoreDirectoryFromRenderer(jobId: string, folder: string): Promise<AiCollabJobView> {
    return this.#locked(jobId, changeRestoreDirectoryOnce, folder);
  }

  resumeLocalRestoreFromRenderer(jobId: string): Promise<AiCollabJobView> {
    return this.#locked(jobId, resumeLocalRestoreOnce);
  }

  retryRestoreFromRenderer(jobId: string, roundId?: string): Promise<AiCollabJobView> {
    return this.#locked(jobId, retryRestoreOnce, roundId);
  }

  retryRestoreConfirmationFromRenderer(jobId: string, roundId?: string): Promise<AiCollabJobView> {
    return this.#locked(jobId, retryRestoreConfirmation, roundId);
  }

  markRestoreFailedFromRenderer(jobId: string, roundId?: string): Promise<AiCollabJobView> {
    return this.#locked(jobId, markRestoreFailedOnce, roundId);
  }

  markRestoreCompletedFromRenderer(
    jobId: string,
    roundId: string,
    counts: unknown,
  ): Promise<AiCollabJobView> {
    return this.#locked(jobId, markRestoreCompletedOnce, roundId, counts);
  }

  markStandaloneRestoreCompletedFromRenderer(jobId: string, counts: unknown): Promise<AiCollabJobView> {
    return this.#locked(jobId, markStandaloneRestoreCompletedOnce, counts);
  }

  #locked<Args extends unknown[], Result>(
    jobId: string,
    operation: (desk: JobDesk, jobId: string, ...args: Args) => Promise<Result>,
    ...args: Args
  ): Promise<Result> {
    // What is no text is no job, and the operation says so.
    const id = textOf(jobId);
    return this.#desk.withJobLock(id, () => operation(this.#desk, id, ...args));
  }
}

/** From which the job can go on. */
function stateBeforeInterruption({ state, artifact, childJobIds }: AiCollabJob): AiCollabJobState {
  if (state === 'restoring') return 'restore_failed';
  if (state !== 'building_sanitized_artifact') return state;
  // A batch comes here only when its documents have been delivered.
  return artifact || childJobIds?.length ? 'sanitized_artifact_ready' : 'waiting_for_human_review';
}
