// To search the page for a dialog takes a while in a long document, and several listeners ask at every key.
import { onBeforeUnmount, onMounted, shallowReactive } from 'vue';

const open = shallowReactive(new Set<symbol>());

export const isDialogOpen = () => open.size > 0;

export function useOpenDialog(): void {
  const dialog = Symbol('dialog');
  onMounted(() => open.add(dialog));
  // Also called for one that went before it was mounted.
  onBeforeUnmount(() => open.delete(dialog));
}

/** As `covers` names them, the lowest first. */
const LAYERS = ['screen', 'window', 'top'];
const layerOf = ({ dataset }: HTMLElement) => Math.max(0, LAYERS.indexOf(dataset.covers ?? ''));

/** In a layer they lie in the order of the document, so that one may open below another. */
export function overlayInFront(except?: Element | null): HTMLElement | undefined {
  const overlays = [...document.querySelectorAll<HTMLElement>('.ui-dialog-overlay')];
  return overlays
    .filter((overlay) => overlay !== except)
    .sort((a, b) => layerOf(a) - layerOf(b))
    .at(-1);
}

export function isInFront(element: Element | null | undefined): boolean {
  const last = overlayInFront();
  return !last || last.contains(element ?? null);
}
