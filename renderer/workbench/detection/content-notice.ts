// Comments and pictures of a Word file are not masked like its text. The user hears of them once for each document,
// when it first stands on the screen with its result.
import { defineStore } from 'pinia';
import { shallowReactive, shallowRef, watch } from 'vue';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import type { BatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useSession } from '../documents/session.ts';
import { useFurtherRecognition } from './further-recognition.ts';
import { useDetectionQueue } from './queue.ts';

export const useContentNotice = defineStore('workbench-content-notice', () => {
  const documents = useDocuments();
  const confirm = useConfirmStore();
  const further = useFurtherRecognition();

  const untold = shallowReactive(new Set<BatchItem>());
  const shown = shallowRef<{ item: BatchItem; hasComments: boolean; hasImages: boolean } | null>(null);

  const hasUnreadPictures = ({ docxImageScan }: BatchItem) =>
    docxImageScan.count > 0 && !docxImageScan.recognized;

  function tell(item: BatchItem): void {
    untold.delete(item);
    const hasComments = (item.docxStructuredInput?.diagnostics.regionCounts.comment ?? 0) > 0;
    // For a single document the offer that follows says all about its pictures.
    const hasImages = documents.isBatch && hasUnreadPictures(item);
    if (hasComments || hasImages) shown.value = { item, hasComments, hasImages };
    else void offerPictureReading(item);
  }

  function acknowledge(): void {
    const item = shown.value?.item;
    shown.value = null;
    if (item) void offerPictureReading(item);
  }

  async function offerPictureReading(item: BatchItem): Promise<void> {
    if (documents.isBatch || !hasUnreadPictures(item)) return;
    const answer = await confirm.open({
      title: '尝试识别图片文字 Beta？',
      description: `检测到 ${item.docxImageScan.count} 张图片。为加快进入审查，Tavrin默认不自动识别图片文字。自动识别完成后仍建议人工核查；如有遗漏，可在文档工具栏开启“矩形补录”手动补录。`,
      confirmText: '尝试识别',
      cancelText: '暂不识别，进入审查',
      variant: 'warning',
      icon: 'warning',
    });
    if (answer === true && documents.findItemById(item.id) === item) await further.recognizeDocxImages(item);
  }

  useDetectionQueue().onDetected((item) => void untold.add(item));
  useSession().onRemove((items) => {
    for (const item of items) untold.delete(item);
    if (shown.value && items.includes(shown.value.item)) shown.value = null;
  });
  // A question that is open would be answered with "no" by the next one.
  watch(
    () => {
      const item = documents.activeBatchItem;
      return item && untold.has(item) && !confirm.active && !shown.value ? item : null;
    },
    (item) => item && tell(item),
  );

  return { shown, acknowledge };
});
