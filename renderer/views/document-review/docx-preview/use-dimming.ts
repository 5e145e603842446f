// While a finding is selected the marks of other texts are dimmed. One class on the surface would restyle every mark
// of the document at each click, so it is set only on the parts that are near the view, and on others as they come.
import { useIntersectionObserver } from '@vueuse/core';
import { type Ref, shallowRef, type WatchSource, watch } from 'vue';

const PARTS = 'section.docx > article > div, section.docx > :not(article), .docx-other-content';

/** The parts are looked up again whenever `drawing` changes. */
export function useDimming(
  scroller: Readonly<Ref<HTMLElement | null>>,
  isDimming: () => boolean,
  drawing: WatchSource[],
): void {
  const parts = shallowRef<HTMLElement[]>([]);
  const near = new Set<Element>();
  const update = (part: Element) => part.classList.toggle('dims-marks', isDimming());

  useIntersectionObserver(
    parts,
    (entries) => {
      for (const { target, isIntersecting } of entries) {
        if (isIntersecting) {
          near.add(target);
          update(target);
        } else near.delete(target);
      }
    },
    { root: scroller, rootMargin: '100%' },
  );
  watch(isDimming, () => near.forEach(update));
  watch(drawing, () => {
    near.clear();
    parts.value = [...(scroller.value?.querySelectorAll<HTMLElement>(PARTS) ?? [])];
  });
}
