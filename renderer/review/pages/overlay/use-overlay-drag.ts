// One drag of the mouse on a page. Until its release only this page knows of it.
import { useEventListener } from '@vueuse/core';
import { computed, shallowRef } from 'vue';
import type { Point, Rect } from '#shared/geometry/boxes.ts';

/** A hand that clicks moves a little. */
const DRAG_FROM = 3;

export interface Gesture {
  /** The key of the box that is dragged; none while a new one is drawn. */
  boxKey?: string;
  rectAt(from: Point, to: Point): Rect;
  finish(rect: Rect, event: MouseEvent): void;
}

export function useOverlayDrag(page: () => Element | null) {
  const drag = shallowRef<{ gesture: Gesture; from: Point; rect?: Rect } | null>(null);

  // Measured anew each time, since the wheel may scroll the page under a held button.
  function pointOf({ clientX, clientY }: MouseEvent): Point {
    const { left, top } = page()!.getBoundingClientRect();
    return [clientX - left, clientY - top];
  }

  function onMove(event: MouseEvent): void {
    if (!drag.value) return;
    const { gesture, from, rect } = drag.value;
    const to = pointOf(event);
    if (rect || Math.hypot(to[0] - from[0], to[1] - from[1]) >= DRAG_FROM) {
      drag.value = { gesture, from, rect: gesture.rectAt(from, to) };
    }
  }

  function onRelease(event: MouseEvent): void {
    onMove(event);
    const ended = drag.value;
    drag.value = null;
    if (!ended?.rect) return;
    swallowClick();
    ended.gesture.finish(ended.rect, event);
  }

  const cancel = () => {
    drag.value = null;
  };
  const target = computed(() => (drag.value ? window : null));
  useEventListener(target, 'mousemove', onMove);
  useEventListener(target, 'mouseup', onRelease);
  useEventListener(target, 'blur', cancel);

  return {
    dragged: computed(() => drag.value?.rect && { boxKey: drag.value.gesture.boxKey, rect: drag.value.rect }),
    start(event: MouseEvent, gesture: Gesture): void {
      drag.value = { gesture, from: pointOf(event) };
    },
    cancel,
  };
}

/** The click that follows the release of a drag would close the menu that the drag has just opened. */
export function swallowClick(): void {
  const swallow = (event: Event) => event.stopPropagation();
  window.addEventListener('click', swallow, { capture: true, once: true });
  setTimeout(() => window.removeEventListener('click', swallow, true));
}
