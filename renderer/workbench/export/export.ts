// From the export button to the result. One document and a batch differ in what is asked beforehand; what is
// confirmed is then frozen as a plan, and written in the same way.

import { defineStore } from 'pinia';
import { computed, nextTick, ref, shallowRef, watch } from 'vue';
import { type ExportOptionsSelection, leavingModeOf } from '#renderer/review/components/export-options.ts';
import { warnBeforeClose } from '#renderer/shell/close-guard.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { nextPaint } from '#renderer/shell/yield-to-page.ts';
import { isAbortError } from '#shared/abort-error.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { codeOf, messageOf } from '#shared/errors.ts';
import { type BatchItem, isSpreadsheet } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { exportModeFlags, exportModeFromDraft } from '../documents/export-modes.ts';
import { showToast } from '../documents/notices.ts';
import { usePasswordGate } from '../documents/password-gate.ts';
import { useSession } from '../documents/session.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { useAiJob } from '../job/ai-job.ts';
import { setExcelOutputFormat } from '../kinds/tables/output-format.ts';
import { chooseExportMode, setPseudonymTableName } from '../unified/document-settings.ts';
import { useFormerCopies } from './hand-over/former-copies.ts';
import { failAiCollabJob } from './hand-over/job-reports.ts';
import { prepareBatch, prepareForAssistant } from './prepare/batch-preparation.ts';
import { confirmedOf, sharedTokensOf } from './prepare/confirmed-documents.ts';
import { useExportResult } from './result/result-step.ts';
import { useBatchSettings } from './settings/batch-settings.ts';
import { settleClashingTokens } from './settings/clashing-tokens.ts';
import {
  confirmChangedOriginals,
  confirmSharedTokens,
  confirmUncheckedParts,
  confirmUncheckedSeals,
  confirmUnexaminedDocuments,
  confirmUnlocated,
  confirmUnrecognizedImages,
} from './settings/questions.ts';
import { useReadableTexts } from './settings/readable-texts.ts';
import { exportStateFromChoice, versionsOf } from './settings/versions.ts';
import { confirmShownFormulas } from './tables/formula-question.ts';
import { preparationFailureText } from './write/export-failure.ts';
import { useExportProgress } from './write/export-progress.ts';
import { exportTo, NO_PROJECT_TABLE } from './write/export-run.ts';
import { partyFreeNamesOf } from './write/hidden-parties.ts';
import { findNamesInPaths } from './write/names-in-paths.ts';
import { askedLater, chooseOutputDir, chooseSavePath, type OutputTarget } from './write/output-target.ts';
import { type Stage, useExportPreparation } from './write/preparation.ts';
import { useUnconfirmedWrite } from './write/unconfirmed-write.ts';
import type { ConfirmedDocument } from './write/write-documents.ts';

const PREVIEW_NOTICE_MS = 8000;
const RESULT_UNCLEAR = '批量导出结果尚未全部确认，请核对输出目录和结果列表；已生成的文件保留。';

/** A shorter search goes unnoticed. */
const NOTICEABLE_MS = 300;

