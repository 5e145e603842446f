// The workbook and the draft of the review, with the drafts that an undo returns to.
import { computed, shallowRef, toRaw, watch } from 'vue';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { selectedExcelEntities, type TableEntity } from '#shared/tables/table-entities.ts';
import { emptySheet } from '#shared/tables/workbook.ts';
import { followCellMarks } from '../draft/cell-marks.ts';
import { mergeDetectedExcelEntities } from '../draft/marks.ts';
import { syncExcelPseudonymEntries } from '../draft/pseudonym-sync.ts';
import { createExcelReviewDraft } from '../draft/review-draft.ts';
import type { ExcelReviewDraft, SheetReviewEmit, SheetReviewProps } from '../sheet-review-contract.ts';

const UNDO_STEPS = 20;

const SHARED_FIELDS = ['pseudonymEntries', 'exportMode', 'pseudonymStyle', 'pseudonymTypeActions'] as const;

/** Undefined when something has changed that all marks depend on. */
function changedMarks(before: ExcelReviewDraft, next: ExcelReviewDraft): TableEntity[] | undefined {
  if (SHARED_FIELDS.some((field) => before[field] !== next[field])) return undefined;
  return next.entities.filter((mark, index) => mark !== before.entities[index]);
}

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
  const cellMarksOf = followCellMarks();
  const marksByCell = computed(() => cellMarksOf(entities.value));
  const isPreview = computed(() => draft.value.isPreviewMode);
  const isEditable = computed(() => !isPreview.value && !props.recognition);
  /** A run has no record of its progress before its first update. */
  const isRecognising = computed(
    () => props.addTypeLoading || draft.value.recognitionProgress?.status === 'running',
  );
  /**
   * The marks for what the back end does unasked. A run over a large table adds some each second, and to send hundreds
   * of thousands as often would leave the window no time for anything else.
   */
  const settledMarks = computed<TableEntity[]>((before) =>
    before && book.value.paged && isRecognising.value ? before : liveMarks.value,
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
    const before = draft.value;
    if (earlier.push(before) > UNDO_STEPS) earlier.shift();
    const changed = changedMarks(before, next);
    amend(syncExcelPseudonymEntries({ ...next, formulaConsent: false }, amounts.value, changed));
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
      settledMarks,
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
