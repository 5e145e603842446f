// Mouse and keys on the grid.
import { useEventListener } from '@vueuse/core';
import { clamp } from '#shared/numbers.ts';
import { anyRangeContainsCell } from '#shared/tables/cell-ranges.ts';
import { writtenDateOf } from '#shared/tables/written-date.ts';
import { isPicture } from '../draft/marks.ts';
import {
  cellRangeAt,
  type GridPosition,
  type SheetSelection,
  updateSheetSelection,
  withMerges,
} from '../grid/selection.ts';
import type { Viewport } from '../grid/viewport.ts';
import type { Point, Selecting } from './selecting.ts';
import type { SheetDraft } from './sheet-draft.ts';

const MODIFIERS = ['Control', 'Meta', 'Shift'];
const STEPS: Record<string, [rows: number, cols: number]> = {
  ArrowUp: [-1, 0],
  ArrowDown: [1, 0],
  ArrowLeft: [0, -1],
  ArrowRight: [0, 1],
};

const hasModifier = ({ ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent) =>
  ctrlKey || metaKey || shiftKey;
const pointOf = ({ clientX: x, clientY: y }: MouseEvent): Point => ({ x, y });
const closest = ({ target }: Event, selector: string) =>
  target instanceof Element ? target.closest<HTMLElement>(selector) : null;

export function useGridInput(state: SheetDraft, viewport: Viewport, selecting: Selecting) {
  const { selection, textSelection } = selecting;
  const { sheet, blockedBy } = state;
  let drag: { before: SheetSelection; additive: boolean; hasMoved: boolean; markId?: string } | null = null;
  /** The end of the selection that moves. */
  let reach: GridPosition | null = null;
  /** The menu waits until the keys with which the selection was made are let go. */
  let owedMenu: (() => void) | null = null;
  let isSelectingText = false;

  function positionOf(event: MouseEvent): GridPosition | null {
    const kind = closest(event, '[data-kind]')?.dataset.kind as GridPosition['kind'] | undefined;
    return kind && !closest(event, 'button') ? { ...viewport.cellAtPoint(event), kind } : null;
  }

  const markIdAt = (event: Event) => closest(event, '[data-id]')?.dataset.id;
  const marksWithId = (id: string | undefined) =>
    id ? state.liveMarks.value.filter((mark) => mark.id === id) : [];

  function select(at: GridPosition, from = selection.value, how = {}): void {
    reach = at;
    selection.value = updateSheetSelection(from, at, sheet.value, how);
  }

  function onMouseDown(event: MouseEvent): void {
    isSelectingText = event.button === 0 && !!closest(event, '.expanded-cell');
    if (event.button !== 0 || isSelectingText || closest(event, 'button')) return;
    const at = positionOf(event);
    selecting.collapse();
    if (!at && event.target !== viewport.scroller.value) selecting.clear();
    if (!at || blockedBy.value) return;
    selecting.closeMenu();
    drag = {
      before: selection.value,
      additive: event.ctrlKey || event.metaKey,
      hasMoved: false,
      markId: markIdAt(event),
    };
    select(at, selection.value, { additive: drag.additive, extend: event.shiftKey });
  }

  function onMouseMove(event: MouseEvent): void {
    if (!drag || !reach) return;
    const at = { ...viewport.cellAtPoint(event), kind: reach.kind };
    if (at.row === reach.row && at.col === reach.col) return;
    drag.hasMoved = true;
    select(at, { ...drag.before, anchor: selection.value.anchor }, { additive: drag.additive, extend: true });
    if (at.kind === 'cell' && !closest(event, '.sheet-grid')) void viewport.reveal(at.row, at.col);
  }

  function takeSelectedText(event: MouseEvent): void {
    const box = viewport.scroller.value?.querySelector('.expanded-cell');
    const cell = selecting.expanded.value?.cell;
    const chosen = getSelection();
    textSelection.value = null;
    if (!box || !cell || !chosen?.rangeCount || blockedBy.value) return;
    const range = chosen.getRangeAt(0);
    // A drag may end outside the box.
    const offsetOf = (node: Node, offset: number) => {
      const before = new Range();
      before.setStart(box, 0);
      before.setEnd(node, offset);
      return Math.min(before.toString().length, cell.text.length);
    };
    const [start, end] = [
      offsetOf(range.startContainer, range.startOffset),
      offsetOf(range.endContainer, range.endOffset),
    ];
    const text = cell.text.slice(start, end);
    const date = writtenDateOf(cell);
    // A date is kept as a number, of which no part is the year.
    if (date && chosen.toString().trim())
      textSelection.value = { cell, start: 0, end: cell.text.length, text: date };
    else if (text.trim()) textSelection.value = { cell, start, end, text };
    else return;
    selecting.openSelectionMenu(pointOf(event));
  }

  function onMouseUp(event: MouseEvent): void {
    if (isSelectingText) takeSelectedText(event);
    isSelectingText = false;
    if (!drag) return;
    const { hasMoved, markId } = drag;
    const at = pointOf(event);
    drag = null;
    if (hasModifier(event)) {
      owedMenu = () => selecting.openSelectionMenu(at);
      return;
    }
    const inSelection = selecting.marksInSelection.value;
    const isOnPicture = reach?.kind === 'cell' && inSelection.some(isPicture);
    const marks = markId ? marksWithId(markId) : isOnPicture ? inSelection : [];
    if (!hasMoved && marks.length > 0) selecting.openContextMenu(at, marks);
    else selecting.openSelectionMenu(at);
  }

  function onContextMenu(event: MouseEvent): void {
    event.preventDefault();
    if (blockedBy.value) return;
    const at = positionOf(event);
    let marks = marksWithId(markIdAt(event));
    if (textSelection.value && closest(event, '.expanded-cell')) marks = [];
    else if (marks.length === 0) {
      if (!at) return;
      selecting.collapse();
      if (!anyRangeContainsCell(selection.value.ranges, at.row, at.col)) select(at);
      marks = selecting.marksInSelection.value;
    }
    if (marks.length > 0) selecting.openContextMenu(pointOf(event), marks);
    else selecting.openSelectionMenu(pointOf(event));
  }

  function onDoubleClick(event: MouseEvent): void {
    const at = positionOf(event);
    if (at?.kind === 'cell') selecting.expand(at.row, at.col);
  }

  function cursor(): GridPosition {
    const { anchor, ranges } = selection.value;
    if (anchor && reach && anyRangeContainsCell(ranges, reach.row, reach.col)) return reach;
    return (
      anchor ?? { row: viewport.rowRuns.value[0].first, col: viewport.colRuns.value[0].first, kind: 'cell' }
    );
  }

  function openMenuAtCursor(takesFocus: boolean): void {
    const { row, col } = cursor();
    const { x, y, height } = viewport.rectOf(cellRangeAt(row, col));
    const grid = viewport.scroller.value?.getBoundingClientRect();
    if (grid) selecting.openSelectionMenu({ x: grid.x + x, y: grid.y + y + height - 10 }, takesFocus);
  }

  function move([down, right]: [number, number], { shiftKey, ctrlKey, metaKey }: KeyboardEvent): void {
    const from = cursor();
    const area = withMerges(cellRangeAt(from.row, from.col), sheet.value.merges);
    const stride = selection.value.anchor ? (ctrlKey || metaKey ? Number.MAX_SAFE_INTEGER : 1) : 0;
    const row = down
      ? clamp((down > 0 ? area.r2 : area.r1) + down * stride, 0, sheet.value.rows - 1)
      : from.row;
    const col = right
      ? clamp((right > 0 ? area.c2 : area.c1) + right * stride, 0, sheet.value.cols - 1)
      : from.col;
    selecting.closeMenu();
    select({ row, col, kind: shiftKey ? from.kind : 'cell' }, selection.value, { extend: shiftKey });
    if (shiftKey) owedMenu = () => openMenuAtCursor(false);
    void viewport.reveal(row, col);
  }

  function onKeyDown(event: KeyboardEvent): void {
    const { key } = event;
    if (key === 'Escape' && selecting.expanded.value) selecting.collapse();
    else if (event.target !== viewport.scroller.value || blockedBy.value) return;
    else if (key in STEPS) move(STEPS[key], event);
    else if (key === 'Enter') openMenuAtCursor(true);
    else if (key === 'F2') selecting.expand(cursor().row, cursor().col);
    else if (key === ' ' && event.ctrlKey) select({ ...cursor(), kind: event.shiftKey ? 'row' : 'col' });
    else return;
    event.preventDefault();
  }

  useEventListener('mousemove', onMouseMove);
  useEventListener('mouseup', onMouseUp);
  useEventListener('keyup', (event) => {
    if (!MODIFIERS.includes(event.key) || hasModifier(event) || drag) return;
    if (!selecting.expanded.value) owedMenu?.();
    owedMenu = null;
  });

  return { mousedown: onMouseDown, contextmenu: onContextMenu, dblclick: onDoubleClick, keydown: onKeyDown };
}
