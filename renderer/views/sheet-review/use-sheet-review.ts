// Joins the units of the review of a spreadsheet.

import { computed, type Ref } from 'vue';
import { useReviewKeyboard } from '#renderer/review/screen/review-keys.ts';
import { SHOWN_BEFORE_DELETION } from '#renderer/review/screen/undo-texts.ts';
import { inReadingOrder, isPicture } from './draft/marks.ts';
import type { SheetContent } from './grid/drawn-cells.ts';
import { useViewport } from './grid/viewport.ts';
import type {
  SheetPlace,
  SheetReviewEmit,
  SheetReviewHandle,
  SheetReviewProps,
} from './sheet-review-contract.ts';
import { useSheetApproval } from './units/approval.ts';
import { useSheetAudit } from './units/audit.ts';
import { useFailureActions } from './units/failure-actions.ts';
import { useFormulas } from './units/formulas.ts';
import { useMarking } from './units/marking.ts';
import { useOperations } from './units/operations.ts';
import { useSheetPreview } from './units/preview.ts';
import { useSheetSearch } from './units/search.ts';
import { useSelecting } from './units/selecting.ts';
import { useSheetDraft } from './units/sheet-draft.ts';
import { useVisibleCells } from './units/visible-cells.ts';

export function useSheetReview(
  props: SheetReviewProps,
  emit: SheetReviewEmit,
  root: Readonly<Ref<HTMLElement | null>>,
) {
  const state = useSheetDraft(props, emit);
  const operations = useOperations(state);
  const viewport = useViewport(state.sheet);
  const visible = useVisibleCells(state, viewport, operations);
  const selecting = useSelecting(state, viewport, visible, operations);
  const marking = useMarking(state, visible, selecting, operations);
  const search = useSheetSearch(state, selecting, operations);
  const audit = useSheetAudit(state, selecting, operations);
  const formulas = useFormulas(state, operations);
  const preview = useSheetPreview(props, emit, state, marking);
  const approval = useSheetApproval(state, preview.setPreviewMode);
  const failures = useFailureActions(emit, {
    state,
    operations,
    selecting,
    marking,
    search,
    audit,
    formulas,
  });

  const content = computed<SheetContent>(() => ({
    sheet: state.sheet.value,
    cells: visible.cells.value,
    marks: state.shownMarks.value,
    covers: selecting.pictureMarks.value,
    linked: formulas.linkedCells.value,
    found: search.foundCells.value,
    currentHit: search.current.value,
    isPreview: state.isPreview.value,
  }));

  const marksInReadingOrder = computed(() =>
    inReadingOrder(
      state.entities.value,
      state.book.value.sheets.map(({ id }) => id),
    ),
  );

  /** Deleted marks keep their place, so that the steps go on from there. */
  function stepThroughEntities(step: 1 | -1): void {
    const all = marksInReadingOrder.value;
    const live = new Set(state.liveMarks.value);
    const from = all.findIndex(({ id }) => id === state.draft.value.selectedEntityId);
    const marks = all
      .slice(from + 1)
      .concat(all.slice(0, from + 1))
      .filter((mark) => live.has(mark));
    const isOnMark = live.has(all[from]);
    selecting.selectMark((step > 0 ? marks[0] : marks.at(isOnMark ? -2 : -1))?.id);
  }

  function deleteByKeyboard(): void {
    const marks = selecting.chosenMarks();
    if (marks.length === 0 || marks.some(selecting.isInSight)) {
      marking.deleteMarks(marks);
      return;
    }
    selecting.locate(marks[0], false);
    marking.tell(SHOWN_BEFORE_DELETION, false);
  }

  function locateAuditMatch(place: SheetPlace): void {
    audit.close();
    selecting.locate(place);
  }

  useReviewKeyboard({
    root,
    blockedBy: state.blockedBy,
    isSearchOpen: search.isOpen,
    chosenText() {
      const span = selecting.textSelection.value;
      return span
        ? { text: span.text, type: marking.type.value }
        : selecting.marksInSelection.value.find((mark) => !isPicture(mark));
    },
    keepForDictionary: (rule) => emit('cache-dictionary-draft', rule),
    hasPlace: () => !!search.current.value,
    step: (direction) =>
      (search.current.value ? search.step : stepThroughEntities)(direction === 'next' ? 1 : -1),
    stepThroughEntities,
    leaveEverything() {
      selecting.clear();
      search.isOpen.value = false;
    },
    deleteSelected: deleteByKeyboard,
    undo: () => props.recognition || marking.undo(),
    editActionOf: () => undefined,
  });

  const handle: SheetReviewHandle = {
    async triggerConfirm() {
      selecting.clear();
      if (approval.ensurePseudonymReviewApproval()) emit('review-complete');
    },
    settled: state.settled,
    getReviewDraft() {
      state.settle();
      return state.draft.value;
    },
    applyReviewDraft: approval.applyReviewDraft,
    setPreviewMode: approval.showPreview,
    isPreviewMode: () => state.isPreview.value,
    deleteEntitiesByIds: (ids) => marking.deleteMarks(ids.map((id) => ({ id }))),
    focusMarkdownReviewTargets: async (targets) =>
      targets.some(({ entityId }) => selecting.selectMark(entityId)),
    locateAuditMatch,
    recoverTable: (rebind) => failures.recover('main', rebind),
    confirmFormulaExport: formulas.confirmExport,
  };

  return {
    ...{ props, emit, handle, content, state, operations, viewport, visible },
    ...{ selecting, marking, search, audit, formulas, preview, failures },
  };
}

export type SheetReview = ReturnType<typeof useSheetReview>;
