// Zooming a picture with wheel and keys. What stood in the middle of the view stays there.
import { useEventListener } from '@vueuse/core';
import { nextTick, type Ref, watch } from 'vue';
import { isDialogOpen } from '#renderer/design/open-dialogs.ts';
import type { ZoomBounds } from '#renderer/review/pages/units/pane.ts';
import { clamp } from '#shared/numbers.ts';

export const PICTURE_ZOOM: ZoomBounds = { least: 0.1, most: 5, step: 1.2, multiplies: true };
/** The travel of one notch; a touchpad sends many small parts of it. */
const WHEEL_NOTCH = 100;
/**
 * Zero means back to full size and is a valid entry, so the lookup below is compared with
 * undefined and not tested for truth.
 */
const KEY_STEPS: Record<string, number | undefined> = { '+': 1, '=': 1, '-': -1, 0: 0 };

export const allowedZoom = (zoom: number): number => clamp(zoom, PICTURE_ZOOM.least, PICTURE_ZOOM.most);

interface Needs {
  scroller: Readonly<Ref<HTMLElement | null>>;
  sheet: Readonly<Ref<HTMLElement | null>>;
  zoom(): number | null | undefined;
  setZoom(zoom: number): void;
}

export function usePictureZoom({ scroller, sheet, zoom, setZoom }: Needs): void {
  // Steps multiply: from 1, one step gives 1.2 and two give 1.44. From 4.5, one step would give
  // 5.4 and is held at 5.
  const zoomBy = (steps: number) => setZoom(allowedZoom((zoom() ?? 1) * PICTURE_ZOOM.step ** steps));

  function onWheel(event: WheelEvent): void {
    if (!event.ctrlKey && !event.metaKey) return;
    event.preventDefault();
    zoomBy(clamp(-event.deltaY / WHEEL_NOTCH, -1, 1));
  }
  // In a passive listener `preventDefault` has no effect, and the browser would zoom the whole
  // window as well.
  useEventListener(scroller, 'wheel', onWheel, { passive: false });

  useEventListener(document, 'keydown', (event) => {
    const steps = KEY_STEPS[event.key];
    if (steps === undefined || !(event.ctrlKey || event.metaKey)) return;
    if (!scroller.value?.checkVisibility() || isDialogOpen()) return;
    event.preventDefault();
    if (steps === 0) setZoom(1);
    else zoomBy(steps);
  });

  // The watcher runs before Vue updates the page, so the first measurement is of the old size and
  // the one after `nextTick` of the new.
  watch(zoom, async (_now, earlier) => {
    const [view, page] = [scroller.value, sheet.value];
    if (!earlier || !view || !page) return;
    const { x, y, width, height } = view.getBoundingClientRect();
    const [middleX, middleY] = [x + width / 2, y + height / 2];
    const before = page.getBoundingClientRect();
    const wasAtTop = view.scrollTop === 0;
    await nextTick();
    const after = page.getBoundingClientRect();
    const growth = after.width / before.width;
    // With the middle at 500, the sheet's left edge at 100 before and after, and growth 1.2, the
    // point moves to 580, so the view scrolls by 80.
    view.scrollBy(
      after.x + (middleX - before.x) * growth - middleX,
      wasAtTop ? 0 : after.y + (middleY - before.y) * growth - middleY,
    );
  });
}
