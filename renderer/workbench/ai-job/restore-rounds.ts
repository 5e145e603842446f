// What the assistant returns is restored in the restore panel, one round at a time.

import { defineStore } from 'pinia';
import { computed, ref, shallowRef, watch } from 'vue';
import { destinationOf, type JobRound, type RestoredRound } from '#renderer/project/restore/job-restore.ts';
import { SingleActiveJobQueue } from '#renderer/review/model/units/single-active-job-queue.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { useDocuments } from '../documents/documents.ts';
import { showToast } from '../documents/notices.ts';
import { usePanels } from '../documents/panels.ts';
import { useSession } from '../documents/session.ts';
import { withinTime } from '../documents/within-time.ts';
import { useIntake } from '../intake/intake.ts';
import { useAiJob } from '../job/ai-job.ts';
import { aiText, callerOf } from '../job/texts.ts';
import { useSaving } from '../review-file/saving.ts';
import { withDocumentName } from './restored-name.ts';

/** A round waits under its key, and with it the newest view of its job. */
interface Round {
  jobId: string;
  job?: AiCollabJobView;
}

const SAVE_LIMIT_MS = 10_000;
const TIME_TO_READ_MS = 8000;
/** For what the user has to look up in the file. All of it waits for him: he is with the assistant. */
const TIME_TO_NOTE_MS = 60_000;
const BY_HAND: Round = { jobId: 'manual' };
const NOT_CONFIRMED = '文件已生成，但完成确认未保存。请重试确认';

const restoreKey = (jobId: string, roundId?: string) => `${jobId}:${roundId ?? 'standalone'}`;

const keyOf = ({ jobId, pendingRestore }: AiCollabJobView) => restoreKey(jobId, pendingRestore?.roundId);

export const isInRestore = ({ status }: AiCollabJobView): boolean =>
  status === 'waiting_for_restore_approval' || status === 'restoring' || status === 'restore_failed';

