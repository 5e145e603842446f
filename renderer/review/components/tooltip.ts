// The page's one tooltip, shown for any element with a `data-tip`. Its `data-tip-dir`, or that of an element around it,
// can be "left" or "below".
import './tooltip.css';
import { useEventListener } from '@vueuse/core';
import { type MaybeRefOrGetter, onScopeDispose } from 'vue';
import { clamp } from '#shared/numbers.ts';

const SHOW_DELAY_MS = 350;
const GAP = 6;
const WINDOW_MARGIN = 8;
/** A tip that would stand higher than this would lie under the title bar. */
const HIGHEST_TOP = 44;

let tip: HTMLElement | null = null;
let anchor: HTMLElement | null = null;
let showTimer: ReturnType<typeof setTimeout> | undefined;

function showTooltip(element: HTMLElement): void {
  hideTooltip();
  const text = element.dataset.tip;
  if (!text) return;
  anchor = element;
  tip ??= document.body.appendChild(Object.assign(document.createElement('div'), { role: 'tooltip' }));
  tip.className = 'pep-tip';
  tip.textContent = text;
  place(tip, element);
  const delay = matchMedia('(prefers-reduced-motion: reduce)').matches ? 0 : SHOW_DELAY_MS;
  showTimer = setTimeout(() => element.isConnected && tip?.classList.add('show'), delay);
}

function hideTooltip(): void {
  anchor = null;
  clearTimeout(showTimer);
  tip?.classList.remove('show');
}

/** Gives every element with a `data-tip` below `root` its tip, on hover and on focus. */
export function installTooltips(root: MaybeRefOrGetter<HTMLElement | null | undefined>): void {
  useEventListener(root, ['mouseover', 'focusin'], (event) => {
    const { target, type, relatedTarget } = event as MouseEvent | FocusEvent;
    const element = (target as Element).closest<HTMLElement>('[data-tip]');
    // The focus comes from nowhere when it is given back, to a control that was just used.
    if (!element || (type === 'focusin' && !relatedTarget)) hideTooltip();
    else if (element !== anchor) showTooltip(element);
  });
  useEventListener(root, ['mouseout', 'focusout'], (event) => {
    if (!anchor?.contains((event as MouseEvent | FocusEvent).relatedTarget as Node | null)) hideTooltip();
  });
  // The anchor may move or go with either, and would then never report that it was left.
  useEventListener(root, ['click', 'wheel'], hideTooltip, { capture: true, passive: true });
  onScopeDispose(() => {
    hideTooltip();
    tip?.remove();
    tip = null;
  });
}

function place(element: HTMLElement, target: HTMLElement): void {
  const box = target.getBoundingClientRect();
  const { offsetWidth: width, offsetHeight: height } = element;
  let left = box.left - WINDOW_MARGIN - width;
  let top = box.top + (box.height - height) / 2;
  const direction = target.closest<HTMLElement>('[data-tip-dir]')?.dataset.tipDir;
  if (direction === 'left') {
    element.classList.add('is-left');
  } else {
    const above = box.top - height - GAP;
    const isBelow = direction === 'below' || above < HIGHEST_TOP;
    element.classList.toggle('is-below', isBelow);
    top = isBelow ? box.bottom + GAP : above;
    left = clamp(box.left + (box.width - width) / 2, WINDOW_MARGIN, innerWidth - WINDOW_MARGIN - width);
  }
  element.style.left = `${Math.round(left)}px`;
  element.style.top = `${Math.round(top)}px`;
}
