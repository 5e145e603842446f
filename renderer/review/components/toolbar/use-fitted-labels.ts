// Shows the text labels of as many tools as fit; the others keep their icon and get a hover hint.
import { useResizeObserver } from '@vueuse/core';
import { nextTick, onMounted, type Ref, shallowRef, type WatchSource, watch } from 'vue';

const LABEL_PRIORITY = [
  'rect',
  'circle',
  'batch',
  'check',
  'elements',
  'remove-restore',
  'remove',
  'rotate',
  'search',
  // All that it does is to say why nothing can be removed, so it is shown only when there is room for its label too.
  'fixed-elements',
];
const COMPACT_BELOW = 600;
const LABELS_ABOVE = 460;

type ElementRef = Readonly<Ref<HTMLElement | null>>;

/** @param contents Whatever changes the room that the tools need or have, besides the bar's size. */
export function useFittedLabels(bar: ElementRef, tools: ElementRef, contents: WatchSource[]) {
  const labelled = shallowRef<readonly string[]>([]);
  const isCompact = shallowRef(false);
  let latestPass = 0;

  // Every step waits for a render only, not for a frame, so the user sees nothing but the result.
  async function fit(): Promise<void> {
    const pass = ++latestPass;
    const group = tools.value;
    if (!bar.value || !group) return;
    const width = bar.value.clientWidth;
    isCompact.value = width < COMPACT_BELOW;
    labelled.value = [];
    if (width <= LABELS_ABOVE) return;
    for (const key of LABEL_PRIORITY.filter((each) => group.querySelector(`[data-key="${each}"]`))) {
      labelled.value = [...labelled.value, key];
      await nextTick();
      if (pass !== latestPass) return;
      if (group.scrollWidth > group.clientWidth) {
        labelled.value = labelled.value.slice(0, -1);
        return;
      }
    }
  }

  onMounted(fit);
  useResizeObserver(bar, fit);
  watch(contents, fit, { flush: 'post' });
  return { labelled, isCompact };
}
