// Ctrl+A means the document, or what the dialog in front says. The browser would take every label of the interface.
import { useEventListener } from '@vueuse/core';
import { TEXT_FIELD } from '#renderer/review/screen/review-keys.ts';

export function useSelectAll(): void {
  useEventListener('keydown', (event) => {
    const { key, ctrlKey, metaKey, shiftKey, altKey, target } = event;
    if (key.toLowerCase() !== 'a' || !(ctrlKey || metaKey) || shiftKey || altKey) return;
    if (event.defaultPrevented || (target instanceof Element && target.closest(TEXT_FIELD))) return;
    event.preventDefault();
    const shown = [...document.querySelectorAll('[aria-modal="true"], [role="document"]')].filter((part) =>
      part.checkVisibility({ visibilityProperty: true }),
    );
    const part = shown.findLast((each) => each.matches('[aria-modal="true"]')) ?? shown.at(0);
    if (part) getSelection()?.selectAllChildren(part);
  });
}
