// From the user's yes to the running detection: the assistant's settings are looked up, its documents take the place
// of the list, and nobody has to press anything.

import { until } from '@vueuse/core';
import { defineStore } from 'pinia';
import { ref } from 'vue';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { messageOf } from '#shared/errors.ts';
import { settingsFor } from '../detection/job-settings.ts';
import { useDocuments } from '../documents/documents.ts';
import { showToast } from '../documents/notices.ts';
import { useSession } from '../documents/session.ts';
import { jobOf } from '../export/hand-over/job-answers.ts';
import { failAiCollabJob, sendFailure } from '../export/hand-over/job-reports.ts';
import { useIntakeActivity } from '../intake/activity.ts';
import { useIntake } from '../intake/intake.ts';
import { useAiJob } from '../job/ai-job.ts';
import { requestedFile } from '../job/requested-file.ts';
import { aiText, callerOf } from '../job/texts.ts';
import { useReviewFileDialogs } from '../review-file/dialogs.ts';
import { useLeaving } from '../review-file/leaving.ts';
import { savedReviewOf } from '../review-file/reopened-review.ts';

/** Who has a pseudonym already, as the key of a text would name him. */
const OTHER_TASK = ':另一协作任务';
const NOTICE_MS = 12_000;
const ATTACH_FAILED = aiText('dashboard.aiCollabAttachFailed');

