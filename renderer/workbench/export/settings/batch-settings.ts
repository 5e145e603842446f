/*
 * Holds the state of the batch export dialog and writes the choices made there straight to the
 * documents, without a draft that could be canceled. Opening it selects the ready documents, fills
 * in their pseudonyms and then records the review of each; checkSelection later compares the
 * documents with those records. The table and the summary are derived from the selection. Setters
 * look a document up by id in that selection, so an id that isn't in it changes nothing. Closing
 * drops the selection and the records, while a reset of the session also clears the name of the
 * shared table.
 */
import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { baseNameOf } from '#renderer/workbench/documents/document-names.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { exportModeFromDraft } from '#renderer/workbench/documents/export-modes.ts';
import { showToast } from '#renderer/workbench/documents/notices.ts';
import { useSession } from '#renderer/workbench/documents/session.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import type { ModeScope } from '#renderer/workbench/kinds/document-kind.ts';
import { DOCUMENT_KINDS, kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import { isSameReview, type Review, reviewOf } from '#renderer/workbench/kinds/export/export-plan.ts';
import { setExcelOutputFormat } from '#renderer/workbench/kinds/tables/output-format.ts';
import {
  chooseExportMode,
  materializeBatchPseudonyms,
  setPseudonymTableName,
} from '#renderer/workbench/unified/document-settings.ts';
import type { ExportMode } from '#shared/profiles/desensitization-profile.ts';
import type { TableExportFormat } from '#shared/tables/table-format.ts';
import type { FolderOrganization } from '../write/output-names.ts';
import {
  batchExportRowOf,
  batchExportSummary,
  hasSelectivePseudonymReady,
  scopedModeLabel,
} from './batch-rows.ts';

/** Where the ticks that changed no longer fit on the screen. */
const MANY_DOCUMENTS = 20;

const modeLabelOf = (item: BatchItem) => batchExportRowOf(item).modeLabel;

/** The batch export dialog: which documents leave, and how. */
export const useBatchSettings = defineStore('export-batch-settings', () => {
  const documents = useDocuments();
  const activeReview = useActiveReview();

  const open = ref(false);
  const selectiveNotReadyOpen = ref(false);
  // Shallow, so a change is noticed when a new array is assigned, not when this one is altered in
  // place.
  const selection = shallowRef<readonly BatchItem[]>([]);
  const folderOrganization = ref<FolderOrganization>('tree');
  /** Of the one table that all documents share in unified mode. */
  const unifiedPseudonymTableName = ref('');
  // What the user was last shown, by item object. Not reactive, as it serves checkSelection alone.
  let reviews = new Map<BatchItem, Review>();

  const rows = computed(() => selection.value.map(batchExportRowOf));
  const summary = computed(() => batchExportSummary(documents.batchItems, selection.value));
  const selected = (id: string) => selection.value.find((item) => item.id === id);

  function takeReviews(): void {
    reviews = new Map(selection.value.map((item) => [item, reviewOf(item)]));
  }

  function openBatchExportDialog(): void {
    // Has to come before the filter and the records below, which read the items and not the open
    // review.
    activeReview.syncActiveReviewIntoItem();
    const ready = documents.batchItems.filter((item) => item.detectStatus === 'ready' && item.reviewDraft);
    if (ready.length === 0) {
      showToast('文档仍在识别中，请稍后再导出', 'warning');
      return;
    }
    // Must run before takeReviews. Otherwise entries that are filled in here could look like an
    // edit made after the dialog opened.
    materializeBatchPseudonyms(ready);
    selection.value = ready;
    const project = useProjectModeStore();
    // A name that is already there is kept. Otherwise the project's own name is used, or one is
    // built: a first document with the base name 合同 among 12 gives “合同等12份文档批量脱敏_统一假名表”.
    if (project.isUnifiedMode && !unifiedPseudonymTableName.value.trim())
      unifiedPseudonymTableName.value =
        project.tableName ||
        `${baseNameOf(ready[0].file.name) || '文档'}等${ready.length}份文档批量脱敏_统一假名表`;
    takeReviews();
    open.value = true;
  }

  /** False, with a word to the user, when the documents are no longer what the dialog showed. */
  function checkSelection(): boolean {
    activeReview.syncActiveReviewIntoItem();
    if (selection.value.some((item) => item.detectStatus !== 'ready' || !documents.findItemById(item.id))) {
      showToast('导出范围中的文档状态已变化，请返回审查后重新打开导出设置', 'warning');
      return false;
    }
    // The record exists for each selected item, because opening takes the records after setting
    // the selection and removeFromExport can only narrow it. Code that adds items must call
    // takeReviews too.
    if (selection.value.every((item) => isSameReview(item, reviews.get(item)!))) return true;
    // Recorded anew before answering false, so the user is stopped once for a change and the next
    // confirmation passes if nothing else has changed.
    takeReviews();
    showToast('审查内容已更新，请核对新的导出范围后再次确认', 'warning');
    return false;
  }

  function setModes(items: readonly BatchItem[], mode: ExportMode): void {
    for (const item of items) chooseExportMode(item, mode);
    // Runs over the whole selection, not just the items given, and after all of them have their
    // new mode.
    materializeBatchPseudonyms(selection.value);
  }

  function setExportModeFromDialog({ id, mode }: { id: string; mode: ExportMode }): void {
    const item = selected(id);
    if (item) setModes([item], mode);
  }

  async function applyExportModeToScope({
    scope,
    mode,
  }: {
    scope: ModeScope;
    mode: ExportMode;
  }): Promise<void> {
    const candidates = selection.value.filter(({ fileKind }) => DOCUMENT_KINDS[fileKind].modeScope === scope);
    // Of five candidates with two not set up and one already mixed, three are kept, the question
    // names the two that change, and the toast reports two skipped.
    const kept = mode === 'selective_pseudonym' ? candidates.filter(hasSelectivePseudonymReady) : candidates;
    const changing = kept.filter((item) => exportModeFromDraft(item.reviewDraft) !== mode);
    // Without a document that would change no question is asked, yet the toast about skipped ones
    // can still appear.
    if (changing.length > 0 && !(await confirmModeChange(changing, scopedModeLabel(mode, scope)))) return;
    setModes(kept, mode);
    const skipped = candidates.length - kept.length;
    if (skipped > 0) showToast(`已跳过 ${skipped} 份未设置混合脱敏的文档`, 'warning');
  }

  function setPseudonymTableNameFromDialog({ id, name }: { id: string; name: string }): void {
    const item = selected(id);
    if (item) setPseudonymTableName(item, name);
  }

  function setRetainSourceWatermarks({ id, retain }: { id: string; retain: boolean }): void {
    const item = selected(id);
    if (!item) return;
    item.retainSourceWatermarks = retain;
    // The line above writes to the item directly, so the change has to be reported here.
    documents.markChanged(item);
  }

  function setExcelFormatFromDialog({ id, format }: { id: string; format: TableExportFormat }): void {
    const item = selected(id);
    if (item) setExcelOutputFormat(item, format);
  }

  /** Answers how many it has changed. */
  function setMarkdownOf(items: readonly BatchItem[], isWanted: boolean): number {
    // Counted before the loop, since choosing alters what isChosen answers. A kind without the
    // Markdown choice gives undefined, which equals neither true nor false, so it isn't counted.
    const changing = items.filter((item) => kindOf(item).asMarkdown?.isChosen(item) === !isWanted);
    for (const item of items) kindOf(item).asMarkdown?.choose(item, isWanted);
    return changing.length;
  }

  function setExportMarkdownFromDialog({
    id,
    exportMarkdown,
  }: {
    id: string;
    exportMarkdown: boolean;
  }): void {
    setMarkdownOf(
      selection.value.filter((item) => item.id === id),
      exportMarkdown,
    );
  }

  function setExportMarkdownForAll(isWanted: boolean): void {
    const count = setMarkdownOf(selection.value, isWanted);
    // A change of 19 documents stays silent, one of 20 shows the toast.
    if (count >= MANY_DOCUMENTS) showToast(`已更新 ${count} 份文档，正在后台保存附加 Markdown 设置`);
  }

  function removeFromExport(id: string): void {
    // The document stays in the batch, and the summary then lists it under “未选择”. Its record may
    // remain, because checkSelection goes through the selection.
    selection.value = selection.value.filter((item) => item.id !== id);
  }

  // The folder organization and the name of the shared table outlive this, so reopening the dialog
  // shows them again.
  function close(): void {
    open.value = false;
    selection.value = [];
    reviews.clear();
  }

  useSession().onReset(() => {
    close();
    unifiedPseudonymTableName.value = '';
  });

  return {
    open,
    selectiveNotReadyOpen,
    selection,
    folderOrganization,
    unifiedPseudonymTableName,
    rows,
    summary,
    openBatchExportDialog,
    checkSelection,
    setExportModeFromDialog,
    applyExportModeToScope,
    setPseudonymTableNameFromDialog,
    setRetainSourceWatermarks,
    setExcelFormatFromDialog,
    setExportMarkdownFromDialog,
    setExportMarkdownForAll,
    removeFromExport,
    close,
  };
});

/**
 * Must be asked before the modes are set, because the old labels are read from the items as they
 * stand.
 */
async function confirmModeChange(changing: readonly BatchItem[], label: string): Promise<boolean> {
  const [first] = changing;
  const answer = await useConfirmStore().open({
    title: '确认批量修改脱敏方式',
    description:
      changing.length === 1
        ? `当前文档“${first.file.name}”已被您手动设置为“${modeLabelOf(first)}”模式，您是否确认要改为“${label}”模式？`
        : `以下 ${changing.length} 份文档已被设置为其他脱敏方式，您是否确认要统一改为“${label}”模式？`,
    details: changing.map((item) => ({
      label: item.file.name,
      value: `${modeLabelOf(item)} → ${label}`,
      kind: 'fileTransition',
    })),
    confirmText: '确认修改',
    cancelText: '取消',
    icon: 'warning',
  });
  // Anything but a plain true counts as a refusal, and applyExportModeToScope then leaves the
  // documents untouched.
  return answer === true;
}
