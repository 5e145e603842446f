// Scrolling through the column of pages: which are near, which is the current one, and going to a place.
import { useEventListener, useResizeObserver } from '@vueuse/core';
import { computed, type Ref, shallowRef, watch } from 'vue';
import { pageRectToDisplay } from '#renderer/review/model/entities/pages/mask-boxes.ts';
import { snapToKeptPage } from '#renderer/review/pages/geometry/page-numbers.ts';
import { centreXOf, centreYOf } from '#shared/geometry/box-math.ts';
import type { PlacedBox } from '#shared/geometry/boxes.ts';
import { frameAt, PAGE_GAP, type PageLayout, samePlaceIn } from './page-layout.ts';

/** A box nearer than this to the edge of the view isn't seen well. */
const COMFORT = 40;

export function usePageColumn(
  scroller: Readonly<Ref<HTMLElement | null>>,
  layout: Readonly<Ref<PageLayout>>,
) {
  const view = shallowRef({ top: 0, left: 0, height: 0, width: 0 });
  /** The page that the user asked for is the current one until they scroll, also when it can't reach the top. */
  const pinned = shallowRef<{ pageNumber: number; top: number } | null>(null);

  function readView(): void {
    if (!scroller.value?.clientHeight) return;
    const { scrollTop: top, scrollLeft: left, clientHeight: height, clientWidth: width } = scroller.value;
    view.value = { top, left, height, width };
  }
  useEventListener(scroller, 'scroll', readView, { passive: true });
  useResizeObserver(scroller, readView);

  function scrollTo(top: number, left?: number): void {
    scroller.value?.scrollTo({ top, left });
    readView();
  }

  const frameOf = (pageNumber: number) =>
    layout.value.frames.find((frame) => frame.pageNumber === pageNumber);
  const nearFrames = computed(() => {
    const { top, height } = view.value;
    return layout.value.frames.filter(
      (frame) => frame.top < top + 2 * height && frame.top + frame.height > top - height,
    );
  });
  const currentPage = computed(() => {
    const { top, height } = view.value;
    if (pinned.value?.top === top && frameOf(pinned.value.pageNumber)) return pinned.value.pageNumber;
    const isAtEnd = top > 0 && top + height >= layout.value.height - 1;
    return frameAt(layout.value, top + (isAtEnd ? height : Math.max(80, 0.32 * height)))?.pageNumber ?? 1;
  });

  function pin(pageNumber: number): void {
    pinned.value = { pageNumber, top: view.value.top };
  }

  // What the user reads stays in view when pages are measured, zoomed, turned or deleted. The new place is noted
  // before the column is drawn, or the pages in view would be dropped for a moment and lose their pictures.
  watch(layout, (now, earlier) => {
    const { top, left, width } = view.value;
    const middle = (left + width / 2) / Math.max(width, earlier.width);
    const place = {
      top: samePlaceIn(now, earlier, top),
      left: middle * Math.max(width, now.width) - width / 2,
    };
    view.value = { ...view.value, ...place };
    if (pinned.value?.top === top) pin(pinned.value.pageNumber);
  });
  watch(
    layout,
    () => {
      const asked = pinned.value?.top === view.value.top && pinned.value.pageNumber;
      scrollTo(view.value.top, view.value.left);
      if (asked) pin(asked);
    },
    { flush: 'post' },
  );

  function scrollToPage(wanted: number): void {
    const frame = frameOf(
      snapToKeptPage(
        wanted,
        layout.value.frames.map(({ pageNumber }) => pageNumber),
      ),
    );
    if (!frame) return;
    scrollTo(frame.top - PAGE_GAP);
    pin(frame.pageNumber);
  }

  function clientRectOf(box: PlacedBox): DOMRect | null {
    const frame = frameOf(box.pageNumber);
    const column = scroller.value?.querySelector('.pdf-pages')?.getBoundingClientRect();
    if (!frame || !column) return null;
    const offset = {
      offsetX: column.left + (column.width - frame.width) / 2,
      offsetY: column.top + frame.top,
    };
    return DOMRect.fromRect(pageRectToDisplay(box, { ...frame.view, ...offset }));
  }

  /** Without animation: every page on the way would be drawn. */
  function reveal(box: PlacedBox): void {
    const rect = clientRectOf(box);
    if (!rect || !scroller.value) return;
    const { scrollTop, scrollLeft, clientWidth, clientHeight } = scroller.value;
    const { left, top } = scroller.value.getBoundingClientRect();
    const isSeenDown = rect.top >= top + COMFORT && rect.bottom <= top + clientHeight - COMFORT;
    const isSeenAcross = rect.left >= left && rect.right <= left + clientWidth;
    scrollTo(
      scrollTop + (isSeenDown ? 0 : centreYOf(rect) - top - clientHeight / 2),
      scrollLeft + (isSeenAcross ? 0 : centreXOf(rect) - left - clientWidth / 2),
    );
    pin(box.pageNumber);
  }

  return { nearFrames, currentPage, scrollTo, scrollToPage, clientRectOf, reveal };
}
