// What the sidebar shows beside a spreadsheet: the marks, or in the preview how they are replaced.
import { computed } from 'vue';
import type { FindingsList, PreviewRules } from '#renderer/review/screen/sidebar-contract.ts';
import { isPicture } from '../draft/marks.ts';
import type { SheetReview } from '../use-sheet-review.ts';

export function useSheetSidebar({ state, selecting, marking, search, audit, preview }: SheetReview) {
  const entities = computed(() =>
    state.liveMarks.value.map((mark) =>
      isPicture(mark) ? { ...mark, text: mark.replacement || '图片' } : mark,
    ),
  );

  const list = computed((): FindingsList => {
    const hasDeleted = state.entities.value.some(({ deleted }) => deleted);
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
      remove: ({ ids }) => marking.deleteMarks(ids.map((id) => ({ id }))),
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
