// What the keys of a review do on pages.
import type { Ref } from 'vue';
import { useReviewKeyboard } from '#renderer/review/screen/review-keys.ts';
import type { PageReviewEmit } from '../page-review-contract.ts';
import type { PageSearch } from '../search/use-page-search.ts';
import type { PageTools } from '../tools/use-page-tools.ts';
import type { PageDeletion } from './deletion.ts';
import type { PageNavigation } from './navigation.ts';
import type { PagePane } from './pane.ts';

interface Needs {
  emit: PageReviewEmit;
  blockedBy: Readonly<Ref<string>>;
  pane: PagePane;
  navigation: PageNavigation;
  search: PageSearch;
  deletion: PageDeletion;
  tools: PageTools;
  closeSearch(): void;
  undo(): unknown;
}

export function usePageKeys(
  { emit, blockedBy, pane, navigation, search, deletion, tools, closeSearch, undo }: Needs,
  root: Readonly<Ref<HTMLElement | null>>,
): void {
  const { selection } = navigation;
  const { popup, popupType, addSelectionHere } = tools.selectionAdd;
  useReviewKeyboard({
    root,
    blockedBy,
    isSearchOpen: pane.isSearchOpen,
    chosenText: () =>
      popup.value ? { text: popup.value.text, type: popupType.value } : selection.selectedEntity.value,
    keepForDictionary: (draft) => emit('cache-dictionary-draft', draft),
    hasPlace: () => search.count.value > 0 || !!selection.selectedEntity.value,
    step(direction) {
      if (search.count.value > 0) search[direction === 'next' ? 'next' : 'previous']();
      else if (!selection.cycleSelectedEntityGroup(direction)) selection.selectVisibleEntityEdge(direction);
    },
    stepThroughEntities: selection.stepThroughEntities,
    leaveEverything() {
      if (tools.cancelDrawing()) return;
      pane.dismiss();
      selection.clearSelection();
      closeSearch();
    },
    deleteSelected: deletion.deleteByKeyboard,
    undo,
    editActionOf: (key) => (['n', 'enter'].includes(key) && popup.value ? addSelectionHere : undefined),
  });
}
