// A document that was reviewed as the wrong type is read again as the right one. What the user has decided stays.
import { defineStore } from 'pinia';
import { computed, nextTick, ref, shallowRef } from 'vue';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useFurtherRecognition } from '#renderer/workbench/detection/further-recognition.ts';
import { useDetectionQueue } from '#renderer/workbench/detection/queue.ts';
import { type BatchItem, NO_IMAGE_SCAN, type ReviewDraft } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { NOTHING_READ } from '#renderer/workbench/documents/page-reading.ts';
import { useSession } from '#renderer/workbench/documents/session.ts';
import { useExport } from '#renderer/workbench/export/export.ts';
import { kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import type { MaterialRouteKey } from '#shared/user-rules/rule-set.ts';
import { isDecidedEntity } from '#shared/workspace/finding-origin.ts';
import { routeLabel } from './route-options.ts';

export const useRouteChange = defineStore('workbench-route-change', () => {
  const documents = useDocuments();
  const further = useFurtherRecognition();
  const exporting = useExport();
  const queue = useDetectionQueue();

  /** Whose type is being chosen. */
  const item = shallowRef<BatchItem | null>(null);
  const chosenKey = ref<MaterialRouteKey>('general');

  function mayChange(candidate: BatchItem): boolean {
    const isSettled = candidate.detectStatus === 'ready' && !further.isRunning(candidate);
    return isSettled && kindOf(candidate).usualRoute !== null && !exporting.running;
  }
  const canBegin = computed(
    () => documents.reviewing && documents.activeBatchItem !== null && mayChange(documents.activeBatchItem),
  );

  function begin(): void {
    if (!canBegin.value || !documents.activeBatchItem) return;
    item.value = documents.activeBatchItem;
    chosenKey.value = item.value.selectedRouteKey;
  }

  function cancel(): void {
    item.value = null;
  }

  async function confirm(): Promise<void> {
    const changed = item.value;
    const key = chosenKey.value;
    cancel();
    if (!changed || key === changed.selectedRouteKey) return;
    const answer = await useConfirmStore().open({
      title: '切换文档类型将重新识别',
      description: '当前文档将按新类型重新识别；手动添加和删除的内容会保留。',
      confirmText: '确认切换',
      cancelText: '返回',
      variant: 'danger',
      icon: 'warning',
      details: [
        { label: '文档', value: changed.file.name },
        { label: '新类型', value: routeLabel(key) },
      ],
    });
    if (answer === true && documents.batchItems.includes(changed) && mayChange(changed))
      await readAgainAs(changed, key);
  }

  async function readAgainAs(changed: BatchItem, key: MaterialRouteKey): Promise<void> {
    // A view that is still there would put its findings back.
    if (changed === documents.activeBatchItem) documents.activeBatchDocId = null;
    await nextTick();
    const draft = changed.reviewDraft;
    Object.assign(changed, {
      selectedRouteKey: key,
      documentText: '',
      detectedEntities: [],
      canonicalDocument: null,
      originalBuffer: null,
      docxImageScan: NO_IMAGE_SCAN,
      ocrImageInfos: [],
      pages: NOTHING_READ,
      reviewDraft:
        draft &&
        ({
          ...draft,
          entities: draft.entities.filter(isDecidedEntity),
          // Pseudonyms go by the type, but for those that the user has typed.
          pseudonymEntries: draft.pseudonymEntries.filter(({ locked }) => locked),
        } as ReviewDraft),
    } satisfies Partial<BatchItem>);
    void queue.enqueue([changed]);
  }

  useSession().onReset(cancel);

  return { item, chosenKey, canBegin, begin, cancel, confirm };
});
