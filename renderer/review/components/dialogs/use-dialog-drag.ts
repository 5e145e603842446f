// Lets the user move a centred dialog off what it covers, never out of the window.
import { useEventListener, useResizeObserver } from '@vueuse/core';
import { computed, type Ref, shallowRef, watch } from 'vue';
import { clamp } from '#shared/numbers.ts';

const WINDOW_MARGIN = 12;
const CONTROL = 'button, input, select, textarea, a, [role="button"]';

export function useDialogDrag(panel: Readonly<Ref<HTMLElement | null | undefined>>, onStart: () => void) {
  const offset = shallowRef({ x: 0, y: 0 });
  let grip: { x: number; y: number } | null = null;

  function moveTo(x: number, y: number): void {
    const area = panel.value?.parentElement;
    if (!panel.value || !area) return;
    const within = (value: number, spare: number) => {
      const reach = Math.max(0, spare / 2 - WINDOW_MARGIN);
      return clamp(value, -reach, reach);
    };
    offset.value = {
      x: within(x, area.clientWidth - panel.value.offsetWidth),
      y: within(y, area.clientHeight - panel.value.offsetHeight),
    };
  }

  function reclamp(): void {
    moveTo(offset.value.x, offset.value.y);
  }

  function release(): void {
    grip = null;
  }

  useEventListener(panel, 'pointerdown', (event) => {
    const target = event.target as Element;
    const header = target.closest('header');
    if (event.button !== 0 || !header || target.closest(CONTROL)) return;
    header.setPointerCapture(event.pointerId);
    grip = { x: event.clientX - offset.value.x, y: event.clientY - offset.value.y };
    onStart();
  });
  useEventListener(
    panel,
    'pointermove',
    (event) => grip && moveTo(event.clientX - grip.x, event.clientY - grip.y),
  );
  useEventListener(panel, ['pointerup', 'pointercancel'], release);
  useEventListener('resize', reclamp);
  useResizeObserver(panel, reclamp);
  watch(panel, () => {
    release();
    offset.value = { x: 0, y: 0 };
  });

  /** A value for the CSS property `translate`. */
  return computed(() => `${offset.value.x}px ${offset.value.y}px`);
}