export const useRestoreRounds = defineStore('workbench-restore-rounds', () => {
  const aiJob = useAiJob();
  const documents = useDocuments();
  const panels = usePanels();
  const toasts = useToastStore();

  const restoreQueue = new SingleActiveJobQueue<Round>();
  /** The round whose turn it is. */
  const activeKey = ref<string | null>(null);
  const openedRestoreKeys = new Set<string>();
  const restoreCompletionError = ref('');
  const isPanelOpen = ref(false);
  /** Whose panel, or whole window, the user has closed before the names were back. */
  const unfinished = shallowRef<readonly AiCollabJobView[]>([]);
  // The banner goes with the job in hand, and with it the way back to them.
  watch([() => aiJob.aiCollabJob, unfinished], () => {
    aiJob.aiCollabJob ??= unfinished.value.at(0) ?? null;
  });
  let completionToast = '';

  const isActive = computed(() => activeKey.value !== null && activeKey.value !== BY_HAND.jobId);
  const panelJob = computed(() => {
    const job = aiJob.aiCollabJob;
    if (!isPanelOpen.value || !job || !isInRestore(job)) return null;
    return withDocumentName(job, aiJob.findDocumentOf(job.jobId)?.file.name);
  });
  const panelKey = computed(() => panelJob.value && keyOf(panelJob.value));

  /** False when another round, or one that the user restores by hand, has to end first. */
  function offer(job: AiCollabJobView): boolean {
    if (panels.shown === 'restore') restoreQueue.offer(BY_HAND);
    const isNow = restoreQueue.offer({ jobId: keyOf(job), job });
    activeKey.value = restoreQueue.activeId;
    return isNow;
  }

  function finish(key: string): AiCollabJobView | undefined {
    openedRestoreKeys.delete(key);
    const next = restoreQueue.finish(key);
    activeKey.value = restoreQueue.activeId;
    return next?.job;
  }

  function openRound(job: AiCollabJobView): void {
    const key = keyOf(job);
    if (openedRestoreKeys.has(key)) return;
    openedRestoreKeys.add(key);
    restoreCompletionError.value = '';
    isPanelOpen.value = true;
  }

  function confirmCompletion({ roundId, notice: _, ...counts }: RestoredRound) {
    const { restoreCompleted, standaloneRestoreCompleted } = pelno().aiCollab;
    return roundId ? restoreCompleted({ roundId, ...counts }) : standaloneRestoreCompleted(counts);
  }

  /** The file exists whatever comes of this, so only the confirmation is ever repeated. */
  async function completeAiRestoreRound(round: RestoredRound): Promise<void> {
    const answer = await confirmCompletion(round).catch(() => null);
    if (!answer) {
      restoreCompletionError.value = `${NOT_CONFIRMED}，不要重新回填。`;
      return;
    }
    if (!answer.success) {
      restoreCompletionError.value = answer.error || `${NOT_CONFIRMED}。`;
      showToast(restoreCompletionError.value, 'error');
      return;
    }
    const { job } = answer;
    restoreCompletionError.value = '';
    if (job.status === 'round_completed') return closeRound(round, job);
    if (job.status !== 'restore_failed') return aiJob.handleAiCollabJob(job);
    if (aiJob.aiCollabJob?.jobId === job.jobId) aiJob.aiCollabJob = job;
    restoreCompletionError.value = job.message;
  }

  /** Nobody has asked the user where the file should go. For the documents of a batch it is said once. */
  function sayWhereItIs(job: AiCollabJobView, place: string): void {
    const title = aiText('dashboard.aiCollabCompletedToast', { caller: callerOf(job) });
    toasts.remove(completionToast);
    completionToast = toasts.success(title, {
      description: place,
      timeoutMs: TIME_TO_READ_MS,
      waitsForUser: true,
    });
  }

  /** Nobody has been at it since its copies were delivered. Unless it is saved it stays. */
  async function leaveReview(): Promise<void> {
    const { id } = useSession();
    const saved = useWorkspaceStore().filePath
      ? useSaving().saveReviewFile({ notifySuccess: false })
      : useSaving().flushRecoveryPoint();
    const isSaved = (await withinTime(saved, SAVE_LIMIT_MS).catch(() => false)) === true;
    if (!isSaved) return showToast(aiText('dashboard.aiCollabReviewParkWarning'), 'warning');
    if (useSession().id === id && !documents.hasNewWork) useIntake().returnToTaskSelection();
  }

  async function closeRound(round: RestoredRound, job: AiCollabJobView) {
    const { jobId, roundId, replacementCount, notice } = round;
    const key = restoreKey(jobId, roundId);
    const current = aiJob.aiCollabJob;
    if (!current || keyOf(current) !== key) return restoreQueue.discard(key);
    isPanelOpen.value = false;
    const folder = destinationOf(() => current).folder();
    const place = folder ? `已保存到 ${folder}` : '';
    if (notice) {
      const title =
        round.residualTokenCount > 0
          ? '部分假名未还原'
          : round.isUnchecked
            ? '未能检查是否还有假名'
            : '返回稿中有内容已移除或停用';
      const description = notice + place;
      toasts.warning(title, { description, timeoutMs: TIME_TO_NOTE_MS, waitsForUser: true });
    }
    if (replacementCount === 0) showToast('已生成文件，本次未找到可替换的内容', 'warning');
    const isDone = aiJob.isJobReviewed && !documents.hasNewWork;
    aiJob.letGo(current.jobId);
    const next = finish(key);
    if (next) return aiJob.handleAiCollabJob(next);
    if (replacementCount > 0 && !notice) sayWhereItIs(job, place);
    if (isDone) await leaveReview();
  }

  async function reportAiRestoreFailed(round: JobRound): Promise<void> {
    const answer = await pelno()
      .aiCollab.restoreFailed(round)
      .catch(() => null);
    if (!answer?.success) {
      return showToast(answer?.error || aiText('dashboard.aiCollabCompletionFailed'), 'error');
    }
    if (aiJob.aiCollabJob?.jobId === answer.job.jobId) aiJob.aiCollabJob = answer.job;
    else restoreQueue.discard(restoreKey(round.jobId, round.roundId));
  }

  /** A round is never left half-way: the assistant waits for its end. */
  async function closeAiRestorePanel(): Promise<void> {
    let job = aiJob.aiCollabJob;
    if (job && isInRestore(job) && job.status !== 'restore_failed') {
      await reportAiRestoreFailed({ jobId: job.jobId, roundId: job.pendingRestore?.roundId });
      job = aiJob.aiCollabJob;
      if (job?.status !== 'restore_failed') return;
    }
    isPanelOpen.value = false;
    if (job?.status === 'restore_failed') unfinished.value = [...unfinished.value, job];
    // The round was about one document of those that are reviewed.
    if (job && aiJob.documentsJob && !aiJob.hasJobDocuments) aiJob.letGo(job.jobId);
    const next = job && finish(keyOf(job));
    if (next) await aiJob.handleAiCollabJob(next);
  }

  /** When it can't begin at once, the panel says why, and what else there is to do. */
  async function goOnWithRestore(): Promise<void> {
    const [job] = unfinished.value;
    const answer = await pelno()
      .aiCollab.resumeLocalRestore({ jobId: job.jobId })
      .catch(() => null);
    await aiJob.handleAiCollabJob(answer?.success ? answer.job : job);
  }

  /** An assistant may have brought one of them back first. */
  function remind(jobs: readonly AiCollabJobView[]): void {
    const left = jobs.filter((job) => !openedRestoreKeys.has(keyOf(job)));
    unfinished.value = [...unfinished.value, ...left];
  }

  /** News of a job says where it stands now. */
  function forget(jobId: string): void {
    unfinished.value = unfinished.value.filter((job) => job.jobId !== jobId);
  }

  /** The panel that the user opened from the home screen. */
  async function closeOwnRestorePanel(): Promise<void> {
    panels.close();
    const next = finish(BY_HAND.jobId);
    if (next) await aiJob.handleAiCollabJob(next);
  }

  return {
    isActive,
    panelJob,
    panelKey,
    restoreCompletionError,
    unfinished,
    goOnWithRestore,
    remind,
    forget,
    offer,
    openRound,
    completeAiRestoreRound,
    reportAiRestoreFailed,
    closeAiRestorePanel,
    closeOwnRestorePanel,
  };
});
