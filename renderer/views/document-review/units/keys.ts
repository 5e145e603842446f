// The keyboard of the review.
import { useEventListener } from '@vueuse/core';
import { nextTick, type Ref } from 'vue';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import type { ReviewEmit } from '../review-contract.ts';
import type { Deletion } from './deletion.ts';
import type { Navigation } from './navigation.ts';
import type { Pane } from './pane.ts';
import type { SelectionAdd } from './selection-add.ts';

const TEXT_FIELD = 'input:not([type="checkbox"], [type="radio"]), textarea, select, [contenteditable="true"]';
/** These have their own use for Space. */
const PRESSABLE = 'button, input, [role="button"], [role="treeitem"]';
/** And these for the arrows. */
const ARROW_USER =
  'input, [role="menu"], [role="listbox"], [role="radiogroup"], [role="tree"], [role="combobox"]';

interface Needs {
  root: Readonly<Ref<HTMLElement | null>>;
  isEditable: Readonly<Ref<boolean>>;
  detailEntity: Ref<ReviewEntity | undefined>;
  pane: Pane;
  navigation: Navigation;
  deletion: Deletion;
  selectionAdd: SelectionAdd;
}

export function useReviewKeys(
  emit: ReviewEmit,
  { root, isEditable, detailEntity, pane, navigation, deletion, selectionAdd }: Needs,
): void {
  const toast = useToastStore();
  const { selection, search } = navigation;

  async function openSearch(): Promise<void> {
    pane.isSearchOpen.value = true;
    await nextTick();
    const input = root.value?.querySelector<HTMLInputElement>('.canvas-toolbar .right input');
    input?.focus();
    input?.select();
  }

  function keepAsDictionaryDraft(): void {
    const popup = selectionAdd.popup.value;
    const chosen = popup
      ? { text: popup.spot.text, type: selectionAdd.popupType.value }
      : selection.selectedEntity.value;
    if (chosen)
      emit('cache-dictionary-draft', { text: chosen.text.trim(), type: chosen.type, ruleType: 'whitelist' });
    else toast.error('请先选中文本或选中实体');
  }

  function leaveEverything(): void {
    deletion.contextMenu.value = null;
    selectionAdd.cancelSelection();
    selection.clearSelection();
    pane.closeSearch();
    pane.isDrawing.value = false;
  }

  function step(direction: 'next' | 'prev'): void {
    if (search.docSearchCount.value > 0) search.navDocSearchInScope(direction);
    else if (!selection.cycleSelectedEntityGroup(direction)) selection.selectVisibleEntityEdge(direction);
  }

  function actionOf(
    { key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent,
    target: Element,
  ): (() => unknown) | undefined {
    const name = key.toLowerCase();
    if (name === 'escape') return leaveEverything;
    if ((ctrlKey || metaKey) && name === 'f') return openSearch;
    if (altKey || target.closest(TEXT_FIELD)) return undefined;
    if (ctrlKey || metaKey) return name === 'c' ? keepAsDictionaryDraft : undefined;
    const hasPlace = search.docSearchCount.value > 0 || !!selection.selectedEntity.value || isEditable.value;
    if ((name === 'arrowdown' || name === 'arrowup') && hasPlace && !target.closest(ARROW_USER)) {
      return () => step(name === 'arrowdown' ? 'next' : 'prev');
    }
    if (name === ' ' && !target.closest(PRESSABLE))
      return () => navigation.stepThroughEntities(shiftKey ? -1 : 1);
    if (!isEditable.value) return undefined;
    if (['d', 'delete', 'backspace'].includes(name)) return deletion.deleteByKeyboard;
    if (name === 'v' && deletion.contextMenu.value)
      return () => (detailEntity.value = deletion.takeMenuEntity());
    return name === 'n' ? selectionAdd.addSelectionEntity : undefined;
  }

  useEventListener(document, 'keydown', (event) => {
    // Behind a dialog a stray Backspace would delete a finding unseen.
    const isCovered = !root.value?.checkVisibility() || document.querySelector('[aria-modal="true"]');
    if (isCovered || event.defaultPrevented || event.isComposing || !(event.target instanceof Element))
      return;
    const action = actionOf(event, event.target);
    if (!action) return;
    event.preventDefault();
    action();
  });
}
