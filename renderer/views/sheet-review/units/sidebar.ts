// What the sidebar shows beside a spreadsheet: the marks, or in the preview how they are replaced.
import { computed } from 'vue';
import type { FindingsList, PreviewRules } from '#renderer/review/screen/sidebar-contract.ts';
import { groupBy } from '#shared/group-by.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import { isPicture } from '../draft/marks.ts';
import type { SheetReview } from '../use-sheet-review.ts';

const textInCell = ({ sheetId, cellRef, type, text }: TableEntity) =>
  [sheetId, cellRef, type, text].join('\n');

/** Those in the text of a formula whose cell shows the same: ="青禾商贸"&A2. Both are masked, and the user sees one. */
function marksBehindOthers(marks: readonly TableEntity[]): ReadonlyMap<string, TableEntity[]> {
  const inFormulas = marks.filter(({ target }) => target === 'formula');
  if (inFormulas.length === 0) return new Map();
  const shown = new Set(marks.flatMap((mark) => (mark.target === 'value' ? textInCell(mark) : [])));
  return groupBy(
    inFormulas.filter((mark) => shown.has(textInCell(mark))),
    textInCell,
  );
}

export function useSheetSidebar({ state, selecting, marking, search, audit, preview }: SheetReview) {
  const behindOthers = computed(() => marksBehindOthers(state.liveMarks.value));
  const entities = computed(() => {
    const hidden = new Set([...behindOthers.value.values()].flat());
    const listed =
      hidden.size > 0 ? state.liveMarks.value.filter((mark) => !hidden.has(mark)) : state.liveMarks.value;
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