export const useAiJobPreparation = defineStore('workbench-ai-job-preparation', () => {
  const aiJob = useAiJob();
  const documents = useDocuments();
  const session = useSession();
  const intake = useIntake();
  const activity = useIntakeActivity();
  const reviewFiles = useReviewFileDialogs();

  /** The back end announces a job again with every change of it. */
  const prepared = new Set<string>();
  const isRunning = ref(false);

  const isCurrent = ({ jobId }: AiCollabJobView) => aiJob.aiCollabJob?.jobId === jobId;

  /** False when the assistant asked for something that does not exist here. */
  async function applyOptions({ jobId, redactionOptions }: AiCollabJobView): Promise<boolean> {
    if (!redactionOptions) return true;
    try {
      aiJob.aiJobDetectionSettings.set(jobId, await settingsFor(redactionOptions));
      return true;
    } catch (error) {
      showToast(messageOf(error, '无法应用 AI 指定的脱敏设置'), 'error');
      await sendFailure(jobId, 'SETTINGS_NOT_AVAILABLE');
      return false;
    }
  }

  const isRoomFor = (paths: readonly string[]) =>
    !documents.reviewing && documents.listedBeside(paths).length === 0;

  /** What the user has reviewed may be saved nowhere, also when an earlier job asked for it. */
  async function makeRoom(job: AiCollabJobView, paths: readonly string[]): Promise<boolean> {
    if (documents.reviewing) return useLeaving().exitReview();
    const listed = documents.listedBeside(paths);
    if (listed.length === 0) return true;
    const answer = await useConfirmStore().open({
      title: `先处理 ${callerOf(job)} 请求的文档？`,
      description: '你导入的以下文档尚未开始审查，继续会将其移出列表。原文件不受影响。',
      details: listed.map(({ file }) => ({ label: '文档', value: file.name })),
      confirmText: '移出并继续',
      cancelText: '保留我的文档',
      icon: 'warning',
      variant: 'warning',
    });
    return answer === true;
  }

  async function attachFiles(job: AiCollabJobView, paths: readonly string[]): Promise<void> {
    if (!(await intake.importForAiJob(job.jobId, paths.map(requestedFile)))) throw new Error(ATTACH_FAILED);
    const opened = jobOf(await pelno().aiCollab.openTask({ jobId: job.jobId }), ATTACH_FAILED);
    const taken = opened.takenPseudonyms?.map((token) => [OTHER_TASK, token] as const) ?? [];
    for (const item of documents.batchItems) item.issuedPseudonyms = taken;
    // The list that was replaced has taken its common pseudonyms with it.
    if (job.scope === 'batch')
      useProjectModeStore().isUnifiedMode = job.redactionOptions?.unifiedPseudonyms === true;
    const label = aiText('dashboard.aiCollabImported', { caller: callerOf(job) });
    const [{ file }] = documents.batchItems;
    showToast(`${label}：${paths.length === 1 ? file.name : `已准备 ${paths.length} 份文档`}`);
  }

  /**
   * Another detection would miss what the user has masked himself, and from here on it is his review. False when the saved
   * one can't be gone on with.
   */
  async function openSavedReview({ jobId }: AiCollabJobView, path: string): Promise<boolean> {
    aiJob.automatedAiJobIds.add(jobId);
    await reviewFiles.openRecentReviewFile(path);
    // The original has changed since, or was read half.
    const isOfNoJob = documents.reviewing && !aiJob.isJobReviewed;
    const isUnreadable = reviewFiles.error !== '' && !reviewFiles.needsPassword;
    if (!isOfNoJob && !isUnreadable) return true;
    reviewFiles.shown = null;
    await session.resetToHome();
    return false;
  }

  async function startDetection({ isForUser = false } = {}): Promise<void> {
    aiJob.aiAutomationRunning = aiJob.aiAutomaticSecureReview && !isForUser;
    // A job may be started over after it has failed.
    if (aiJob.aiCollabJob && !isForUser) aiJob.automatedAiJobIds.delete(aiJob.aiCollabJob.jobId);
    await intake.startDesensitizationInline();
    // The user has cancelled the question for a password: the documents stay on the list, to be started by hand.
    if (!documents.reviewing) aiJob.aiAutomationRunning = false;
  }

  function sayThatItWaits(job: AiCollabJobView): void {
    showToast(`${callerOf(job)} 会继续等待，完成当前审查后请点击“打开任务”`, 'info');
  }

  /** For a job that comes back by itself. The user may be at something else. */
  async function offer(job: AiCollabJobView): Promise<void> {
    if (isRoomFor(job.sourceRequest?.paths ?? [])) return prepare(job, true);
    if (prepared.has(job.jobId)) return;
    prepared.add(job.jobId);
    if (!aiJob.hasJobDocuments) sayThatItWaits(job);
  }

  /** @param isUnexpected The user has agreed to it before this start, and not just now. */
  async function prepare(job: AiCollabJobView, isUnexpected = false): Promise<void> {
    const paths = job.sourceRequest?.paths ?? [];
    if (paths.length === 0 || prepared.has(job.jobId)) return;
    prepared.add(job.jobId);
    isRunning.value = true;
    await run(job, paths, isUnexpected).finally(() => {
      isRunning.value = false;
    });
  }

  async function run(job: AiCollabJobView, paths: readonly string[], isUnexpected: boolean): Promise<void> {
    const hadDocuments = aiJob.hasJobDocuments;
    if (!(await applyOptions(job))) return void prepared.delete(job.jobId);
    // After a start, the user is asked about the last review first. Once it is back, it is not to be taken away again.
    const isRecovering = () => isUnexpected && reviewFiles.shown === 'recovery';
    // Nor are the documents that he is about to list.
    await until(() => reviewFiles.busy || isRecovering() || activity.busy).toBe(false);
    // The banner can call a job off at any time, and then its documents take nobody's place.
    if (!isCurrent(job)) return;
    if (!hadDocuments && aiJob.hasJobDocuments) return;
    if ((isUnexpected && !isRoomFor(paths)) || !(await makeRoom(job, paths))) return sayThatItWaits(job);
    const saved = await savedReviewOf(job);
    if (saved && (await openSavedReview(job, saved))) return;
    try {
      await attachFiles(job, paths);
      aiJob.aiCollabAttachError = '';
      if (saved)
        showToast(
          '已保存的审查不能用于本次协作，文档将重新识别。请重新补录其中的更正',
          'warning',
          undefined,
          NOTICE_MS,
        );
    } catch (error) {
      prepared.delete(job.jobId);
      aiJob.aiCollabAttachError = messageOf(error, ATTACH_FAILED);
      showToast(aiJob.aiCollabAttachError, 'error');
      return failAiCollabJob(job, 'IMPORT_FAILED');
    }
    if (isCurrent(job) && job.authorization?.autoEnterReview)
      await startDetection({ isForUser: saved !== undefined });
  }

  const forget = (jobId: string) => void prepared.delete(jobId);

  /** Whoever has left the review can take it up again: the assistant still waits for it. */
  async function prepareAgain(): Promise<void> {
    const job = aiJob.aiCollabJob;
    if (!job || isRunning.value) return;
    forget(job.jobId);
    await prepare(job);
  }

  /** For a job that named no documents. What the user picks for the own work never goes this way by itself. */
  async function handOverPickedFiles(): Promise<void> {
    const job = aiJob.aiCollabJob;
    if (!job) return;
    const files = documents.batchItems.map(({ file }) => file);
    const sourcePaths = files.flatMap(({ path }) => path ?? []);
    const answer =
      sourcePaths.length === files.length
        ? await pelno()
            .aiCollab.attachSources({ jobId: job.jobId, sourcePaths })
            .catch(() => null)
        : null;
    if (answer?.success) return aiJob.handleAiCollabJob(answer.job);
    aiJob.aiCollabAttachError = answer?.error || ATTACH_FAILED;
  }

  return { isRunning, offer, prepare, prepareAgain, handOverPickedFiles, forget };
});
