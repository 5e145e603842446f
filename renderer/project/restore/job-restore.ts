// The panel in the service of an outside assistant's job: the job names the documents, their table and the folder for
// what is restored, and learns how its round has ended.
import { computed, ref, watch } from 'vue';
import { pelno } from '#renderer/shell/back-end.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { baseName } from '#shared/file-kinds.ts';
import type { RestoreDestination, RestoreFlow } from './restore-flow.ts';
import {
  hasOthersTokens,
  isUnchecked,
  removedContentNotice,
  uncheckedNotice,
  unrestoredCount,
  unrestoredNotice,
} from './restore-texts.ts';

export interface JobRound {
  jobId: string;
  /** None for the one round of a standalone restore. */
  roundId?: string;
}

export interface RestoredRound extends JobRound {
  replacementCount: number;
  residualTokenCount: number;
  isUnchecked?: true;
  /** For the user: what still has its pseudonym. The panel closes by itself. */
  notice?: string;
}

export interface JobRestoreProps {
  /** Without it the user picks the documents. The panel serves one round: give it a new `key` for another. */
  aiCollabJob?: AiCollabJobView | null;
  /** Why the completion of a file that exists could not be saved; the panel then offers to confirm it again. */
  completionError?: string;
}

export interface RoundReports {
  restored(round: RestoredRound): void;
  failed(round: JobRound): void;
}

export type JobRestore = ReturnType<typeof createJobRestore>;

/** "mvr_0001_<SHA-256>.docx": what the assistant returned is kept under a name that tells the user nothing. */
const FROZEN_NAME = /^mvr_\d{4}_[0-9a-f]{64}\./;

/** The panel, with its button for them, is gone by then. */
const OTHERS_BY_HAND = '如需一并还原同批其他文档的内容，请在首页打开“假名回填”，重新选择这份返回稿。';

export function destinationOf(job: () => AiCollabJobView): RestoreDestination {
  return {
    folder: () => job().pendingRestore?.restoredOutputDir ?? job().restoredOutputDir,
    nameOf(path) {
      const name = baseName(path);
      return (FROZEN_NAME.test(name) && job().pendingRestore?.suggestedName) || name;
    },
    isReport: () => job().scope === 'batch' || job().pendingRestore?.isReport === true,
    documentName: () => job().pendingRestore?.documentName,
  };
}

/** @param job Always the newest view: the user may give the job another folder while the panel is open. */
export function createJobRestore(
  job: () => AiCollabJobView,
  completionError: () => string | undefined,
  flow: RestoreFlow,
  reports: RoundReports,
) {
  const { jobId, pendingRestore, workflow } = job();
  const round: JobRound = { jobId, roundId: pendingRestore?.roundId };
  const isStandalone = workflow === 'standalone_restore';
  const isRetrying = ref(false);
  /** The file exists. To restore it again would only make a second one. */
  const isConfirmationPending = computed(
    () => Boolean(completionError()) || job().restoreConfirmationPending === true,
  );
  let hasBegun = false;

  // The assistant may ask again while the panel still says why the restore has failed.
  watch(
    () => job().status,
    (status, earlier) => {
      const isAskedAgain = earlier === 'restore_failed' && status === 'restoring';
      const isDone = flow.runState.value === 'success';
      if (isAskedAgain && hasBegun && !isRetrying.value && !isDone) void startAiJobRestore();
    },
  );

  /** Once the tables are known, and again after each password. */
  async function begin(): Promise<void> {
    if (isConfirmationPending.value) {
      return flow.fail('文件已生成，完成确认尚未保存。点击重试完成确认，不会重新回填。');
    }
    if (hasBegun) return flow.runState.value === 'idle' ? startAiJobRestore() : undefined;
    hasBegun = true;
    takeFromJob();
    if (job().status !== 'restore_failed') return startAiJobRestore();
    flow.fail('本轮还原尚未确认。已生成的文件会保留；请先核对还原目录，再点击“返回重试”。');
  }

  function takeFromJob(): void {
    const { inputPath, inputPaths, mappingPath } = pendingRestore ?? {};
    const returned = inputPaths?.length ? inputPaths : inputPath ? [inputPath] : undefined;
    flow.inputPaths.value = returned ?? job().sourceRequest?.paths ?? [];
    // Only a round has a table of its own. For a standalone restore the user confirms the one that is proposed.
    flow.isBound.value = !isStandalone;
    if (!isStandalone) flow.mappingPath.value = mappingPath ?? '';
    else if (flow.inputPaths.value.length > 0) void flow.goToTables();
  }

  async function startAiJobRestore(): Promise<void> {
    if (isStandalone) return;
    if (flow.inputPaths.value.length > 0 && flow.mappingPath.value) return runRestore();
    flow.fail('本次 AI 返回稿或对应假名表未绑定，无法自动回填。');
    reports.failed(round);
  }

  async function runRestore(): Promise<void> {
    if (flow.isBusy.value) return;
    await flow.runRestore();
    if (flow.runState.value === 'success') reportRestored(flow.result.value?.stats.total_replacements);
    else if (flow.runState.value !== 'idle') reports.failed(round);
  }

  function reportRestored(replacementCount = 0): void {
    const result = flow.result.value;
    const residualTokenCount = result ? unrestoredCount(result) : 0;
    const notice = result
      ? [unrestoredNotice, uncheckedNotice, removedContentNotice].map((of) => of(result)).join('') +
        (hasOthersTokens(result) ? OTHERS_BY_HAND : '')
      : '';
    // The panel shows which document it is about, and is gone when this is read.
    const name = result && 'outputPath' in result ? `《${baseName(result.outputPath)}》` : '';
    reports.restored({
      ...round,
      replacementCount,
      residualTokenCount,
      ...(result && isUnchecked(result) && { isUnchecked: true }),
      ...(notice && { notice: name + notice }),
    });
  }

  async function retryAiJobRestore(): Promise<void> {
    if (isRetrying.value) return;
    isRetrying.value = true;
    await (isConfirmationPending.value ? confirmAgain() : restoreAgain()).catch(() => {
      flow.message.value = '重试未能完成，请检查协作服务后再次尝试；已有文件会保留。';
    });
    isRetrying.value = false;
  }

  async function confirmAgain(): Promise<void> {
    if (flow.result.value) return reportRestored(flow.result.value.stats.total_replacements);
    const answer = await pelno().aiCollab.retryConfirmation(round);
    if (answer.success) reportRestored(answer.job.completion?.replacementCount);
    else flow.message.value = answer.error || '完成确认未能保存，请重试';
  }

  async function restoreAgain(): Promise<void> {
    const answer = await pelno().aiCollab.retryRestore(round);
    if (!answer.success) {
      flow.message.value = answer.error || '无法重试本次回填';
      return;
    }
    flow.goTo(flow.inputPaths.value.length > 0 ? 2 : 1);
    await startAiJobRestore();
  }

  async function chooseAnotherRestoreFolder(): Promise<void> {
    const answer = await pelno()
      .aiCollab.changeRestoreDirectory({ jobId })
      .catch(() => null);
    if (answer?.success) flow.message.value = '本次还原目录已更新，点击返回重试继续。';
    else if (!answer) flow.message.value = '保存目录未能更新，请检查目录权限后重试。';
    else if (!answer.canceled) flow.message.value = answer.error || '保存目录未能更新';
  }

  return {
    isRetrying,
    isConfirmationPending,
    begin,
    runRestore,
    retryAiJobRestore,
    chooseAnotherRestoreFolder,
  };
}
