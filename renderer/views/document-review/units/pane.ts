// The document on the screen: which surface draws it, how large, and the short message above it.
import { computed, nextTick, ref, shallowRef, watch } from 'vue';
import type { useNotice } from '#renderer/review/screen/notice.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { clamp } from '#shared/numbers.ts';
import type { DocumentReviewProps, ReviewViewport } from '../review-contract.ts';
import type { DocxPreviewFailure, DocxSurfaceHandle, SurfaceHandle } from '../surface-contract.ts';
import type { Findings } from './findings.ts';

export const ZOOM_BOUNDS = { min: 60, max: 300 };
const ZOOM_STEP = 1.2;

export function usePane(
  props: DocumentReviewProps,
  findings: Findings,
  messages: ReturnType<typeof useNotice>,
) {
  const toast = useToastStore();
  const surface = shallowRef<SurfaceHandle | DocxSurfaceHandle | null>(null);
  const zoomPercent = ref(100);
  const searchQuery = ref('');
  const isSearchOpen = ref(false);
  const isDrawing = ref(false);
  const isSafeMode = ref(false);
  const isDocxRendered = ref(false);
  const showsDocx = computed(
    () => !findings.isMarkdown.value && !!props.docxBuffer?.byteLength && !isSafeMode.value,
  );
  const isReady = computed(() => !!surface.value && (!showsDocx.value || isDocxRendered.value));
  const pendingScroll = shallowRef<{ top: number; left: number } | null>(null);

  watch(
    () => props.docxBuffer,
    () => {
      isSafeMode.value = false;
      isDocxRendered.value = false;
    },
  );
  watch(
    [isReady, pendingScroll],
    async () => {
      await nextTick();
      if (!isReady.value || !pendingScroll.value) return;
      surface.value?.scrollElement()?.scrollTo({ ...pendingScroll.value, behavior: 'instant' });
      pendingScroll.value = null;
    },
    { flush: 'post' },
  );

  function setZoom(percent: number): void {
    zoomPercent.value = clamp(Math.round(percent), ZOOM_BOUNDS.min, ZOOM_BOUNDS.max);
  }

  function zoomBy(steps: 1 | -1): void {
    setZoom(zoomPercent.value * ZOOM_STEP ** steps);
  }

  function onDocxFailure({ safeMode, message }: DocxPreviewFailure): void {
    isDocxRendered.value = false;
    if (!safeMode) return;
    isSafeMode.value = true;
    isDrawing.value = false;
    toast.warning(message);
  }

  function closeSearch(): void {
    searchQuery.value = '';
    isSearchOpen.value = false;
  }

  function viewport(): ReviewViewport {
    const scroller = surface.value?.scrollElement();
    return {
      scrollTop: pendingScroll.value?.top ?? scroller?.scrollTop ?? 0,
      scrollLeft: pendingScroll.value?.left ?? scroller?.scrollLeft ?? 0,
      zoom: zoomPercent.value / 100,
      searchText: searchQuery.value,
    };
  }

  /** The scrolling waits until there is something to scroll. */
  function restoreViewport({ zoom, scrollTop = 0, scrollLeft = 0 }: Partial<ReviewViewport>): void {
    if (zoom !== undefined && Number.isFinite(zoom)) setZoom(zoom * 100);
    pendingScroll.value = { top: Math.max(0, scrollTop), left: Math.max(0, scrollLeft) };
  }

  return {
    surface,
    zoomPercent,
    searchQuery,
    isSearchOpen,
    isDrawing,
    isSafeMode,
    isDocxRendered,
    showsDocx,
    isReady,
    ...messages,
    setZoom,
    zoomBy,
    onDocxFailure,
    closeSearch,
    viewport,
    restoreViewport,
  };
}

export type Pane = ReturnType<typeof usePane>;
