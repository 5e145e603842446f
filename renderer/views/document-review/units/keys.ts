// The keyboard of the review.
import type { Ref } from 'vue';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { useReviewKeyboard } from '#renderer/review/screen/review-keys.ts';
import type { ReviewEmit } from '../review-contract.ts';
import type { Deletion } from './deletion.ts';
import type { Navigation } from './navigation.ts';
import type { Pane } from './pane.ts';
import type { SelectionAdd } from './selection-add.ts';

interface Needs {
  root: Readonly<Ref<HTMLElement | null>>;
  blockedBy: Readonly<Ref<string>>;
  detailEntity: Ref<ReviewEntity | undefined>;
  pane: Pane;
  navigation: Navigation;
  deletion: Deletion;
  selectionAdd: SelectionAdd;
  undo(): unknown;
}

export function useReviewKeys(
  emit: ReviewEmit,
  { root, blockedBy, detailEntity, pane, navigation, deletion, selectionAdd, undo }: Needs,
): void {
  const { selection, search } = navigation;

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

  useReviewKeyboard({
    root,
    blockedBy,
    isSearchOpen: pane.isSearchOpen,
    chosenText() {
      const popup = selectionAdd.popup.value;
      return popup
        ? { text: popup.spot.text, type: selectionAdd.popupType.value }
        : selection.selectedEntity.value;
    },
    keepForDictionary: (draft) => emit('cache-dictionary-draft', draft),
    hasPlace: () => search.docSearchCount.value > 0 || !!selection.selectedEntity.value,
    step,
    stepThroughEntities: selection.stepThroughEntities,
    leaveEverything,
    deleteSelected: deletion.deleteByKeyboard,
    undo,
    editActionOf(key) {
      if (key === 'v' && deletion.contextMenu.value)
        return () => (detailEntity.value = deletion.takeMenuEntity());
      const adds = key === 'n' || (key === 'enter' && selectionAdd.popup.value);
      return adds ? selectionAdd.addSelectionEntity : undefined;
    },
  });
}
