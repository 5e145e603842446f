// Ctrl with a click or a drag on the review surface.
import { useEventListener } from '@vueuse/core';
import { computed, shallowRef } from 'vue';
import { groupBy } from '#shared/group-by.ts';
import { clamp } from '#shared/numbers.ts';

const DRAG_FROM = 5;
const TOLERANCE = 1;

export const EDITABLE_OR_DIALOG =
  'input, textarea, select, [contenteditable]:not([contenteditable="false"]), [role="dialog"], [aria-modal="true"]';
const CONTROL = 'button, a[href], [role="button"], [role="link"]';

export interface MarqueeSurface {
  surface?: HTMLElement | null;
  /** Which elements of the surface are highlights. */
  selector: string;
  resolveKey: (element: HTMLElement) => string | null | undefined;
}

export interface MarqueeGestures {
  canStart(): boolean;
  onPlainPress(): void;
  onClick(key: string): void;
  onEnclose(keys: string[]): void;
}

export function highlightsByKey({
  surface,
  selector,
  resolveKey,
}: MarqueeSurface): Map<string, HTMLElement[]> {
  const byKey = groupBy(
    surface?.querySelectorAll<HTMLElement>(selector) ?? [],
    (element) => resolveKey(element) ?? '',
  );
  byKey.delete('');
  return byKey;
}

/** A highlight that wraps is taken only with all its lines. */
function liesInside(elements: HTMLElement[], frame: DOMRect): boolean {
  const boxes = elements
    .flatMap((element) => [...element.getClientRects()])
    .filter((box) => box.width > 0 && box.height > 0);
  const isInside = (box: DOMRect) =>
    Math.max(
      frame.left - box.left,
      frame.top - box.top,
      box.right - frame.right,
      box.bottom - frame.bottom,
    ) <= TOLERANCE;
  return boxes.length > 0 && boxes.every(isInside);
}

export function useMarquee(host: MarqueeSurface, gestures: MarqueeGestures) {
  const drag = shallowRef<{
    x: number;
    y: number;
    key?: string | null;
    isBlank: boolean;
    bounds: DOMRect;
  } | null>(null);
  const marquee = shallowRef<DOMRect | null>(null);
  let swallowsClick = false;

  function endDrag(): void {
    drag.value = null;
    marquee.value = null;
  }

  function onPress(event: MouseEvent): void {
    if (event.button !== 0) return;
    const target = event.target as Element;
    // A click with Meta belongs to the surface, which has a selection of its own.
    if (!event.ctrlKey) {
      gestures.onPlainPress();
      return;
    }
    if (!host.surface || !gestures.canStart() || target.closest(`${EDITABLE_OR_DIALOG}, ${CONTROL}`)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const highlight = target.closest<HTMLElement>(host.selector);
    const key = highlight && host.surface.contains(highlight) ? host.resolveKey(highlight) : null;
    const { clientX: x, clientY: y } = event;
    drag.value = { x, y, key, isBlank: !highlight, bounds: host.surface.getBoundingClientRect() };
  }

  function onMove(event: MouseEvent): void {
    if (!drag.value) return;
    const { x, y, bounds } = drag.value;
    const width = clamp(event.clientX, bounds.left, bounds.right) - x;
    const height = clamp(event.clientY, bounds.top, bounds.bottom) - y;
    if (marquee.value || Math.hypot(width, height) > DRAG_FROM)
      marquee.value = new DOMRect(x, y, width, height);
  }

  function onRelease(event: MouseEvent): void {
    if (event.button !== 0 || !drag.value) return;
    event.stopImmediatePropagation();
    const frame = marquee.value;
    if (frame) {
      const enclosed = [...highlightsByKey(host)].filter(([, elements]) => liesInside(elements, frame));
      gestures.onEnclose(enclosed.map(([key]) => key));
    } else if (drag.value.key) {
      gestures.onClick(drag.value.key);
    }
    // Beside the highlights it is a click like any other; what was picked with Ctrl survives a near miss.
    swallowsClick = !!frame || !drag.value.isBlank;
    endDrag();
    setTimeout(() => {
      swallowsClick = false;
    });
  }

  const surface = () => host.surface;
  const first = { capture: true };
  useEventListener(surface, 'mousedown', onPress, first);
  useEventListener(surface, 'click', (event) => swallowsClick && event.stopImmediatePropagation(), first);
  useEventListener('mousemove', onMove, first);
  useEventListener('mouseup', onRelease, first);
  useEventListener('blur', endDrag);

  return { marquee, isDragging: computed(() => drag.value !== null), endDrag };
}
