// Space held over a picture makes the mouse a hand that moves it. Tapped, the key does what it does in every review.
import { useEventListener } from '@vueuse/core';
import { type Ref, shallowRef } from 'vue';
import { swallowClick } from '#renderer/review/pages/overlay/use-overlay-drag.ts';

const TEXT_FIELD = 'input, textarea, select, [contenteditable="true"]';

export function usePictureHand(
  scroller: Readonly<Ref<HTMLElement | null>>,
  onTap: (event: KeyboardEvent) => void,
) {
  const isHand = shallowRef(false);
  /** A clicked button keeps the focus. Space means it only until the mouse has gone on to the picture. */
  let isPointedAt = false;
  let held: MouseEvent | null = null;
  let hasMoved = false;

  const isOnPicture = ({ target }: Event) => !!scroller.value?.contains(target as Node);

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== ' ') return;
    if (!isHand.value) {
      if (!isPointedAt || (event.target as Element).closest(TEXT_FIELD)) return;
      isHand.value = true;
      hasMoved = false;
    }
    event.preventDefault();
  }
  // Before the keys of the review.
  useEventListener(document, 'keydown', onKeyDown, { capture: true });
  useEventListener(document, 'keyup', (event) => {
    if (event.key !== ' ' || !isHand.value) return;
    isHand.value = false;
    if (!held && !hasMoved) onTap(event);
  });
  useEventListener(document, 'focusin', (event) => {
    isPointedAt &&= isOnPicture(event);
  });

  useEventListener(scroller, 'mousedown', (event) => {
    if (isHand.value && event.button === 0) held = event;
  });
  useEventListener(window, 'mousemove', (event) => {
    isPointedAt = isOnPicture(event);
    if (!held) return;
    scroller.value?.scrollBy(held.clientX - event.clientX, held.clientY - event.clientY);
    held = event;
    hasMoved = true;
  });
  useEventListener(window, 'mouseup', () => {
    if (held && hasMoved) swallowClick();
    held = null;
  });
  useEventListener(window, 'blur', () => {
    isHand.value = false;
    held = null;
  });

  return isHand;
}
