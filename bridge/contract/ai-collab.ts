/*
 * Declares the payloads and answers of the 'ai-collab:' channels. Most requests name a job by its
 * id and answer with `AiJobAnswer`, in which a failure is an ordinary value. A caller therefore
 * has to look at `success` even when the promise was fulfilled.
 */
import type { AiCollabFailureCode } from '#shared/aicollab/failure-messages.ts';
import type {
  AiAuthorizationFlags,
  AiCollabJobView,
  AiCollabPreparedExport,
  AiRecognitionHold,
  AiReviewIntent,
  AiStatisticsReport,
} from '#shared/aicollab/job-view.ts';

/**
 * The literal `false` lets the compiler tell the two answers apart: `job` can be read only after
 * `success` has been checked. The other fields are optional, so `{ success: false }` alone is a
 * valid failure.
 */
interface AiJobFailure {
  success: false;
  /** Absent when the user closed a dialog without choosing. */
  error?: string;
  /**
   * A plain string, so the compiler won't catch a misspelt code in a comparison.
   */
  errorCode?: string;
  /**
   * Either `true` or left out; `false` doesn't type-check.
   */
  canceled?: true;
}

/** The field is called "job" whatever the operation answers. */
export type AiJobAnswer<Result = AiCollabJobView> = { success: true; job: Result } | AiJobFailure;

interface OfJob {
  jobId: string;
}

/**
 * Where a round is a must, the request asks for it itself: 'ai-collab:restore-completed' adds a
 * required `roundId` to `OfJob` instead of using this type.
 */
interface OfRound extends OfJob {
  /** None for the one round of a standalone restore. */
  roundId?: string;
}

/**
 * Both counts are required, so a restore that replaced nothing has to say 0.
 */
interface RestoreCounts {
  replacementCount: number;
  residualTokenCount: number;
  /** The restored file could not be read again. */
  isUnchecked?: true;
}

/**
 * The two list requests and 'ai-collab:consume-open-job' answer with bare values, so they have no
 * failure variant to check.
 */
export interface AiCollabRequests {
  'ai-collab:open-task'(request: OfJob): AiJobAnswer;
  'ai-collab:restore-saved-task'(request: OfJob): AiJobAnswer;
  'ai-collab:restart-preparation'(request: OfJob): AiJobAnswer;
  'ai-collab:retry-confirmation'(request: OfRound): AiJobAnswer;
  'ai-collab:change-restore-directory'(request: OfJob): AiJobAnswer;
  'ai-collab:repair-task-storage'(): AiJobAnswer<AiCollabJobView[]>;
  'ai-collab:list-pending'(): AiCollabJobView[];
  /** Of earlier runs. Answered once the stored jobs are open, which may take the password. */
  'ai-collab:list-unfinished-restores'(): AiCollabJobView[];
  'ai-collab:resume-local-restore'(request: OfJob): AiJobAnswer;
  'ai-collab:consume-open-job'(): AiCollabJobView | undefined;
  'ai-collab:authorize'(request: OfJob & { authorization: AiAuthorizationFlags }): AiJobAnswer;
  'ai-collab:retry-authorization'(request: OfJob): AiJobAnswer;
  'ai-collab:cancel'(request: OfJob): AiJobAnswer;
  'ai-collab:attach-source'(request: OfJob & { sourcePath: string }): AiJobAnswer;
  'ai-collab:attach-sources'(request: OfJob & { sourcePaths: string[] }): AiJobAnswer;
  'ai-collab:report-statistics'(request: OfJob & { statistics: AiStatisticsReport }): AiJobAnswer;
  'ai-collab:finish-batch-export'(request: OfJob & { projectMappingPath?: string }): AiJobAnswer;
  'ai-collab:diagnostic-event'(
    request: OfJob & { stage?: string; outcome?: string; code?: string; details?: Record<string, unknown> },
  ): AiJobAnswer<undefined>;
  'ai-collab:fail'(request: OfJob & { failureCode?: AiCollabFailureCode }): AiJobAnswer;
  'ai-collab:hold-recognition'(request: OfJob & { hold?: Partial<AiRecognitionHold> }): AiJobAnswer;
  'ai-collab:clear-recognition-hold'(request: OfJob): AiJobAnswer;
  'ai-collab:prepare-export'(request: OfJob): AiJobAnswer<AiCollabPreparedExport>;
  'ai-collab:release-export'(
    request: OfJob & {
      /**
       * This path and `safeName` are required; the other three fields may be left out
       * independently.
       */
      exportPath: string;
      mappingPath?: string;
      safeName: string;
      visualFallback?: boolean;
      reviewPrint?: string;
    },
  ): AiJobAnswer;
  'ai-collab:withdraw-copies'(request: OfJob): AiJobAnswer;
  'ai-collab:set-review-intent'(request: OfJob & { intent?: AiReviewIntent }): AiJobAnswer;
  'ai-collab:restore-completed'(request: OfJob & { roundId: string } & RestoreCounts): AiJobAnswer;
  'ai-collab:restore-failed'(request: OfRound): AiJobAnswer;
  'ai-collab:retry-restore'(request: OfRound): AiJobAnswer;
  'ai-collab:standalone-restore-completed'(request: OfJob & RestoreCounts): AiJobAnswer;
}

export interface AiCollabEvents {
  'ai-collab:open-job': AiCollabJobView;
  /** An assistant waits for it. */
  'ai-collab:password-needed': null;
}
