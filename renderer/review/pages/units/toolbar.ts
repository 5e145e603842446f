// What the toolbar offers above the pages of any kind. A PDF file and a picture add their own.
import { computed } from 'vue';
import type { ReviewTools, SearchTool } from '#renderer/review/components/toolbar/toolbar-types.ts';
import { READING, zoomBlockedBy } from '#renderer/review/screen/blocked-by.ts';
import type { PageReview } from '../use-page-review.ts';

export function usePageToolbar(review: PageReview) {
  const { pane, masking, search, tools } = review;
  const zoom = computed((): ReviewTools['zoom'] => {
    const percent = 100 * (pane.zoom.value ?? 1);
    const bounds = { min: 100 * pane.zoomBounds.least, max: 100 * pane.zoomBounds.most };
    return {
      percent,
      blockedBy: zoomBlockedBy(percent, bounds, pane.blockedBy.value),
      by: pane.zoomBy,
      reset: () => (pane.zoom.value = 1),
    };
  });

  const searching = computed(
    (): SearchTool => ({
      isOpen: pane.isSearchOpen.value,
      query: search.query.value,
      placeholder: review.props.pdfType ? undefined : '搜索图片文字',
      isSearching: search.searching.value,
      notice: search.notice.value,
      scope: search.scope.value,
      counts: { all: search.count.value, in: search.inCount.value, out: search.outCount.value },
      position: search.currentDisplay.value,
      open: () => (pane.isSearchOpen.value = true),
      close: review.closeSearch,
      clear: search.clear,
      setQuery: (query) => (search.query.value = query),
      step: (by) => (by > 0 ? search.next() : search.previous()),
      setScope: search.setScope,
    }),
  );

  const adding = computed((): ReviewTools['adding'] => {
    if (masking.isPreviewMode.value) return undefined;
    const { amounts } = tools;
    return {
      blockedBy: review.blockedBy.value,
      typeText: () => tools.openTextAdd(),
      addHit: () => tools.addSearchHit(search.query.value, search.activeHit.value),
      addAllHits: () => tools.openTextAdd(search.query.value),
      drawMode: tools.drawMode.value,
      drawRect: () => tools.arm('rect'),
      drawCircle: () => tools.arm('circle'),
      drawBatch: tools.readsAmounts ? tools.startRegionAmounts : undefined,
      undoBatch: amounts.canUndo.value
        ? { run: amounts.undo, blockedBy: amounts.phase.value === 'busy' ? READING : '' }
        : undefined,
      cancelDrawing: tools.cancelDrawing,
    };
  });

  return computed((): ReviewTools => ({ zoom: zoom.value, search: searching.value, adding: adding.value }));
}
