// What the view of a spreadsheet is told of its recognition, and what its requests to the workbench do.
import { defineStore } from 'pinia';
import { pelno } from '#renderer/shell/back-end.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { reopenRecognition } from '#renderer/views/sheet-review/draft/recognition-updates.ts';
import type { ExcelReviewDocument } from '#renderer/views/sheet-review/sheet-review-contract.ts';
import { ENTITY_TYPE_OPTIONS } from '#shared/entities/entity-type.ts';
import { useDetectionQueue } from '../detection/queue.ts';
import { type BatchItem, isBeingDetected, sheetDraftOf } from '../documents/batch-item.ts';
import { showToast } from '../documents/notices.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { useReviewFileDialogs } from '../review-file/dialogs.ts';
import { useSaving } from '../review-file/saving.ts';

export const useTableHosting = defineStore('workbench-table-hosting', () => {
  const queue = useDetectionQueue();
  const review = useActiveReview();
  const saving = useSaving();
  const reviewFiles = useReviewFileDialogs();
  const workspace = useWorkspaceStore();

  function addEntityTypes(item: BatchItem, types: readonly string[]): void {
    if (isBeingDetected(item)) return void showToast('请等待当前识别完成后再添加类型', 'info');
    review.editSheet(item, (draft) => ({
      ...reopenRecognition(draft),
      enabledTypes: [...new Set([...draft.enabledTypes, ...types])],
    }));
    void queue.enqueue([item]);
  }

  /** The run ends by itself, with what it has found and a checkpoint to go on from. */
  async function stopRecognition({ excelDocument }: BatchItem): Promise<void> {
    const answer = await pelno()
      .excel.cancelDetection({ sessionId: excelDocument?.sessionId })
      .catch(() => null);
    if (!answer?.success) showToast('暂时无法停止识别，请稍后重试', 'warning');
  }

  function takeRecovered(item: BatchItem, session: ExcelReviewDocument): void {
    // The original was chosen anew because the old reference no longer reaches it.
    if (session.sourceRef.id !== item.excelDocument?.sourceRef.id)
      item.file = { ...item.file, sourceRef: session.sourceRef };
    item.excelDocument = session;
  }

  async function saveAndReopen(): Promise<void> {
    if ((await saving.saveReviewFile()) && workspace.filePath)
      await reviewFiles.openRecentReviewFile(workspace.filePath);
  }

  function viewProps(item: BatchItem) {
    const enabled = sheetDraftOf(item)?.enabledTypes ?? [];
    return {
      addTypeOptions: ENTITY_TYPE_OPTIONS.flatMap(({ value, label }) =>
        enabled.includes(value) ? [] : { id: value, label },
      ),
      addTypeLoading: isBeingDetected(item),
    };
  }

  function viewListeners(item: BatchItem) {
    return {
      'add-entity-types': (types: string[]) => addEntityTypes(item, types),
      'retry-detection': () => queue.enqueue([item]),
      'table-recovered': (session: ExcelReviewDocument) => takeRecovered(item, session),
      'save-progress': (saveAs: boolean) => saving.saveReviewFile({ saveAs }),
      'reopen-progress': saveAndReopen,
    };
  }

  return { viewProps, viewListeners, stopRecognition };
});
