// What is selected, which cell is opened, and which menu stands at it.
import { computed, ref, shallowRef, watch } from 'vue';
import { excelAddress, excelRange } from '#shared/tables/cell-address.ts';
import { anyRangeIntersectsRange } from '#shared/tables/cell-ranges.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import type { SheetCell } from '#shared/tables/workbook.ts';
import { markListsOf } from '../draft/cell-marks.ts';
import { areaOf, isPicture } from '../draft/marks.ts';
import { cellRangeAt, NO_SELECTION, type SheetSelection, withMerges } from '../grid/selection.ts';
import type { Viewport } from '../grid/viewport.ts';
import type { SheetPlace } from '../sheet-review-contract.ts';
import type { Operations } from './operations.ts';
import type { SheetDraft } from './sheet-draft.ts';
import type { VisibleCells } from './visible-cells.ts';

const LOCATE_MARGIN = 80;

export interface Point {
  x: number;
  y: number;
}

type Menu = Point & ({ kind: 'selection'; takesFocus: boolean } | { kind: 'context'; marks: TableEntity[] });

export function useSelecting(
  state: SheetDraft,
  viewport: Viewport,
  visible: VisibleCells,
  operations: Operations,
) {
  const { sheet } = state;
  const selection = shallowRef(NO_SELECTION);
  const expanded = shallowRef<{ cell: SheetCell; area: CellRange } | null>(null);
  /** Within the expanded cell. */
  const textSelection = shallowRef<{ cell: SheetCell; start: number; end: number; text: string } | null>(
    null,
  );
  const menu = shallowRef<Menu | null>(null);
  /** What was chosen in the list, for as long as the selection on the grid is that of its cell. */
  let chosen: { id: string; selection: SheetSelection } | undefined;
  const excludesHeader = ref(false);
  /** A title may stand above the header, which may have several rows itself. */
  const headerRows = ref('1');
  const excludesFirstColumn = ref(false);

  const ranges = computed(() => selection.value.ranges);
  const hasWholeColumns = computed(() =>
    ranges.value.some(({ r1, r2 }) => r1 === 0 && r2 === sheet.value.rows - 1 && r2 > 0),
  );
  const hasWholeRows = computed(() =>
    ranges.value.some(({ c1, c2 }) => c1 === 0 && c2 === sheet.value.cols - 1 && c2 > 0),
  );

  /** A tick counts only while its box is shown. */
  const isExcluded = (row: number, col: number) =>
    (row < Number(headerRows.value) && excludesHeader.value && hasWholeColumns.value) ||
    (col === 0 && excludesFirstColumn.value && hasWholeRows.value);

  const marksInSelection = computed(() => {
    const span = textSelection.value;
    if (!span && ranges.value.length === 0) return [];
    return state.liveMarks.value.filter((mark) => {
      if (mark.sheetId !== sheet.value.id) return false;
      if (span)
        return (
          mark.cellRef === span.cell.ref &&
          mark.target === 'value' &&
          mark.start < span.end &&
          span.start < mark.end
        );
      const area = areaOf(mark);
      return anyRangeIntersectsRange(ranges.value, area) && !isExcluded(area.r1, area.c1);
    });
  });

  const pictureMarks = computed(() =>
    markListsOf(state.entities.value).besideValues.filter(
      (mark) => isPicture(mark) && mark.sheetId === sheet.value.id,
    ),
  );

  function closeMenu(): void {
    if (menu.value) operations.main.cancel();
    menu.value = null;
  }

  function collapse(): void {
    if (expanded.value && viewport.scroller.value?.contains(document.activeElement))
      viewport.scroller.value.focus({ preventScroll: true });
    expanded.value = null;
    textSelection.value = null;
  }

  function clear(): void {
    closeMenu();
    collapse();
    selection.value = NO_SELECTION;
  }

  const beside = ({ x, y }: Point) => ({ x: x + 12, y: y + 10 });

  function openSelectionMenu(at: Point, takesFocus = false): void {
    if (state.blockedBy.value || (!textSelection.value && ranges.value.length === 0)) return;
    operations.startAfresh();
    menu.value = { kind: 'selection', takesFocus, ...beside(at) };
  }

  function openContextMenu(at: Point, marks: TableEntity[]): void {
    operations.main.clear();
    if (marks.length === 1) state.show({ selectedEntityId: marks[0].id });
    menu.value = { kind: 'context', marks, ...beside(at) };
  }

  function expand(row: number, col: number): void {
    const area = withMerges(cellRangeAt(row, col), sheet.value.merges);
    const cell = visible.cells.value.get(excelAddress(area.r1, area.c1));
    const isCovered = state.isPreview.value && anyRangeIntersectsRange(pictureMarks.value.map(areaOf), area);
    closeMenu();
    textSelection.value = null;
    expanded.value = cell?.text && !isCovered ? { cell, area } : null;
  }

  function showSheet(activeSheetId: string): void {
    state.show({ activeSheetId });
  }

  const isInSight = (mark: TableEntity) =>
    mark.sheetId === sheet.value.id && viewport.isInSight(areaOf(mark));

  function locate({ sheetId, cellRef, range }: SheetPlace, selects = true): void {
    if (!state.book.value.sheets.some(({ id }) => id === sheetId)) return;
    showSheet(sheetId);
    const area = range ?? withMerges(excelRange(cellRef), sheet.value.merges);
    if (selects) {
      clear();
      selection.value = { ranges: [area], anchor: { row: area.r1, col: area.c1, kind: 'cell' } };
    }
    void viewport.reveal(area.r1, area.c1, LOCATE_MARGIN);
  }

  function selectMark(id: string | undefined): boolean {
    const mark = state.entities.value.find((each) => each.id === id);
    if (!mark) return false;
    locate(mark);
    state.show({ selectedEntityId: mark.id });
    chosen = { id: mark.id, selection: selection.value };
    return true;
  }

  /** Of a mark that was chosen by itself, not also the others of its cell. */
  function chosenMarks(): TableEntity[] {
    const marks = marksInSelection.value;
    return chosen?.selection === selection.value ? marks.filter(({ id }) => id === chosen?.id) : marks;
  }

  watch([() => sheet.value.id, state.blockedBy], clear, { flush: 'sync' });
  watch(
    () => sheet.value.id,
    () => {
      headerRows.value = String(Math.max(1, sheet.value.freezeRows));
    },
    { immediate: true },
  );
  watch([viewport.top, viewport.left, viewport.zoom], () => {
    closeMenu();
    collapse();
  });

  return {
    ...{ selection, ranges, expanded, textSelection, menu, marksInSelection, pictureMarks },
    ...{ excludesHeader, headerRows, excludesFirstColumn, hasWholeColumns, hasWholeRows, isExcluded },
    ...{
      closeMenu,
      collapse,
      clear,
      openSelectionMenu,
      openContextMenu,
      expand,
      showSheet,
      isInSight,
      locate,
      selectMark,
      chosenMarks,
    },
  };
}

export type Selecting = ReturnType<typeof useSelecting>;
