// What the toolbar offers above a text.
import { computed } from 'vue';
import type { ReviewTools, SearchTool } from '#renderer/review/components/toolbar/toolbar-types.ts';
import {
  MARKDOWN_ELEMENTS_BLOCKED_BY,
  wordChecksBlockedBy,
  wordElementsBlockedBy,
  zoomBlockedBy,
} from '#renderer/review/screen/blocked-by.ts';
import type { DocumentReviewProps, ReviewEmit } from '../review-contract.ts';
import type { DocumentReview } from '../use-document-review.ts';
import { ZOOM_BOUNDS } from './pane.ts';

export function useDocumentToolbar(props: DocumentReviewProps, emit: ReviewEmit, review: DocumentReview) {
  const { findings, pane, masking, selectionAdd, manualAdd } = review;
  const { search } = review.navigation;

  // The dialog is opened first, because the row to fill is read from the rows as they are after
  // opening. Setting `text` from code fires no input event, so the row's input handler is called
  // by hand.
  function openTextDialog(text: string): void {
    manualAdd.openManualTextAddDialog();
    const [row] = manualAdd.manualTextAddRows.value;
    row.text = text;
    manualAdd.handleManualTextRowInput(row);
  }

  // With a current hit the selection menu opens at that place. Without hits the lookup gives
  // undefined, and the dialog opens with the trimmed query instead.
  function addHit(): void {
    const hit = search.docSearchHits.value[search.docSearchCurrentIndex.value];
    if (hit) void selectionAdd.openAt(hit);
    else openTextDialog(pane.searchQuery.value.trim());
  }

  const searching = computed(
    (): SearchTool => ({
      isOpen: pane.isSearchOpen.value,
      query: pane.searchQuery.value,
      scope: search.docSearchScope.value,
      counts: {
        all: search.docSearchCount.value,
        in: search.docSearchInCount.value,
        out: search.docSearchOutCount.value,
      },
      position: search.docSearchCurrentDisplay.value,
      open: () => (pane.isSearchOpen.value = true),
      close: pane.closeSearch,
      clear: () => (pane.searchQuery.value = ''),
      setQuery: (query) => (pane.searchQuery.value = query),
      // Only the sign of `by` counts: 3 moves one hit forward, just as 1 does, and 0 or less moves
      // back.
      step: (by) => search.navDocSearchInScope(by > 0 ? 'next' : 'prev'),
      setScope: search.setDocSearchScope,
    }),
  );

  const checks = computed((): ReviewTools['checks'] => ({
    blockedBy: wordChecksBlockedBy(!!props.addTypeLoading),
    // The event takes a list of types, so the single key is wrapped.
    run: (key) => emit('add-entity-types', [key]),
  }));

  const elements = computed((): ReviewTools['elements'] => ({
    state: {
      headerFooter: masking.removeHeaderFooter.value,
      watermark: false,
      annotation: masking.commentHandlingMode.value,
    },
    blockedBy: findings.isMarkdown.value
      ? MARKDOWN_ELEMENTS_BLOCKED_BY
      : wordElementsBlockedBy({ headerFooter: !!props.hasHeaderFooter, comments: !!props.hasComments }),
    set: masking.setElements,
  }));

  // Undefined in the preview, so nothing can be added there. `drawRect` is missing unless the text
  // has pictures and the docx view is showing.
  const adding = computed((): ReviewTools['adding'] => {
    if (masking.isPreviewMode.value) return undefined;
    const canDraw = review.hasPictures.value && pane.showsDocx.value;
    return {
      blockedBy: review.blockedBy.value,
      typeText: () => openTextDialog(''),
      addHit,
      // Goes through the dialog even when there are hits, since `addHit` deals with one place at a
      // time.
      addAllHits: () => openTextDialog(pane.searchQuery.value.trim()),
      drawMode: pane.isDrawing.value ? 'rect' : '',
      drawRect: canDraw ? () => (pane.isDrawing.value = !pane.isDrawing.value) : undefined,
      cancelDrawing: () => (pane.isDrawing.value = false),
    };
  });

  // For Markdown the `checks` key is left out altogether, because spreading `false` adds nothing.
  return computed(
    (): ReviewTools => ({
      zoom: {
        percent: pane.zoomPercent.value,
        blockedBy: zoomBlockedBy(pane.zoomPercent.value, ZOOM_BOUNDS),
        by: pane.zoomBy,
        reset: () => pane.setZoom(100),
      },
      search: searching.value,
      ...(!findings.isMarkdown.value && { checks: checks.value }),
      elements: elements.value,
      adding: adding.value,
    }),
  );
}
