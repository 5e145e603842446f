// The review of pages, with what only a PDF file has: several pages, each with or without a text of its own.
import { computed, shallowRef } from 'vue';
import type {
  PageReviewDraft,
  PageReviewEmit,
  PdfReviewEmit,
  PdfReviewProps,
} from '#renderer/review/pages/page-review-contract.ts';
import {
  type MetricsByPage,
  PDF_ZOOM,
  type PdfSurfaceHandle,
} from '#renderer/review/pages/surface-contract.ts';
import { usePageReview } from '#renderer/review/pages/use-page-review.ts';
import { usePageRemoval } from './page-deletion.ts';
import { usePageRotation } from './page-rotation.ts';
import { isSealCheckDeferred } from './run-display.ts';

export function usePdfReview(props: PdfReviewProps, emit: PdfReviewEmit) {
  const garbledPages = shallowRef<readonly number[]>([]);
  const redetections = shallowRef(0);
  const ocrRevision = computed(() =>
    [
      props.streamProcessedPages,
      props.streamTotalPages,
      props.streamKind,
      props.entityStreamActive,
      props.pdfOcrProgress?.recognizedCount,
      redetections.value,
    ].join(),
  );
  const review = usePageReview(props, emit as PageReviewEmit, {
    zoomBounds: PDF_ZOOM,
    ocrPages: (): readonly number[] => ocrPages.value,
    ocrRevision: () => ocrRevision.value,
    regionEvidence: () => props.regionSourceEvidence,
    amountSource: {
      buffer: () => props.pdfBuffer,
      watermarkHints: (pageNumber) =>
        props.watermarks?.pages.find((page) => page.pageNumber === pageNumber)?.texts ?? [],
    },
  });
  const { pages, pane, findings, masking } = review;
  const surface = computed(() => pane.surface.value as PdfSurfaceHandle | null);

  const ocrPages = computed((): readonly number[] => {
    if (props.pdfType === 'scanned') return pages.keptPages.value;
    const { recognizedPageNumbers = [], unreadPageNumbers = [] } = props;
    const read = new Set([...garbledPages.value, ...unreadPageNumbers, ...recognizedPageNumbers]);
    return pages.keptPages.value.filter((page) => read.has(page));
  });

  /** Why no page can be turned, for the user. */
  const occupiedBy = computed(() => {
    if (props.sealSupplementActive) return '印章补检完成后可用';
    if (pages.totalPages.value === 0) return '页面载入后可用';
    return pane.isLocked.value || masking.isPreviewMode.value ? review.blockedBy.value : '';
  });
  const rotation = usePageRotation(emit, {
    pages,
    findings,
    isBusy: computed(() => occupiedBy.value !== ''),
  });
  /** Why no page can be deleted or restored. */
  const busyWith = computed(() => occupiedBy.value || review.blockedBy.value);
  const isBusy = computed(() => busyWith.value !== '');
  const removal = usePageRemoval({
    pages,
    isBusy,
    undoable: masking.undoable,
    scrollToPage: (page) => surface.value?.scrollToPage(page),
    onChange() {
      pane.dismiss();
      pane.notice.value = '';
      review.navigation.selection.clearSelection();
      emit('review-state-change');
    },
  });

  const status = computed(
    () =>
      removal.undoStatus.value ??
      pane.noticeStatus.value ??
      (isSealCheckDeferred(props) ? ({ kind: 'warning', text: '印章待补检' } as const) : null),
  );

  const surfaceProps = computed(() => {
    const shared = review.surfaceProps.value;
    const hidesVoid = pages.pendingPages.value.length > 0 && !shared.preview;
    return {
      ...shared,
      entities: hidesVoid ? shared.entities.filter((entity) => !rotation.isVoid(entity)) : shared.entities,
      ocrSource: review.ocrSource.value,
      ocrRevision: ocrRevision.value,
      hasOcrContent: props.pdfType === 'scanned' || ocrPages.value.length > 0,
      rotations: pages.shownRotations.value,
      deletedPages: pages.deletedPageNumbers.value,
      watermarks: props.watermarks,
      initialViewport: review.drafts.initialViewport.value,
    };
  });
  const surfaceListeners = {
    ...review.surfaceListeners,
    loaded: pages.setTotalPages,
    rendered: () => (pane.isRendered.value = true),
    // The list can still be worked on.
    failed: () => (pane.isRendered.value = true),
    'page-change': (page: number) => (pages.currentPage.value = page),
    measured: (metrics: MetricsByPage) => (pane.metrics.value = metrics),
    'text-selected': review.tools.selectionAdd.onTextSelected,
    'entities-refined': review.takeRefined,
    'garbled-pages': (garbled: number[]) => (garbledPages.value = garbled),
  };

  const handle = {
    ...review.handle,
    getReviewDraft: (): PageReviewDraft =>
      Object.assign(
        review.handle.getReviewDraft(),
        props.sealProgress && { sealProgress: props.sealProgress },
      ),
    markRotationRedetectComplete(rotations: Record<number, number>): void {
      rotation.markRotationRedetectComplete(rotations);
      redetections.value++;
    },
    markRotationRedetectFailed: rotation.markRotationRedetectFailed,
  };

  return {
    review,
    handle,
    surface,
    surfaceProps,
    surfaceListeners,
    ocrPages,
    occupiedBy,
    busyWith,
    isBusy,
    status,
    rotation,
    removal,
  };
}

export type PdfReview = ReturnType<typeof usePdfReview>;
