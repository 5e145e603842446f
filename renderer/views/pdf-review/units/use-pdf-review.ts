// The review of pages, with what only a PDF file has: several pages, each with or without a text of its own.
import { computed, shallowRef } from 'vue';
import { pdfImageOcrRow } from '#renderer/review/components/sidebar/image-ocr-rows.ts';
import type { ReviewTools, VisualCheckKey } from '#renderer/review/components/toolbar/toolbar-types.ts';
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
import { usePageToolbar } from '#renderer/review/pages/units/toolbar.ts';
import { usePageReview } from '#renderer/review/pages/use-page-review.ts';
import { largePagesNote } from '#renderer/review/policy/recognition-progress.ts';
import {
  PDF_ELEMENTS_BLOCKED_BY,
  type PdfBlockedBy,
  pdfBlockedBy,
} from '#renderer/review/screen/blocked-by.ts';
import { usePageRemoval } from './page-deletion.ts';
import { usePageRotation } from './page-rotation.ts';
import { imageOcrNoticeOf, isSealCheckDeferred } from './run-display.ts';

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
    imageOcr: () => ({
      row: pdfImageOcrRow(imageOcrNoticeOf(props)),
      start: () => emit('pdf-ocr-control-action', 'continue'),
    }),
    amountSource: {
      buffer: () => props.pdfBuffer,
      watermarkHints: (pageNumber) =>
        props.watermarks?.pages.find((page) => page.pageNumber === pageNumber)?.texts ?? [],
    },
  });
  const { pages, pane, findings, masking } = review;
  const showsDeletedPages = shallowRef(false);
  const surface = computed(() => pane.surface.value as PdfSurfaceHandle | null);

  const ocrPages = computed((): readonly number[] => {
    if (props.pdfType === 'scanned') return pages.keptPages.value;
    const { recognizedPageNumbers = [], unreadPageNumbers = [] } = props;
    const read = new Set([...garbledPages.value, ...unreadPageNumbers, ...recognizedPageNumbers]);
    return pages.keptPages.value.filter((page) => read.has(page));
  });

  /** Why a button of the toolbar is greyed. Those for adding have `review.blockedBy`. */
  const blockedBy = computed(
    (): PdfBlockedBy =>
      pdfBlockedBy(props, {
        ...review.situation.value,
        pageCount: pages.totalPages.value,
        deletedCount: pages.deletedPageNumbers.value.length,
        isRedetecting: rotation.isRedetecting.value,
      }),
  );
  const rotation = usePageRotation(emit, {
    pages,
    findings,
    undoable: masking.undoable,
    blockedBy,
  });
  const removal = usePageRemoval({
    pages,
    blockedBy,
    undoable: masking.undoable,
    scrollToPage: (page) => surface.value?.scrollToPage(page),
    onChange() {
      pane.dismiss();
      pane.notice.value = '';
      review.navigation.selection.clearSelection();
      emit('review-state-change');
    },
  });

  const sealStatus = computed(() => {
    const { sealProgress } = props;
    if (!sealProgress || !isSealCheckDeferred(props)) return null;
    const deleted = pages.deletedPageNumbers.value;
    const text = largePagesNote(sealProgress, pages.totalPages.value, deleted) || '印章待补检';
    return { kind: 'warning', text } as const;
  });
  const status = computed(() => removal.undoStatus.value ?? pane.noticeStatus.value ?? sealStatus.value);

  function runCheck(key: VisualCheckKey): void {
    if (key === 'seal') emit('seal-control-action', 'resume');
    else emit('add-entity-types', [key]);
  }

  const shared = usePageToolbar(review);
  const toolbar = computed(
    (): ReviewTools => ({
      ...shared.value,
      pages: {
        current: pages.currentPage.value,
        total: pages.totalPages.value,
        deletedCount: pages.deletedPageNumbers.value.length,
        blockedBy: blockedBy.value,
        goTo: (page) => void surface.value?.scrollToPage(page),
        refuse: (message) => (pane.warning.value = message),
        rotate: rotation.rotateCurrentPage,
        remove: removal.deleteCurrentPage,
        restore: () => (showsDeletedPages.value = true),
      },
      checks: { blockedBy: blockedBy.value, run: runCheck },
      elements: { state: { headerFooter: false, watermark: false }, blockedBy: PDF_ELEMENTS_BLOCKED_BY },
    }),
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
    getTotalPages: () => pages.totalPages.value,
  };

  return {
    review,
    handle,
    surface,
    surfaceProps,
    surfaceListeners,
    ocrPages,
    blockedBy,
    toolbar,
    showsDeletedPages,
    status,
    rotation,
    removal,
  };
}

export type PdfReview = ReturnType<typeof usePdfReview>;
