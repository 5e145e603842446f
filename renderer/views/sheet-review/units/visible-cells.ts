// The cells that the grid can draw: all of a sheet in memory, a window of one on disk.
import { computed, onScopeDispose, shallowRef, watch } from 'vue';
import { anyRangeIntersectsRange } from '#shared/tables/cell-ranges.ts';
import { cellsInScope } from '#shared/tables/cell-search.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import type { SheetCell, TableSheet } from '#shared/tables/workbook.ts';
import { windowOf } from '../grid/drawn-cells.ts';
import { cellRangeAt, holds } from '../grid/selection.ts';
import type { Viewport } from '../grid/viewport.ts';
import type { Operations } from './operations.ts';
import type { SheetDraft } from './sheet-draft.ts';

/** Read beyond the screen, so that the wheel seldom reaches cells that aren't there yet. */
const SPARE_ROWS = 60;
const SPARE_COLUMNS = 6;

export function useVisibleCells({ book, sheet }: SheetDraft, viewport: Viewport, operations: Operations) {
  const loaded = shallowRef<{ sheet: TableSheet; ranges: CellRange[]; cells: SheetCell[] } | null>(null);
  const closing = new AbortController();
  let isAsking = false;

  const own = computed(() => (loaded.value?.sheet === sheet.value ? loaded.value : null));
  const cells = computed(() => new Map((own.value ?? sheet.value).cells.map((cell) => [cell.ref, cell])));
  const windows = computed(() =>
    viewport.rowRuns.value.flatMap((rows) => viewport.colRuns.value.map((cols) => windowOf(rows, cols))),
  );
  const widened = (share: number) =>
    windows.value.map(({ r1, r2, c1, c2 }) => ({
      r1: Math.max(0, r1 - share * SPARE_ROWS),
      r2: r2 + share * SPARE_ROWS,
      c1: Math.max(0, c1 - share * SPARE_COLUMNS),
      c2: c2 + share * SPARE_COLUMNS,
    }));
  const lacks = (wanted: CellRange[]) =>
    !!book.value.paged && !wanted.every((range) => own.value?.ranges.some((held) => holds(held, range)));
  const isReading = computed(() => lacks(windows.value));

  /** One request at a time, each for wherever the user is by then. A failure leaves the last cells on screen. */
  async function read(): Promise<void> {
    if (isAsking) return;
    isAsking = true;
    try {
      while (lacks(widened(0.5))) {
        const [asked, ranges] = [sheet.value, widened(1)];
        const mergeStarts = asked.merges
          .filter((merge) => anyRangeIntersectsRange(ranges, merge))
          .map(({ r1, c1 }) => cellRangeAt(r1, c1))
          .filter((start) => !anyRangeIntersectsRange(ranges, start));
        const query = { sheetId: asked.id, ranges: [...ranges, ...mergeStarts] };
        const found = await operations.readTableCells(query, closing.signal);
        loaded.value = { sheet: asked, ranges, cells: Array.from(cellsInScope(found), ({ cell }) => cell) };
        operations.page.clear();
      }
    } catch (error) {
      if (!closing.signal.aborted) operations.page.report('page', '读取当前区域', 'page', error, read);
    } finally {
      isAsking = false;
    }
  }

  watch([windows, sheet], read, { immediate: true });
  onScopeDispose(() => closing.abort());

  return { cells, isReading };
}

export type VisibleCells = ReturnType<typeof useVisibleCells>;
