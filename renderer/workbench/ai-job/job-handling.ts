// Every view of a job that reaches the page, and what it means for the workbench.

import { useEventListener } from '@vueuse/core';
import { defineStore } from 'pinia';
import { computed, onScopeDispose, watch, watchEffect } from 'vue';
import { pelno } from '#renderer/shell/back-end.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { useDocuments } from '../documents/documents.ts';
import { usePanels } from '../documents/panels.ts';
import { usePasswordGate } from '../documents/password-gate.ts';
import { withinTime } from '../documents/within-time.ts';
import { useExport } from '../export/export.ts';
import { useAiJob } from '../job/ai-job.ts';
import { useAiAuthorisation } from './authorisation.ts';
import { useAiAutomation } from './automation.ts';
import { useAiJobPreparation } from './preparation.ts';
import { reportQuestions } from './question-report.ts';
import { isInRestore, useRestoreRounds } from './restore-rounds.ts';

const HEALTH_CHECK_MS = 5000;

const isOver = ({ status }: AiCollabJobView) => status === 'completed' || status === 'cancelled_by_user';
const needsUser = (job: AiCollabJobView) => job.status.startsWith('waiting_for_') || isInRestore(job);

export const useAiJobHandling = defineStore('workbench-ai-job-handling', () => {
  const aiJob = useAiJob();
  const documents = useDocuments();
  const panels = usePanels();
  const profiles = useProfilesStore();
  const exporting = useExport();
  const authorisation = useAiAuthorisation();
  const preparation = useAiJobPreparation();
  const automation = useAiAutomation();
  const rounds = useRestoreRounds();

  // Whoever looks through what was delivered changes nothing.
  useEventListener(['pointerdown', 'wheel', 'keydown'], () => {
    documents.hasNewWork = true;
  });

  let ocrAvailable: Promise<boolean | undefined> | null = null;

  const isInReview = () =>
    aiJob.aiCollabJob?.status === 'waiting_for_human_review' &&
    (documents.reviewing || aiJob.hasJobDocuments || preparation.isRunning);
  /** While it holds, other jobs wait for the one in hand. */
  const aiIntakeBusy = computed(
    () =>
      rounds.isActive ||
      panels.shown === 'restore' ||
      automation.isRecognising ||
      exporting.running ||
      authorisation.aiCollabBusy ||
      aiJob.aiCollabJob?.status === 'waiting_for_session_authorization' ||
      isInReview(),
  );

  async function recordArrival({ jobId }: AiCollabJobView): Promise<void> {
    ocrAvailable ??= withinTime(pelno().ocr.healthCheck(), HEALTH_CHECK_MS)
      .then((answer) => answer?.available)
      .catch(() => undefined);
    const details = { ocrAvailable: await ocrAvailable };
    await pelno().aiCollab.recordDiagnostic({ jobId, stage: 'recognition', outcome: 'waiting', details });
  }

  async function handle(job: AiCollabJobView): Promise<void> {
    rounds.forget(job.jobId);
    if (isOver(job) || job.status === 'failed') preparation.forget(job.jobId);
    // Also when it has only been set aside, so that its documents are not handed over to nobody.
    if (isOver(job)) aiJob.letGo(job.jobId);
    if (aiJob.deferAiJob(job, aiIntakeBusy.value)) return;
    recordArrival(job).catch(() => {});
    if (isOver(job)) return;
    // The confirmation of the round closes the panel.
    if (job.status === 'round_completed' && rounds.isActive) return;
    if (isInRestore(job) && !rounds.offer(job)) return;
    const isCurrent = aiJob.aiCollabJob?.jobId === job.jobId;
    // News of a job that works elsewhere would only hide the one that is reviewed here.
    if (!isCurrent && aiJob.isJobReviewed && !needsUser(job)) return;
    if (job.status === 'waiting_for_session_authorization' && !isCurrent) {
      aiJob.aiCollabAttachError = '';
      authorisation.reset();
    }
    aiJob.takeInHand(job);
    if (isInRestore(job)) await rounds.openRound(job);
    else if (job.status === 'waiting_for_human_review') {
      // The user has just agreed to the job in hand. Another one was agreed to before this start.
      await (isCurrent ? preparation.prepare(job) : preparation.offer(job));
    } else if (job.status === 'waiting_for_user_file_selection') documents.taskEntered = true;
  }

  // The preview of a document asks for the profile in force, and must show what its export will do.
  watchEffect(() => {
    const item = documents.activeBatchItem;
    profiles.ofDocument = (item && aiJob.aiJobDocumentSettings(item)?.profile) ?? null;
  });

  reportQuestions();
  aiJob.onJob(handle);
  watch(aiIntakeBusy, async () => {
    while (!aiIntakeBusy.value && (await aiJob.openDeferredAiJob()));
  });

  const { aiCollab } = pelno();
  onScopeDispose(aiCollab.onOpenJob((job) => void handle(job)));
  onScopeDispose(aiCollab.onPasswordNeeded(() => void usePasswordGate().ensureProtectionPassword()));
  // Without the service there are no jobs, and nothing to say about it.
  aiCollab
    .consumeOpenJob()
    .then((job) => job && handle(job))
    .catch(() => {});
  aiCollab
    .listUnfinishedRestores()
    .then(rounds.remind)
    .catch(() => {});

  return { aiIntakeBusy };
});
