// The workbook and the draft of the review, with the way back from each change.
import { computed, shallowRef, toRaw, watch } from 'vue';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import {
  type Change,
  changesBetween,
  effectOfUndoing,
  withoutChanges,
} from '#renderer/review/model/decisions/changes.ts';
import { editingBlockedBy } from '#renderer/review/screen/blocked-by.ts';
import { type ReviewStep, useReviewHistory } from '#renderer/review/screen/review-history.ts';
import {
  NOTHING_TO_UNDO,
  PROJECT_TOKENS_STAY,
  SHOWN_BEFORE_UNDO,
  undoneText,
} from '#renderer/review/screen/undo-texts.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { selectedExcelEntities, type TableEntity } from '#shared/tables/table-entities.ts';
import { emptySheet } from '#shared/tables/workbook.ts';
import type { StoredPseudonymEntry } from '#shared/workspace/pseudonyms.ts';
import { followCellMarks } from '../draft/cell-marks.ts';
import { syncExcelPseudonymEntries, withMarksInMode } from '../draft/pseudonym-sync.ts';
import { createExcelReviewDraft } from '../draft/review-draft.ts';
import type { ExcelReviewDraft, SheetReviewEmit, SheetReviewProps } from '../sheet-review-contract.ts';

const SETTINGS = ['exportMode', 'enablePseudonymization', 'pseudonymStyle', 'pseudonymTypeActions'] as const;

interface SheetStep extends ReviewStep {
  marks: readonly Change<TableEntity>[];
  /** As they were, of those that have changed; so are the settings. */
  entries: readonly StoredPseudonymEntry[];
  settings: Partial<ExcelReviewDraft>;
}

const SHARED_FIELDS = ['pseudonymEntries', 'exportMode', 'pseudonymStyle', 'pseudonymTypeActions'] as const;

/** As they were and as they are. Undefined when something has changed that all marks depend on. */
function changedMarks(before: ExcelReviewDraft, next: ExcelReviewDraft): TableEntity[] | undefined {
  if (SHARED_FIELDS.some((field) => before[field] !== next[field])) return undefined;
  const unlike = (a: ExcelReviewDraft, b: ExcelReviewDraft) =>
    a.entities.filter((mark, index) => mark !== b.entities[index]);
  return [...unlike(before, next), ...unlike(next, before)];
}

