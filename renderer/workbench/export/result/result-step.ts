import { defineStore } from 'pinia';
import { nextTick, ref, shallowRef } from 'vue';
import { pelno } from '#renderer/shell/back-end.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { useEntityScope } from '#renderer/workbench/detection/entity-scope.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { ENTITY_TYPE_CHOICES } from '#renderer/workbench/documents/entity-choices.ts';
import { showFlowNotice, showToast } from '#renderer/workbench/documents/notices.ts';
import { useSession } from '#renderer/workbench/documents/session.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { workspaceErrorMessage } from '#renderer/workbench/review-file/messages.ts';
import { useSaving } from '#renderer/workbench/review-file/saving.ts';
import { useSnapshot } from '#renderer/workbench/review-file/snapshot.ts';
import { type ManualDraftOutcome, manualDraftOutcomeTitle } from './draft-outcome.ts';
import {
  type ExportResult,
  headlineOf,
  MANIFEST_ID,
  openPointsOf,
  type ResultDialogProps,
} from './export-result.ts';
import { confirmDrafts, openDraftsOf, saveReviewThenDrafts, unconfirmedDraftsOf } from './manual-drafts.ts';

/** The result on screen, and what follows it: the review is saved, ended, or taken up again. */
export const useExportResult = defineStore('export-result', () => {
  const documents = useDocuments();
  const session = useSession();
  const workspace = useWorkspaceStore();
  const activeReview = useActiveReview();
  const reviewFile = useSaving();
  const snapshot = useSnapshot();
  const scope = useEntityScope();

  const result = shallowRef<ExportResult | null>(null);
  const reviewFileActionRequired = ref(false);
  const saving = ref<ResultDialogProps['saving']>(null);

  /** A review ends only when no document of it is left over. */
  const isAllExported = () =>
    result.value?.failedItems.length === 0 &&
    new Set(result.value.items.map(({ id }) => id)).size === documents.batchItems.length;
  const isClean = () =>
    result.value !== null && headlineOf(result.value, documents.isBatch).tone === 'success';

  async function whileSaving(
    what: NonNullable<typeof saving.value>,
    save: () => Promise<void>,
  ): Promise<void> {
    if (saving.value) return;
    saving.value = what;
    try {
      await save();
    } finally {
      saving.value = null;
    }
  }

  async function show(shown: ExportResult): Promise<void> {
    result.value = shown;
    reviewFileActionRequired.value = isAllExported() ? !workspace.filePath : shown.failedItems.length > 0;
    if (!isAllExported() || !workspace.filePath) return;
    await whileSaving('review-file', async () => {
      const isSaved = await reviewFile.saveReviewFile({ notifySuccess: false });
      if (isSaved) showFlowNotice('审查文件和项目口径已自动更新');
      else showFlowNotice('导出成功，但审查文件更新失败', 'warning');
      reviewFileActionRequired.value = !isSaved;
    });
  }

  async function returnToReview(): Promise<void> {
    const failures = result.value?.failedItems ?? [];
    result.value = null;
    const failure =
      failures.find(({ markdownReviewTargets }) => markdownReviewTargets?.length) ?? failures[0];
    const item = documents.findItemById(failure?.id ?? null);
    if (!item) return;
    if (item !== documents.activeBatchItem) await activeReview.showDocument(item);
    const targets = failure.markdownReviewTargets ?? [];
    if (targets.length === 0) return;
    await nextTick();
    const text = (await activeReview.view?.focusMarkdownReviewTargets(targets))
      ? `已标出 ${targets.length} 处需要重新确认的审查结果`
      : `有 ${targets.length} 处审查结果需要重新确认，请在审查页修正后再导出`;
    showToast(text, 'warning');
  }

  async function finish(): Promise<void> {
    if (!isAllExported()) return returnToReview();
    if (!(await reviewFile.discardRecoveryForExit())) {
      showFlowNotice(workspaceErrorMessage('discard', workspace.lastError?.code), 'warning');
    }
    await session.resetToHome();
  }

  /** With something left to check, the review stays. */
  const close = () => (isClean() ? whileSaving('leaving', finish) : returnToReview());
  /** The dialog says what goes then, and is the question: nobody is asked once more. */
  const skipReviewFile = () => whileSaving('leaving', finish);

  const saveReviewFileAfterExport = () =>
    whileSaving('review-file', async () => {
      if (!(await reviewFile.saveReviewFile({ notifySuccess: false, saveAs: Boolean(workspace.filePath) })))
        return;
      showFlowNotice('审查文件已保存，可再次打开或沿用本次审查规则');
      await finish();
    });

  /** Into a file of its own beside the draft, unless it has one already. */
  async function saveReviewBeside(draftPath: string): Promise<ManualDraftOutcome['workspace']> {
    if (!(await snapshot.buildActiveWorkspaceSnapshot())) return { status: 'failed' };
    const { filePath, isDirty } = workspace;
    if (filePath && !isDirty) return { status: 'saved' };
    const ownPath = `${draftPath.replace(/\.md$/i, '')}_审查进度_${crypto.randomUUID().slice(0, 8)}.qav`;
    if (await (filePath ? workspace.save() : workspace.saveTo(ownPath))) {
      void workspace.listRecent();
      return { status: 'saved' };
    }
    const code = workspace.lastError?.code;
    if (!code) return { status: 'cancelled' };
    const status = code === 'WORKSPACE_SAVE_UNCONFIRMED' ? 'unknown' : 'failed';
    return { status, message: workspaceErrorMessage('save', code) };
  }

  async function exportDrafts(): Promise<void> {
    const shown = result.value;
    if (!shown || saving.value) return;
    const unconfirmed = unconfirmedDraftsOf(shown);
    const drafts = unconfirmed.length > 0 ? unconfirmed : openDraftsOf(shown);
    if (drafts.length === 0) return;
    if (unconfirmed.length === 0 && !(await confirmDrafts(drafts, documents.isBatch))) return;
    await whileSaving('drafts', async () => {
      const outcome = await saveReviewThenDrafts(
        drafts,
        shown.manualDraftOutcome,
        () => saveReviewBeside(drafts[0].markdownDraft.outputPath),
        (manualDraftOutcome) => {
          if (result.value) result.value = { ...result.value, manualDraftOutcome };
        },
      );
      if (!result.value) return;
      reviewFileActionRequired.value &&= outcome.workspace.status !== 'saved';
      const isDone = openDraftsOf(result.value).length === 0;
      showToast(manualDraftOutcomeTitle(outcome), isDone ? 'success' : 'warning');
    });
  }

  async function openExportFolder(): Promise<void> {
    if (!result.value) return;
    const answer = await pelno()
      .desensitization.openOutputDir(result.value.outputDir)
      .catch(() => null);
    if (!answer?.success) showToast('未能打开目录，请在文件管理器中查看导出位置', 'warning');
    else if (!reviewFileActionRequired.value && isClean()) await close();
  }

  function searchedTypesOf(exported: readonly { id: string }[]): string[] {
    const written = new Set(exported.map(({ id }) => id));
    const items = documents.batchItems.filter(({ id }) => written.has(id));
    const searched = new Set(items.flatMap(scope.searchedTypesOf));
    return ENTITY_TYPE_CHOICES.filter(({ id }) => searched.has(id)).map(({ label }) => label);
  }

  const writeReport = () =>
    whileSaving('report', async () => {
      if (!result.value) return;
      const { items, failedItems, outputDir, names } = result.value;
      const results = [
        ...items.map((item) => ({
          ...item.report,
          fileName: item.fileName,
          openPoints: openPointsOf(item),
          outputPaths: [item.outputPath, ...(item.copyPaths ?? [])],
          // Unknown for a review that was saved and opened again.
          recognitionTime: documents.findItemById(item.id)?.recognitionMs || undefined,
        })),
        ...failedItems
          .filter(({ id }) => id !== MANIFEST_ID)
          .map(({ fileName }) => ({ fileName, success: false })),
      ].map((file) => ({ ...file, fileName: names?.pathOf(file.fileName) ?? file.fileName }));
      const answer = await pelno()
        .desensitization.generateReports({ results, outputDir, enabledRules: searchedTypesOf(items) })
        .catch(() => null);
      if (answer?.success) showToast('脱敏报告已保存到导出目录');
      else showToast('脱敏报告未能生成，请检查导出目录后重试', 'error');
    });

  session.onReset(() => {
    result.value = null;
  });

  return {
    result,
    reviewFileActionRequired,
    saving,
    show,
    close,
    returnToReview,
    skipReviewFile,
    saveReviewFileAfterExport,
    openExportFolder,
    writeReport,
    exportDrafts,
  };
});