export const useExport = defineStore('workbench-export', () => {
  const documents = useDocuments();
  const session = useSession();
  const activeReview = useActiveReview();
  const passwordGate = usePasswordGate();
  const batch = useBatchSettings();
  const readableTexts = useReadableTexts();
  const preparation = useExportPreparation();
  const progress = useExportProgress();
  const unconfirmed = useUnconfirmedWrite();
  const resultStep = useExportResult();
  const aiJob = useAiJob();

  /** The document whose export options are on screen. */
  const optionsItem = shallowRef<BatchItem | null>(null);
  /** Confirmed already when the preview of the pseudonyms came in between. */
  const earlierChoice = shallowRef<ExportOptionsSelection | null>(null);
  const asking = ref(false);
  const searching = ref(false);
  const savingSingle = ref(false);
  const running = computed(() => savingSingle.value || preparation.stageText !== '' || progress.exportBusy);
  watch(running, (isRunning) => (session.isExporting = isRunning), { flush: 'sync' });

  function mayBegin(): boolean {
    if (running.value || optionsItem.value || batch.open || resultStep.result) return false;
    if (!unconfirmed.unconfirmedApply) return true;
    showToast('上一笔文件写入结果尚未确认，请先核对，勿重复导出', 'warning');
    return false;
  }

  async function mayLeaveAsIs(): Promise<boolean> {
    // Nobody is there to answer.
    if (aiJob.aiAutomationRunning) return true;
    asking.value = true;
    try {
      const items = documents.batchItems;
      return (
        // Before an assistant gets anything, one question names all of it.
        (aiJob.aiHandOffPending ||
          ((await confirmUnexaminedDocuments(items)) && (await confirmUncheckedSeals(items)))) &&
        (await confirmChangedOriginals(items))
      );
    } finally {
      asking.value = false;
    }
  }

  async function beginBatch(): Promise<void> {
    if (!(await mayLeaveAsIs())) return;
    // What an outside assistant asked for leaves as it was asked for.
    if (aiJob.aiHandOffPending) await runBatchExport();
    else batch.openBatchExportDialog();
  }

  /** For one document, which needs no list of stages: the button says that it works. */
  const onButton: Stage = async (_text, waitsFor, step) => {
    const pressed = document.activeElement as HTMLElement | null;
    const timer = setTimeout(() => (searching.value = waitsFor === 'work'), NOTICEABLE_MS);
    try {
      return await step();
    } finally {
      clearTimeout(timer);
      if (searching.value) {
        searching.value = false;
        await nextTick();
        // A disabled button loses the focus, and the next dialog would have none to give back.
        if (document.activeElement === document.body) pressed?.focus();
      }
    }
  };

  async function requestExport(): Promise<void> {
    await activeReview.settled();
    if (asking.value || !mayBegin()) return;
    if (documents.isBatch) return beginBatch();
    const item = documents.activeBatchItem;
    if (!item || !activeReview.view) return showToast('审查界面尚未就绪，请稍后再导出', 'warning');
    if (item.detectStatus !== 'ready') return showToast('识别检查仍在进行，请完成后再导出', 'info');
    asking.value = true;
    try {
      activeReview.syncActiveReviewIntoItem();
      const mayGoOn =
        (await confirmChangedOriginals([item])) &&
        (await readableTexts.settleReadableTexts(onButton, [item], true));
      if (mayGoOn) await activeReview.view?.triggerConfirm();
    } catch (error) {
      showToast(preparationFailureText(error), 'error');
    } finally {
      asking.value = false;
    }
  }

  /**
   * The view has done its own checks. What nobody has examined is asked only now: the search for missed texts knows more of
   * it, and a view that had to show its preview first would have it asked twice.
   */
  async function completeReview(): Promise<void> {
    activeReview.syncActiveReviewIntoItem();
    const item = documents.activeBatchItem;
    const mayGoOn =
      documents.isBatch ||
      !item ||
      ((await confirmUnrecognizedImages([item])) && (await confirmUncheckedParts(item)));
    if (mayGoOn) await onReviewComplete();
  }

  /** What a view reports is in its draft too, and the draft is what is exported. */
  async function onReviewComplete(): Promise<void> {
    if (!mayBegin()) return;
    activeReview.syncActiveReviewIntoItem();
    if (documents.isBatch) await beginBatch();
    else optionsItem.value = documents.activeBatchItem;
  }

  async function confirmExportOptions(choice: ExportOptionsSelection): Promise<void> {
    const item = optionsItem.value;
    if (!item) return;
    optionsItem.value = null;
    const mode = leavingModeOf(item.fileKind, choice);
    const hasPseudonyms = exportModeFlags(mode).pseudonym;
    if (hasPseudonyms && mode !== exportModeFromDraft(item.reviewDraft)) {
      earlierChoice.value = choice;
      setPseudonymTableName(item, choice.pseudonymTableName);
      chooseExportMode(item, mode);
      activeReview.view?.setPreviewMode(true);
      // Whoever misses it takes the preview for the end of the export.
      return showToast('已生成假名预览，请核对后再次导出', 'info', undefined, PREVIEW_NOTICE_MS);
    }
    earlierChoice.value = null;
    savingSingle.value = true;
    try {
      await nextPaint();
      if (hasPseudonyms) setPseudonymTableName(item, choice.pseudonymTableName);
      if (isSpreadsheet(item)) {
        setExcelOutputFormat(item, choice.tableOutput);
        if (!(await confirmShownFormulas(item))) return;
      }
      if (hasPseudonyms && !(await settleClashingTokens([item], true))) return;
      const versions = versionsOf(item, choice);
      const confirmed = await Promise.all(versions.map((version) => confirmedOf(item, version)));
      // All versions of a page lack the same places, and a text lacks none.
      if (!(await confirmUnlocated(confirmed.slice(0, 1)))) return;
      if (!(await confirmSharedTokens(sharedTokensOf(confirmed)))) return;
      if (hasPseudonyms && !(await passwordGate.requireProtectionPassword())) return;
      const target = await chooseSingleTarget(confirmed);
      // The system's dialog does not keep the document from being closed.
      if (!target || !documents.batchItems.includes(item)) return;
      const { items } = await exportTo(target, confirmed);
      void useFormerCopies().tellOfTheRest();
      if (items.length > 0 && item.fileKind !== 'markdown' && item.fileKind !== 'excel') {
        // A note beside the profiles, which is kept of these kinds alone. No export waits for it.
        useProfilesStore()
          .recordSuccessfulExport(item.fileKind, exportStateFromChoice(item, choice))
          .catch(() => {});
      }
    } catch (error) {
      showToast(preparationFailureText(error), 'error');
    } finally {
      savingSingle.value = false;
    }
  }

  async function runBatchExport(): Promise<void> {
    const job = aiJob.aiHandOffPending ? aiJob.aiCollabJob : null;
    if (running.value || (batch.selection.length === 0 && !job)) return;
    await exportBatch(job);
    void useFormerCopies().tellOfTheRest();
  }

  async function exportBatch(job: AiCollabJobView | null): Promise<void> {
    /** The assistant would wait for ever. */
    async function fail(text: string): Promise<void> {
      showToast(text, 'error');
      if (job) await failAiCollabJob(aiJob.aiCollabJob, 'EXPORT_FAILED');
    }
    const prepared = await preparation
      .prepare(job ? prepareForAssistant : prepareBatch)
      .catch(async (error) => {
        if (!isAbortError(error)) await fail(`批量导出准备失败：${preparationFailureText(error)}`);
      });
    if (!prepared) return;
    batch.close();
    await exportTo(prepared.target, prepared.confirmed, prepared.release).catch((error) => {
      const text = codeOf(error) === NO_PROJECT_TABLE ? messageOf(error) : RESULT_UNCLEAR;
      const reason =
        job && codeOf(error) !== NO_PROJECT_TABLE ? ` 原因：${messageOf(error).slice(0, 180)}` : '';
      return fail(`批量导出失败: ${text}${reason}`);
    });
  }

  function stopPreparation(): void {
    preparation.endExportPreparation();
    batch.close();
    showToast('已结束导出准备，返回批量审查', 'warning');
  }

  warnBeforeClose(() => (progress.exportBusy ? '导出尚未完成，现在退出会中断导出。' : ''));

  session.onReset(() => {
    optionsItem.value = null;
    earlierChoice.value = null;
    preparation.endExportPreparation();
    progress.cancelExport();
  });

  return {
    running,
    searching,
    optionsItem,
    earlierChoice,
    requestExport,
    completeReview,
    onReviewComplete,
    confirmExportOptions,
    runBatchExport,
    stopPreparation,
  };
});

/** Versions of one document go into a folder. The copy of a text goes beside it, under the name chosen for it. */
async function chooseSingleTarget(confirmed: readonly ConfirmedDocument[]): Promise<OutputTarget | null> {
  const [{ item, plan, suffix, copy }] = confirmed;
  const names = partyFreeNamesOf(confirmed, [item], await findNamesInPaths([item]));
  if ('formats' in plan) return plan.formats.length > 1 ? chooseOutputDir(names) : askedLater(names);
  if (copy || (suffix && confirmed.length > 1)) return chooseOutputDir(names);
  return chooseSavePath(item, names, suffix);
}
