// The workbook and the draft of the review, with the drafts that an undo returns to.
import { computed, shallowRef, toRaw, watch } from 'vue';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { liveEntitiesByCell } from '#shared/tables/cell-search.ts';
import { selectedExcelEntities } from '#shared/tables/table-entities.ts';
import { emptySheet } from '#shared/tables/workbook.ts';
import { mergeDetectedExcelEntities } from '../draft/marks.ts';
import { syncExcelPseudonymEntries } from '../draft/pseudonym-sync.ts';
import { createExcelReviewDraft } from '../draft/review-draft.ts';
import type { ExcelReviewDraft, SheetReviewEmit, SheetReviewProps } from '../sheet-review-contract.ts';

const UNDO_STEPS = 20;

export function useSheetDraft(props: SheetReviewProps, emit: SheetReviewEmit) {
  const profiles = useProfilesStore();
  const amounts = computed(() => amountDisplayOf(profiles.inForce));
  const synced = (next: ExcelReviewDraft) => syncExcelPseudonymEntries(next, amounts.value);

  const session = shallowRef(toRaw(props.reviewDocument));
  const book = computed(() => session.value.book);
  const draft = shallowRef(synced(toRaw(props.initialReviewDraft) ?? createExcelReviewDraft(book.value)));
  const earlier: ExcelReviewDraft[] = [];

  const entities = computed(() => draft.value.entities);
  const liveMarks = computed(() => selectedExcelEntities(entities.value));
  const marksByCell = computed(() => liveEntitiesByCell(entities.value));
  const isPreview = computed(() => draft.value.isPreviewMode);
  const isEditable = computed(() => !isPreview.value && !props.recognition);
  /** A run has no record of its progress before its first update. */
  const isRecognising = computed(
    () => props.addTypeLoading || draft.value.recognitionProgress?.status === 'running',
  );
  const sheet = computed(() => {
    const { sheets } = book.value;
    return sheets.find(({ id }) => id === draft.value.activeSheetId) ?? sheets[0] ?? emptySheet('', '', '');
  });

  /** For what an undo leaves alone. */
  function amend(fields: Partial<ExcelReviewDraft>): void {
    const names = Object.keys(fields) as (keyof ExcelReviewDraft)[];
    if (names.every((name) => fields[name] === draft.value[name])) return;
    draft.value = { ...draft.value, ...fields };
    emit('review-state-change');
  }

  function edit(next: ExcelReviewDraft): void {
    if (earlier.push(draft.value) > UNDO_STEPS) earlier.shift();
    amend(synced({ ...next, formulaConsent: false }));
  }

  /** What recognition has found in the meantime stays. */
  function undo(): void {
    const before = earlier.pop();
    if (!before) return;
    const foundSince = entities.value.filter(({ manual, deleted }) => !manual && !deleted);
    const restored = synced(mergeDetectedExcelEntities(before, foundSince).draft);
    const { pseudonymEntries, exportMode, enablePseudonymization, pseudonymStyle, pseudonymTypeActions } =
      restored;
    amend({
      ...{ pseudonymEntries, exportMode, enablePseudonymization, pseudonymStyle, pseudonymTypeActions },
      entities: restored.entities,
      nextImageNumber: restored.nextImageNumber,
      formulaConsent: false,
    });
  }

  function take(next: ExcelReviewDraft): void {
    const unsynced = next.entities.filter(({ deleted, replacement }) => !deleted && !replacement);
    draft.value = syncExcelPseudonymEntries(toRaw(next), amounts.value, unsynced);
  }

  watch(
    () => props.reviewDocument,
    (opened) => {
      session.value = toRaw(opened);
    },
  );

  return {
    ...{
      session,
      book,
      sheet,
      draft,
      entities,
      liveMarks,
      marksByCell,
      isPreview,
      isEditable,
      isRecognising,
      amounts,
    },
    ...{ amend, edit, undo, take, synced },
  };
}

export type SheetDraft = ReturnType<typeof useSheetDraft>;
