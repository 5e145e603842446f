// What the toolbar offers above a spreadsheet.
import { computed } from 'vue';
import type { ReviewTools, SearchTool } from '#renderer/review/components/toolbar/toolbar-types.ts';
import { zoomBlockedBy } from '#renderer/review/screen/blocked-by.ts';
import { ZOOM_BOUNDS } from '../grid/viewport.ts';
import type { SheetReview } from '../use-sheet-review.ts';

const ZOOM_STEP = 10;

export function useSheetToolbar({ state, viewport, search, marking, operations }: SheetReview) {
  const { zoom, setZoom } = viewport;

  const searching = computed(
    (): SearchTool => ({
      isOpen: search.isOpen.value,
      query: search.query.value,
      isSearching: search.isSearching.value,
      notice: operations.search.state.failure ? '搜索未完成' : '',
      scope: search.filter.value,
      counts: { all: search.hits.value.length, in: search.inCount.value, out: search.outCount.value },
      position: search.current.value ? search.position.value + 1 : 0,
      open: () => (search.isOpen.value = true),
      close: () => (search.isOpen.value = false),
      clear: () => (search.query.value = ''),
      setQuery: (query) => (search.query.value = query),
      step: search.step,
      setScope: search.setFilter,
    }),
  );

  return computed(
    (): ReviewTools => ({
      zoom: {
        percent: zoom.value,
        blockedBy: zoomBlockedBy(zoom.value, ZOOM_BOUNDS),
        by: (steps) => setZoom(zoom.value + steps * ZOOM_STEP),
        reset: () => setZoom(100),
      },
      search: searching.value,
      adding: state.blockedBy.value
        ? undefined
        : { typeText: () => marking.openManualDialog(search.query.value || undefined) },
    }),
  );
}
