// From the user's yes to the running detection: the assistant's settings are looked up, its documents take the place
// of the list, and nobody has to press anything.

import { defineStore } from 'pinia';
import { ref } from 'vue';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { pathExtensionOf } from '#renderer/review/policy/file-kinds.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { messageOf } from '#shared/errors.ts';
import { settingsFor } from '../detection/job-settings.ts';
import { useDocuments } from '../documents/documents.ts';
import { showToast } from '../documents/notices.ts';
import { useSession } from '../documents/session.ts';
import type { IncomingFile } from '../intake/files/sources.ts';
import { useIntake } from '../intake/intake.ts';
import { useLeaving } from '../review-file/leaving.ts';
import { useSaving } from '../review-file/saving.ts';
import { useAiJob } from './ai-job.ts';
import { failAiCollabJob, sendFailure } from './job-reports.ts';
import { aiText, callerOf } from './texts.ts';

const ATTACH_FAILED = aiText('dashboard.aiCollabAttachFailed');

function requestedFile(path: string): IncomingFile {
  const name = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
  return {
    name: name || aiText('dashboard.aiCollabUnnamedDocument'),
    path,
    type: pathExtensionOf(name),
    size: 0,
    isUnseen: true,
  };
}

export const useAiJobPreparation = defineStore('workbench-ai-job-preparation', () => {
  const aiJob = useAiJob();
  const documents = useDocuments();
  const intake = useIntake();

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
      await sendFailure(jobId);
      return false;
    }
  }

  /** The user's own review may hold work that is saved nowhere. That of an earlier job is done with. */
  async function makeRoom(): Promise<boolean> {
    if (!documents.reviewing) return true;
    if (documents.aiJobId === null || !(await useSaving().flushRecoveryPoint()))
      return useLeaving().exitReview();
    void useSession().resetToHome();
    return true;
  }

  async function attachFiles(job: AiCollabJobView, paths: readonly string[]): Promise<void> {
    if (!(await makeRoom())) throw new Error(ATTACH_FAILED);
    if (!(await intake.importForAiJob(job.jobId, paths.map(requestedFile)))) throw new Error(ATTACH_FAILED);
    // The list that was replaced has taken its common pseudonyms with it.
    if (job.scope === 'batch')
      useProjectModeStore().isUnifiedMode = job.redactionOptions?.unifiedPseudonyms === true;
    const label = aiText('dashboard.aiCollabImported', { caller: callerOf(job) });
    const [{ file }] = documents.batchItems;
    showToast(`${label}：${paths.length === 1 ? file.name : `已准备 ${paths.length} 份文档`}`);
  }

  async function startDetection(): Promise<void> {
    aiJob.aiAutomationRunning = aiJob.aiAutomaticSecureReview;
    // A job may be started over after it has failed.
    if (aiJob.aiCollabJob) aiJob.automatedAiJobIds.delete(aiJob.aiCollabJob.jobId);
    await intake.startDesensitizationInline();
    // The user has cancelled the question for a password: the documents stay on the list, to be started by hand.
    if (!documents.reviewing) aiJob.aiAutomationRunning = false;
  }

  async function prepare(job: AiCollabJobView): Promise<void> {
    const paths = job.sourceRequest?.paths ?? [];
    if (paths.length === 0 || prepared.has(job.jobId)) return;
    prepared.add(job.jobId);
    isRunning.value = true;
    await run(job, paths).finally(() => {
      isRunning.value = false;
    });
  }

  async function run(job: AiCollabJobView, paths: readonly string[]): Promise<void> {
    if (!(await applyOptions(job)) || !isCurrent(job)) return void prepared.delete(job.jobId);
    try {
      await attachFiles(job, paths);
      aiJob.aiCollabAttachError = '';
    } catch (error) {
      prepared.delete(job.jobId);
      aiJob.aiCollabAttachError = messageOf(error, ATTACH_FAILED);
      showToast(aiJob.aiCollabAttachError, 'error');
      return failAiCollabJob(job, 'IMPORT_FAILED');
    }
    if (isCurrent(job) && job.authorization?.autoEnterReview) await startDetection();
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

  return { isRunning, prepare, prepareAgain, handOverPickedFiles, forget };
});
