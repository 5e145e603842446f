// The part of the sheet that is on screen.
import { useEventListener, useResizeObserver } from '@vueuse/core';
import { computed, nextTick, type Ref, ref, shallowRef, watch } from 'vue';
import { clamp } from '#shared/numbers.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import type { TableSheet } from '#shared/tables/workbook.ts';
import {
  axisOf,
  type Band,
  bandsOf,
  COLUMN_SIZES,
  type LineRun,
  lineOffsets,
  lineOnScreen,
  ROW_SIZES,
  screenPositionOf,
  scrolledToShow,
} from './geometry.ts';

export const ZOOM_BOUNDS = { min: 50, max: 200 };
const COLUMN_HEAD_HEIGHT = 26;

/** The same list for as long as the same lines are drawn, so that scrolling within them draws no cell again. */
function steadyRuns(bands: Readonly<Ref<Band[]>>) {
  return computed<LineRun[]>((before) => {
    const runs = bands.value.map(({ first, last, origin }) => ({ first, last, origin }));
    return before && JSON.stringify(before) === JSON.stringify(runs) ? before : runs;
  });
}

export function useViewport(sheet: Readonly<Ref<TableSheet>>) {
  const scroller = shallowRef<HTMLElement | null>(null);
  const zoom = ref(100);
  const [width, height, scrollLeft, scrollTop] = [ref(1000), ref(600), ref(0), ref(0)];

  const scale = computed(() => zoom.value / 100);
  const rowOffsets = computed(() =>
    lineOffsets(sheet.value.rows, sheet.value.rowHeights, ROW_SIZES, scale.value),
  );
  const colOffsets = computed(() =>
    lineOffsets(sheet.value.cols, sheet.value.colWidths, COLUMN_SIZES, scale.value),
  );
  const rowHeadWidth = computed(() => Math.max(54, 22 + 7 * String(sheet.value.rows).length));
  const rows = computed(() =>
    axisOf(rowOffsets.value, COLUMN_HEAD_HEIGHT, height.value, sheet.value.freezeRows),
  );
  const cols = computed(() =>
    axisOf(colOffsets.value, rowHeadWidth.value, width.value, sheet.value.freezeCols),
  );
  const top = computed(() => Math.round(scrollTop.value * rows.value.factor));
  const left = computed(() => Math.round(scrollLeft.value * cols.value.factor));
  const rowBands = computed(() => bandsOf(rows.value, top.value));
  const colBands = computed(() => bandsOf(cols.value, left.value));

  function measure(): void {
    const element = scroller.value;
    if (!element) return;
    [width.value, height.value] = [element.clientWidth, element.clientHeight];
    [scrollLeft.value, scrollTop.value] = [element.scrollLeft, element.scrollTop];
  }

  function scrollTo(x: number, y: number): void {
    scroller.value?.scrollTo(x / cols.value.factor, y / rows.value.factor);
    measure();
  }

  /** Waits for the canvas, which may just have become that of another sheet. */
  async function reveal(row: number, col: number, margin = 0): Promise<void> {
    await nextTick();
    measure();
    scrollTo(
      scrolledToShow(cols.value, left.value, col, margin),
      scrolledToShow(rows.value, top.value, row, margin),
    );
  }

  async function setZoom(percent: number): Promise<void> {
    const before = { zoom: zoom.value, x: left.value, y: top.value };
    zoom.value = clamp(percent, ZOOM_BOUNDS.min, ZOOM_BOUNDS.max);
    await nextTick();
    scrollTo((before.x * zoom.value) / before.zoom, (before.y * zoom.value) / before.zoom);
  }

  /** Within the viewport. */
  function rectOf({ r1, r2, c1, c2 }: CellRange) {
    return {
      x: screenPositionOf(cols.value, left.value, c1),
      y: screenPositionOf(rows.value, top.value, r1),
      width: colOffsets.value[c2 + 1] - colOffsets.value[c1],
      height: rowOffsets.value[r2 + 1] - rowOffsets.value[r1],
    };
  }

  function isInSight(area: CellRange): boolean {
    const { x, y, width: w, height: h } = rectOf(area);
    return x < width.value && y < height.value && x + w > rowHeadWidth.value && y + h > COLUMN_HEAD_HEIGHT;
  }

  /** The nearest cell, also for a point outside the viewport. */
  function cellAtPoint({ clientX, clientY }: MouseEvent) {
    const { x = 0, y = 0 } = scroller.value?.getBoundingClientRect() ?? {};
    return {
      row: lineOnScreen(rows.value, top.value, clientY - y),
      col: lineOnScreen(cols.value, left.value, clientX - x),
    };
  }

  useResizeObserver(scroller, measure);
  useEventListener(scroller, 'scroll', measure, { passive: true });
  // The factor is for the scroll bar: a turn of the wheel must not skip rows unseen.
  useEventListener(
    () => (rows.value.factor > 1 ? scroller.value : null),
    'wheel',
    (event: WheelEvent) => {
      if (event.ctrlKey || event.shiftKey) return;
      event.preventDefault();
      scrollTo(left.value + event.deltaX, top.value + event.deltaY);
    },
    { passive: false },
  );
  watch(
    () => sheet.value.id,
    () => scrollTo(0, 0),
    { flush: 'sync' },
  );

  const [rowRuns, colRuns] = [steadyRuns(rowBands), steadyRuns(colBands)];
  return {
    ...{ scroller, zoom, scale, rows, cols, top, left, rowBands, colBands, rowRuns, colRuns },
    ...{ reveal, setZoom, rectOf, isInSight, cellAtPoint },
  };
}

export type Viewport = ReturnType<typeof useViewport>;
