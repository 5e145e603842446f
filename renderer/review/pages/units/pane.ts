// The document on the screen: its surface, the zoom, what the pointer does on it, and the short messages above it.
import { createEventHook, refAutoReset } from '@vueuse/core';
import { computed, shallowRef, watch } from 'vue';
import { holdsFindings } from '#renderer/review/components/recognition/recognition-status.ts';
import type { ToolbarStatusResult } from '#renderer/review/components/toolbar/toolbar-types.ts';
import { pagesBlockedBy } from '#renderer/review/screen/blocked-by.ts';
import { NOTICE_MS, type useNotice } from '#renderer/review/screen/notice.ts';
import { clamp } from '#shared/numbers.ts';
import type { PageReviewProps } from '../page-review-contract.ts';
import type { AdjustTarget, MetricsByPage, PageSurfaceHandle } from '../surface-contract.ts';

export interface ZoomBounds {
  least: number;
  most: number;
  step: number;
  /** The step is a factor: the bounds lie too far apart for even steps. */
  multiplies?: boolean;
}

export function usePagePane(
  props: PageReviewProps,
  zoomBounds: ZoomBounds,
  messages: ReturnType<typeof useNotice>,
) {
  const surface = shallowRef<PageSurfaceHandle | null>(null);
  /** Pixels for a page unit; null lets the surface fit the page. */
  const zoom = shallowRef<number | null>(null);
  /** Empty until the surface has measured its pages. */
  const metrics = shallowRef<MetricsByPage>({});
  /** The first page has been drawn, or has failed. */
  const isRendered = shallowRef(false);
  const isSearchOpen = shallowRef(false);
  const adjusting = shallowRef<AdjustTarget | null>(null);
  const warning = refAutoReset('', NOTICE_MS);
  const dismissal = createEventHook();
  // What was done since has news, and a way back.
  watch(messages.notice, (text) => text && (warning.value = ''), { flush: 'sync' });

  const noticeStatus = computed((): ToolbarStatusResult | null => {
    if (warning.value) return { kind: 'warning', text: warning.value };
    return messages.noticeStatus.value;
  });

  function zoomBy(steps: 1 | -1): void {
    const { least, most, step, multiplies } = zoomBounds;
    const from = zoom.value ?? 1;
    zoom.value = clamp(multiplies ? from * step ** steps : from + steps * step, least, most);
  }

  /** The text may be that of the deletion before. */
  function tellDeleted(count: number): void {
    warning.value = '';
    messages.tellDeleted(count);
  }

  /** Ends whatever the user had begun on the pages. */
  function dismiss(): void {
    adjusting.value = null;
    void dismissal.trigger();
  }

  return {
    surface,
    zoom,
    zoomBounds,
    zoomBy,
    metrics,
    isRendered,
    /** Why the pages can't even be pointed at. */
    blockedBy: computed(() =>
      pagesBlockedBy({ isRecognising: holdsFindings(props.recognition), isLoading: !isRendered.value }),
    ),
    isSearchOpen,
    adjusting,
    notice: messages.notice,
    tellDeleted,
    warning,
    noticeStatus,
    dismiss,
    /** Whoever has a menu, a popup or a drawing mode closes it here. */
    onDismiss: dismissal.on,
  };
}

export type PagePane = ReturnType<typeof usePagePane>;
