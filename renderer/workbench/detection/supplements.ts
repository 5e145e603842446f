// What a review view shows of recognition, and what its controls for recognition do.

import { defineStore } from 'pinia';
import { computed, shallowReactive } from 'vue';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { PdfReviewEvents } from '#renderer/review/pages/page-review-contract.ts';
import type { DocumentReviewProps } from '#renderer/views/document-review/review-contract.ts';
import { isRejectedEntity } from '#shared/workspace/finding-origin.ts';
import { type BatchItem, findingsDraftOf, isBeingDetected } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import {
  type ChoiceId,
  choicesPresent,
  ENTITY_TYPE_CHOICES,
  VISUAL_TYPE_IDS,
} from '../documents/entity-choices.ts';
import { useSession } from '../documents/session.ts';
import { textKindOf } from '../kinds/document-kinds.ts';
import { useEntityScope } from './entity-scope.ts';
import { useFurtherRecognition } from './further-recognition.ts';
import { usePageRechecks } from './page-rechecks.ts';
import { useDetectionQueue } from './queue.ts';

type SupplementProps = Pick<
  DocumentReviewProps,
  | 'recognition'
  | 'processingBannerText'
  | 'addTypeOptions'
  | 'addTypeLoading'
  | 'addTypeStatus'
  | 'docxImageOcr'
>;

const TEXT_TYPE_CHOICES = ENTITY_TYPE_CHOICES.filter(({ id }) => !VISUAL_TYPE_IDS.includes(id));

/** The props are asked for at every render, a list of findings is replaced far less often. */
const liveChoicesByList = new WeakMap<readonly ReviewEntity[], Set<ChoiceId>>();

function liveChoicesOf(entities: readonly ReviewEntity[] = []): Set<ChoiceId> {
  const choices =
    liveChoicesByList.get(entities) ?? choicesPresent(entities.filter((entity) => !isRejectedEntity(entity)));
  liveChoicesByList.set(entities, choices);
  return choices;
}

export const useSupplements = defineStore('workbench-supplements', () => {
  const documents = useDocuments();
  const queue = useDetectionQueue();
  const scope = useEntityScope();
  const further = useFurtherRecognition();
  const rechecks = usePageRechecks();

  /** Documents whose run ended before the user's eyes; the card says so until the user enters the review. */
  const justCompleted = shallowReactive(new Set<BatchItem>());
  /** Documents whose unfinished pages the user wants read once more. */
  const retried = shallowReactive(new Set<BatchItem>());
  queue.onDetected((item) => {
    retried.delete(item);
    if (item === documents.activeBatchItem) justCompleted.add(item);
  });
  useSession().onRemove((items) => {
    for (const item of items) {
      justCompleted.delete(item);
      retried.delete(item);
    }
  });

  /** Another document may be read before it. */
  function retry(item: BatchItem, scope: string): void {
    if (scope === 'failed-pages') retried.add(item);
    void queue.enqueue([item]);
    if (item.detectStatus === 'queued')
      item.streamMessage = scope === 'failed-pages' ? '等待重试未完成页' : '等待重试全部识别';
  }

  function viewProps(item: BatchItem): SupplementProps {
    const { count, status, recognized } = item.docxImageScan;
    const present = liveChoicesOf(findingsDraftOf(item)?.entities);
    const addTypeStatus = further.addTypeStatusOf(item);
    const kind = textKindOf(item);
    return {
      // A document whose run has failed is on screen only when it can still be reviewed.
      recognition:
        isBeingDetected(item) || justCompleted.has(item)
          ? kind.recognitionState(item, retried.has(item))
          : null,
      processingBannerText: status === 'running' ? '正在尝试识别图片文字' : item.streamMessage,
      addTypeOptions: (kind.findsVisualTypes ? ENTITY_TYPE_CHOICES : TEXT_TYPE_CHOICES).filter(
        ({ id }) => !present.has(id) || !scope.searchedTypesOf(item).includes(id),
      ),
      addTypeLoading: addTypeStatus?.kind === 'loading',
      addTypeStatus,
      ...(count > 0 && { docxImageOcr: { count, status, recognized } }),
      ...rechecks.sealPropsOf(item),
    };
  }

  function viewListeners(item: BatchItem) {
    return {
      'add-entity-types': (types: string[]) => further.addEntityTypes(item, types),
      'docx-image-ocr-action': () => further.recognizeDocxImages(item),
      'recognition-retry': ({ scope }: { scope: string }) => retry(item, scope),
      'pdf-ocr-control-action': () => queue.enqueue([item]),
      'seal-control-action': () => rechecks.runSealSupplement(item),
      'visual-check-start': (...[unclaimed]: PdfReviewEvents['visual-check-start']) =>
        rechecks.followVisualCheck(item, unclaimed),
      'rotation-redetect-request': (...[request]: PdfReviewEvents['rotation-redetect-request']) =>
        rechecks.redetectRotatedPages(item, request),
      'recognition-enter-review': () => void justCompleted.delete(item),
    };
  }

  return { busy: computed(() => further.busy), viewProps, viewListeners };
});
