// To search the page for a dialog takes a while in a long document, and several listeners ask at every key.
import { onBeforeUnmount, onMounted } from 'vue';

const open = new Set<symbol>();

export const isDialogOpen = () => open.size > 0;

export function useOpenDialog(): void {
  const dialog = Symbol('dialog');
  onMounted(() => open.add(dialog));
  // Also called for one that went before it was mounted.
  onBeforeUnmount(() => open.delete(dialog));
}

/** They lie in the order of the document, so that one may open below another. */
export function isInFront(element: Element | null | undefined): boolean {
  const last = [...document.querySelectorAll('.ui-dialog-overlay')].at(-1);
  return !last || last.contains(element ?? null);
}