export function useSheetDraft(props: SheetReviewProps, emit: SheetReviewEmit) {
  const profiles = useProfilesStore();
  const amounts = computed(() => amountDisplayOf(profiles.inForce));
  const synced = (next: ExcelReviewDraft) => syncExcelPseudonymEntries(next, amounts.value);

  const session = shallowRef(toRaw(props.reviewDocument));
  const book = computed(() => session.value.book);
  const draft = shallowRef(synced(toRaw(props.initialReviewDraft) ?? createExcelReviewDraft(book.value)));
  const history = useReviewHistory();
  const ownId = crypto.randomUUID();
  const documentId = () => props.documentId ?? ownId;

  const entities = computed(() => draft.value.entities);
  const liveMarks = computed(() => selectedExcelEntities(entities.value));
  const cellMarksOf = followCellMarks();
  const marksByCell = computed(() => cellMarksOf(entities.value));
  const isPreview = computed(() => draft.value.isPreviewMode);
  /** Why marks can't be changed now. */
  const blockedBy = computed(() =>
    editingBlockedBy({ isRecognising: !!props.recognition, isPreview: isPreview.value }),
  );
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

  function set(fields: Partial<ExcelReviewDraft>, event: 'review-state-change' | 'review-view-change'): void {
    const names = Object.keys(fields) as (keyof ExcelReviewDraft)[];
    if (names.every((name) => fields[name] === draft.value[name])) return;
    draft.value = { ...draft.value, ...fields };
    emit(event);
  }

  /** For what an undo leaves alone. */
  const amend = (fields: Partial<ExcelReviewDraft>) => set(fields, 'review-state-change');
  /** For what the user sees and doesn't decide. */
  const show = (fields: Partial<ExcelReviewDraft>) => set(fields, 'review-view-change');

  const inStep = (next: ExcelReviewDraft) =>
    syncExcelPseudonymEntries(next, amounts.value, changedMarks(draft.value, next));

  const edit = (next: ExcelReviewDraft) => commit(inStep(next));

  /** For an edit whose draft is synced. */
  function commit(next: ExcelReviewDraft): void {
    const before = draft.value;
    amend({ ...next, formulaConsent: false });
    const marks = changesBetween(before.entities, entities.value, ({ id }) => id);
    const entries = changesBetween(before.pseudonymEntries, draft.value.pseudonymEntries, ({ key }) => key);
    const changed = SETTINGS.filter((name) => before[name] !== draft.value[name]);
    const step: SheetStep = {
      documentIds: [documentId()],
      size: marks.length + entries.length + changed.length,
      marks,
      entries: entries.flatMap((change) => change.before ?? []),
      settings: Object.fromEntries(changed.map((name) => [name, before[name]])),
    };
    history.record(step);
  }

  let announced: ReviewStep | undefined;

  /** No press too many unmasks what the user has scrolled away from: it is shown first. */
  function unseenBefore(
    step: ReviewStep,
    isInSight: (mark: TableEntity) => boolean,
  ): TableEntity | undefined {
    if (step === announced) return undefined;
    const gone = step.takeBack ? step.unmasks : effectOfUndoing((step as SheetStep).marks).gone;
    const ids = new Set(gone?.map(({ id }) => id));
    const going = ids.size > 0 ? liveMarks.value.filter(({ id }) => ids.has(id)) : [];
    return going.some(isInSight) ? undefined : going[0];
  }

  /**
   * Answers what to tell the user, and the mark to show; an unseen one is still masked. What recognition has found in the
   * meantime stays.
   */
  async function undo(
    isInSight: (mark: TableEntity) => boolean,
  ): Promise<{ text: string; shownId?: string; unseen?: TableEntity }> {
    const step = history.takeLast(documentId());
    if (!step) return { text: NOTHING_TO_UNDO };
    const unseen = unseenBefore(step, isInSight);
    if (unseen) {
      announced = step;
      history.record(step);
      return { text: SHOWN_BEFORE_UNDO, unseen };
    }
    if (step.takeBack) return { text: await step.takeBack() };
    const { marks, entries, settings } = step as SheetStep;
    const result = withoutChanges(entities.value, marks);
    // In unified mode the tokens are the project's.
    const earlier = new Map(props.unifiedMode ? [] : entries.map((entry) => [entry.key, entry]));
    const held = draft.value.pseudonymEntries;
    const pseudonymEntries = earlier.size > 0 ? held.map((entry) => earlier.get(entry.key) ?? entry) : held;
    const next = { ...draft.value, ...settings, entities: result.entities, pseudonymEntries };
    const { back, gone } = effectOfUndoing(result.undone);
    const before = new Set(gone.length > 0 ? liveMarks.value.map(({ id }) => id) : []);
    amend(inStep({ ...withMarksInMode(next), formulaConsent: false }));
    const found = gone.length > 0 ? liveMarks.value.filter(({ id }) => !before.has(id)).length : 0;
    if (marks.length === 0) return { text: props.unifiedMode ? PROJECT_TOKENS_STAY : '已撤销脱敏设置的修改' };
    const [undone, left] = [result.undone.length, marks.length - result.undone.length];
    return { text: undoneText({ back, gone, found, undone, left }), shownId: back[0]?.id };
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
      blockedBy,
      isRecognising,
      amounts,
    },
    ...{ amend, show, edit, commit, undo, take, synced },
  };
}

export type SheetDraft = ReturnType<typeof useSheetDraft>;
