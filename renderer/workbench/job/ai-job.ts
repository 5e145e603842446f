// The job of an outside assistant that the workbench has in hand, and what follows from it for the other stores.
// The back end owns the jobs: the page shows the newest view of one, and reports what the user did.

import { createEventHook } from '@vueuse/core';
import { defineStore } from 'pinia';
import { computed, ref, shallowReactive, shallowRef } from 'vue';
import { type AiCollabJobState, STATES_WITH_RESULT } from '#shared/aicollab/job-states.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import type { AiCollabRedactionOptions } from '#shared/aicollab/redaction-options.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import type { RuleSetV1 } from '#shared/user-rules/rule-set.ts';
import type { BatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import type { ChoiceId } from '../documents/entity-choices.ts';
import { AiJobDeferralQueue } from './deferral-queue.ts';
import { isRequestedAt, requestedPathsOf } from './requested-file.ts';
import { aiText, callerOf } from './texts.ts';

/** Under what one document of a job is detected and masked. null: as the user has chosen for the own work. */
export interface AiDetectionSettings {
  profile: DesensitizationProfileV1 | null;
  typeIds: readonly ChoiceId[] | null;
  ruleSet: RuleSetV1 | null;
}

/** The assistant has the masked copies; the user may hand over better ones. */
const DELIVERED: readonly AiCollabJobState[] = [
  'sanitized_artifact_ready',
  'analyzing_by_ai',
  'ai_result_rejected',
];
const AUTOMATION_OVER: readonly AiCollabJobState[] = [
  ...DELIVERED,
  'round_completed',
  'failed',
  'cancelled_by_user',
];

/** The assistant has them, and no result has come back yet. */
export const isDelivered = ({ status }: AiCollabJobView): boolean => DELIVERED.includes(status);

/** Until the assistant returns something, a better copy may take the place of the one that it has. */
export const takesCopies = (job: AiCollabJobView): boolean =>
  job.status === 'waiting_for_human_review' || isDelivered(job);

/** What the assistant has made of its copy stays, whatever becomes of that copy. */
export const hasReturned = ({ status }: AiCollabJobView): boolean => isOneOf(status, STATES_WITH_RESULT);

const BANNER_TEXTS: Partial<Record<AiCollabJobState, string>> = {
  waiting_for_user_file_selection: 'dashboard.aiCollabBannerWaiting',
  waiting_for_human_review: 'dashboard.aiCollabBannerPrivate',
  sanitized_artifact_ready: 'dashboard.aiCollabBannerReady',
  analyzing_by_ai: 'dashboard.aiCollabBannerReady',
  ai_result_rejected: 'dashboard.aiCollabBannerReady',
  waiting_for_restore_approval: 'dashboard.aiCollabBannerValidated',
  restoring: 'dashboard.aiCollabBannerValidated',
  restore_failed: 'dashboard.aiCollabBannerNotRestored',
  round_completed: 'dashboard.aiCollabBannerCompleted',
};

export const useAiJob = defineStore('workbench-ai-job', () => {
  const documents = useDocuments();

  const aiCollabJob = shallowRef<AiCollabJobView | null>(null);
  /** The job of the documents on the list, while another one has its turn: a question, or a restore. */
  const setAside = shallowRef<AiCollabJobView | null>(null);
  /** A document may outlive its job on the list. */
  const documentJobIds = new WeakMap<BatchItem, string>();
  /** By the id of a document's job, and of the job itself. They hold for its documents, never for the user's own. */
  const aiJobDetectionSettings = shallowReactive(new Map<string, AiDetectionSettings>());
  /** Detection, and the export that follows without anybody looking. */
  const aiAutomationRunning = ref(false);
  const aiCollabAttachError = ref('');
  /** Whose detection has already led on to the export. */
  const automatedAiJobIds = new Set<string>();
  /** Whose recognition the user has been told about. */
  const statisticsWarnedJobIds = new Set<string>();
  const received = createEventHook<AiCollabJobView>();
  const aiJobDeferralQueue = new AiJobDeferralQueue();

  const ownSettings = computed(() => aiJobDetectionSettings.get(aiCollabJob.value?.jobId ?? ''));
  const aiCollabProfile = computed(() => ownSettings.value?.profile ?? null);
  const aiCollabRuleSetSnapshot = computed(() => ownSettings.value?.ruleSet ?? null);

  const hasStatus = (states: readonly AiCollabJobState[]) =>
    aiCollabJob.value !== null && states.includes(aiCollabJob.value.status);
  const isSecureReview = computed(() => aiCollabJob.value?.workflow === 'secure_review');
  const executionMode = computed(() => aiCollabJob.value?.redactionOptions?.executionMode);
  /** The job that the documents on the list were asked for by. */
  const documentsJob = computed(
    () => [aiCollabJob.value, setAside.value].find((job) => job?.jobId === documents.aiJobId) ?? null,
  );
  /** What the user reviews on the side must never reach the assistant. */
  const hasJobDocuments = computed(
    () => documentsJob.value !== null && documentsJob.value === aiCollabJob.value,
  );
  const isJobReviewed = computed(() => documents.reviewing && hasJobDocuments.value);

  const aiCallerName = computed(() => callerOf(aiCollabJob.value));
  const aiRecognitionSummary = computed(() => {
    const statistics = aiCollabJob.value?.statistics;
    if (!statistics) return '';
    const { entityCount: count, lowConfidenceCount: low } = statistics;
    return aiText('dashboard.aiCollabRecognitionSummary', { count, low });
  });
  const aiAutomaticSecureReview = computed(() => isSecureReview.value && executionMode.value === 'automatic');
  const aiAutomaticRunPending = computed(() => aiAutomaticSecureReview.value && !hasStatus(AUTOMATION_OVER));
  const aiHumanReviewSecure = computed(() => isSecureReview.value && executionMode.value === 'human_review');
  const aiRedeliverAvailable = computed(
    () => isSecureReview.value && isJobReviewed.value && hasStatus(DELIVERED),
  );
  /** Nobody has to look on. Whatever keeps the run from its end brings the review back. */
  const isReviewUnseen = computed(
    () => aiAutomaticRunPending.value && aiAutomationRunning.value && isJobReviewed.value,
  );
  /** The next export goes to the assistant. */
  const aiHandOffPending = computed(
    () =>
      isSecureReview.value &&
      hasJobDocuments.value &&
      (hasStatus(['waiting_for_human_review']) || aiRedeliverAvailable.value),
  );
  const reviewExportLabel = computed(() => {
    const caller = aiCallerName.value;
    if (aiRedeliverAvailable.value) return aiText('review.redeliverToCaller', { caller });
    if (aiHumanReviewSecure.value && aiHandOffPending.value) return aiText('review.confirmHumanReview');
    return aiHandOffPending.value ? aiText('review.completeAndHandOff', { caller }) : aiText('batch.export');
  });
  const aiCollabBannerText = computed(() => {
    const key = aiCollabJob.value && BANNER_TEXTS[aiCollabJob.value.status];
    return aiText(key ?? 'dashboard.aiCollabBannerDefault', { caller: aiCallerName.value });
  });

  /** The document's own job, or the job itself when it is about a single document. */
  function findAiJobDocument(item: BatchItem): AiCollabJobView | null {
    const job = documentsJob.value;
    if (job?.workflow !== 'secure_review') return null;
    const jobs = job.documents?.length ? job.documents : [job];
    const found = jobs.find((each) => requestedPathsOf(each).some((path) => isRequestedAt(path, item)));
    if (found) documentJobIds.set(item, found.jobId);
    return found ?? null;
  }

  /** The other way round: of a document's own job, while the document is on the list. */
  const findDocumentOf = (jobId: string) =>
    documents.batchItems.find((item) => documentJobIds.get(item) === jobId) ?? null;

  function aiRedactionOptionsFor(item: BatchItem): AiCollabRedactionOptions | null {
    return findAiJobDocument(item)?.redactionOptions ?? null;
  }

  /** Also when the job is over: its documents may still be on screen, and leave as they were reviewed. */
  const jobIdOf = (item: BatchItem) => findAiJobDocument(item)?.jobId ?? documentJobIds.get(item) ?? '';

  /** null for a document of the user's own work. */
  function aiJobDocumentSettings(item: BatchItem): AiDetectionSettings | null {
    return aiJobDetectionSettings.get(jobIdOf(item)) ?? null;
  }

  function changeDocumentSettings(item: BatchItem, change: Partial<AiDetectionSettings>): void {
    const settings = aiJobDocumentSettings(item);
    if (settings) aiJobDetectionSettings.set(jobIdOf(item), { ...settings, ...change });
  }

  /** Nothing of the user's own choices was touched, so there is only the job's to forget. */
  function restoreSelectionAfterAi(): void {
    aiJobDetectionSettings.clear();
  }

  function takeInHand(job: AiCollabJobView): void {
    if (job.jobId !== aiCollabJob.value?.jobId) setAside.value = documentsJob.value;
    aiCollabJob.value = job;
  }

  /** The job is over, or has had its turn. The one whose documents are on the list comes back. */
  function letGo(jobId: string): void {
    if (setAside.value?.jobId === jobId) setAside.value = null;
    if (aiCollabJob.value?.jobId === jobId) {
      aiCollabJob.value = null;
      aiCollabJob.value = documentsJob.value;
    }
    if (!aiCollabJob.value && documents.aiJobId === null) restoreSelectionAfterAi();
  }

  /** Brings the workbench in line with a view of a job, wherever that came from. */
  async function handleAiCollabJob(job: AiCollabJobView): Promise<void> {
    await received.trigger(job);
  }

  /** False when none is waiting. */
  async function openDeferredAiJob(): Promise<boolean> {
    const next = aiJobDeferralQueue.take();
    if (next) await handleAiCollabJob(next);
    return next !== null;
  }

  return {
    aiCollabJob,
    aiJobDetectionSettings,
    aiAutomationRunning,
    aiCollabAttachError,
    automatedAiJobIds,
    statisticsWarnedJobIds,
    aiCollabProfile,
    aiCollabRuleSetSnapshot,
    documentsJob,
    hasJobDocuments,
    isJobReviewed,
    aiCallerName,
    aiRecognitionSummary,
    aiAutomaticSecureReview,
    aiHumanReviewSecure,
    aiRedeliverAvailable,
    isReviewUnseen,
    aiHandOffPending,
    reviewExportLabel,
    aiCollabBannerText,
    deferredJobs: computed(() => aiJobDeferralQueue.jobs),
    findAiJobDocument,
    findDocumentOf,
    aiRedactionOptionsFor,
    aiJobDocumentSettings,
    changeDocumentSettings,
    takeInHand,
    letGo,
    handleAiCollabJob,
    onJob: received.on,
    deferAiJob: (job: AiCollabJobView, isBusy: boolean) =>
      aiJobDeferralQueue.defer(job, aiCollabJob.value?.jobId ?? null, isBusy),
    openDeferredAiJob,
  };
});
