// What the sidebar shows beside a spreadsheet: the marks, or in the preview how they are replaced.
import { computed } from 'vue';
import type { FindingsList, PreviewRules } from '#renderer/review/screen/sidebar-contract.ts';
import { markListsOf } from '../draft/cell-marks.ts';
import { isPicture, listedMarks, marksBehindOthers, textInCell } from '../draft/marks.ts';
import type { SheetReview } from '../use-sheet-review.ts';

export function useSheetSidebar({ state, selecting, marking, search, audit, preview }: SheetReview) {
  const lists = computed(() => markListsOf(state.entities.value));
  const behindOthers = computed(() => marksBehindOthers(lists.value.live, lists.value.besideValues));
  const entities = computed(() => {
    const { live, besideValues } = lists.value;
    const listed = listedMarks(live, behindOthers.value);
    if (!besideValues.some(isPicture)) return listed;
    return listed.map((mark) => (isPicture(mark) ? { ...mark, text: mark.replacement || '图片' } : mark));
  });

  /** With those that the list leaves out, once nothing else of their cell is masked for the same text. */
  function withHidden(ids: readonly string[]): { id: string }[] {
    const going = new Set(ids);
    const behind = new Map(behindOthers.value);
    if (behind.size > 0)
      for (const mark of state.liveMarks.value)
        if (mark.target === 'value' && !going.has(mark.id)) behind.delete(textInCell(mark));
    return [...ids.map((id) => ({ id })), ...[...behind.values()].flat()];
  }

  const list = computed((): FindingsList => {
    const { hasDeleted } = lists.value;
    return {
      entities: entities.value,
      selectedId: state.draft.value.selectedEntityId,
      documentKey: state.session.value.sessionId,
      preserveOccurrenceOrder: true,
      // A tick and "nothing found" would vouch for cells that were never read.
      isUnfinished:
        state.isRecognising.value || (!hasDeleted && !!state.draft.value.automaticDetectionIncomplete),
      hasDeleted,
      select: selecting.selectMark,
      remove: ({ ids }) => marking.deleteMarks(withHidden(ids)),
      searchFor: search.searchFor,
      inspect: audit.open,
      tell: (text) => marking.tell(text, false),
    };
  });

  const { entries, mode, setPreviewMode, ...changes } = preview;
  const rules = computed((): PreviewRules | null =>
    state.isPreview.value
      ? {
          ...changes,
          mode: mode.value,
          entries: entries.value,
          isNamePart: state.isNamePart.value,
          leave: () => setPreviewMode(false),
        }
      : null,
  );
  return { list, rules };
}
