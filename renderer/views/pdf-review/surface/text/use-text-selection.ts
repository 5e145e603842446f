// Selecting with the mouse. Left to itself, the browser jumps to the start of the page whenever the pointer
// passes between two placed spans; here the nearest character is taken.
import { useEventListener } from '@vueuse/core';
import type { Ref } from 'vue';
import type { SelectedText } from '#renderer/review/pages/surface-contract.ts';
import { clamp } from '#shared/numbers.ts';
import { selectedTextOf } from './text-layer.ts';

function nearest(elements: Iterable<Element>, { clientX, clientY }: MouseEvent) {
  let best: { element: Element; x: number; y: number; distance: number } | undefined;
  for (const element of elements) {
    const box = element.getBoundingClientRect();
    const x = clamp(clientX, box.left + 1, box.right - 1);
    const y = clamp(clientY, box.top + 1, box.bottom - 1);
    // Beyond the end of a short line, that line is meant and not its longer neighbour.
    const [along, across] = box.width >= box.height ? [x - clientX, y - clientY] : [y - clientY, x - clientX];
    const distance = Math.abs(along) + 20 * Math.abs(across);
    if (box.width > 0 && (!best || distance < best.distance)) best = { element, x, y, distance };
  }
  return best;
}

function caretNear(root: Element, event: MouseEvent): Range | null {
  const sheets = [...root.querySelectorAll('.pdf-viewer-container')];
  const sheet = sheets.find((each) => each.getBoundingClientRect().bottom >= event.clientY) ?? sheets.at(-1);
  const span = sheet && nearest(sheet.querySelectorAll('.textLayer > span'), event);
  const caret = span && document.caretRangeFromPoint(span.x, span.y);
  return caret?.startContainer.parentElement?.matches('.textLayer > span') ? caret : null;
}

export function useTextSelection(
  root: Readonly<Ref<HTMLElement | null>>,
  onSelected: (selection: SelectedText, event: MouseEvent) => void,
) {
  let press: { anchor: Range | null } | undefined;

  function currentSelection(): SelectedText | null {
    const selection = getSelection();
    return root.value && selection && !selection.isCollapsed
      ? selectedTextOf(root.value, selection.getRangeAt(0))
      : null;
  }

  useEventListener(root, 'mousedown', (event) => {
    const isPlain = event.button === 0 && !event.ctrlKey && !event.metaKey;
    if (!isPlain || !root.value || !(event.target as Element).closest('.textLayer')) return;
    press = { anchor: null };
    // A double click takes a word, which the browser does well.
    if (event.detail > 1) return;
    event.preventDefault();
    root.value.focus({ preventScroll: true });
    // At once and not by a binding: the boxes must let the next line's look-up through.
    root.value.dataset.selecting = '';
    press.anchor = caretNear(root.value, event);
    getSelection()?.removeAllRanges();
  });
  useEventListener(window, 'mousemove', (event) => {
    const focus = press?.anchor && root.value && caretNear(root.value, event);
    if (!focus || !press?.anchor) return;
    const { startContainer, startOffset } = press.anchor;
    getSelection()?.setBaseAndExtent(startContainer, startOffset, focus.startContainer, focus.startOffset);
  });
  useEventListener(window, 'mouseup', (event) => {
    if (!press) return;
    press = undefined;
    delete root.value?.dataset.selecting;
    const selection = currentSelection();
    if (selection) onSelected(selection, event);
  });
  useEventListener(root, 'contextmenu', (event) => {
    event.preventDefault();
    const selection = currentSelection();
    if (selection) onSelected(selection, event);
  });

  return { currentSelection };
}
