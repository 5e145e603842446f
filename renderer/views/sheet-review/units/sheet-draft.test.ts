import { createPinia, setActivePinia } from 'pinia';
import { expect, it, onTestFinished } from 'vitest';
import { effectScope } from 'vue';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import { emptySheet } from '#shared/tables/workbook.ts';
import { withoutMarks } from '../draft/entry-edits.ts';
import { applyExcelExportMode, modeWork } from '../draft/pseudonym-sync.ts';
import { createExcelReviewDraft } from '../draft/review-draft.ts';
import type { SheetReviewProps } from '../sheet-review-contract.ts';
import { useSheetApproval } from './approval.ts';
import type { Marking } from './marking.ts';
import { useSheetPreview } from './preview.ts';
import { useSheetDraft } from './sheet-draft.ts';

const names = ['张三', '李四', '王五'];
const entities = names.map(
  (text, row): TableEntity => ({
    ...{ id: text, sheetId: 's', cellRef: `A${row + 1}`, text, start: 0, end: text.length, type: 'name_cn' },
    ...{ target: 'value', action: 'pseudonym', replacement: '' },
    ...{ deleted: false, selected: true, manual: false },
  }),
);

function openReview() {
  setActivePinia(createPinia());
  const scope = effectScope();
  onTestFinished(() => scope.stop());
  const book = { sourceFingerprint: '', sheets: [emptySheet('s', '名单', '')], warnings: [], cellCount: 3 };
  const props = {
    reviewDocument: { sessionId: 'one', fileName: '名单.xlsx', book },
    initialReviewDraft: { ...createExcelReviewDraft(book), entities },
  } as unknown as SheetReviewProps;
  return scope.run(() => useSheetDraft(props, () => {}))!;
}

it('a change of all marks is whole for whoever needs the draft meanwhile, and so is the way back', async () => {
  const state = openReview();
  const replacements = () => state.draft.value.entities.map(({ replacement }) => replacement);
  await state.settled();
  const before = replacements();
  let isHeldUp = true;
  const change = state.editBy(function* (draft) {
    while (isHeldUp) yield;
    return yield* modeWork(draft, 'full_star', state.amounts.value);
  });
  // The page goes on: nothing is changed yet, and it can be looked at otherwise.
  state.show({ selectedEntityId: '李四' });
  expect(replacements()).toEqual(before);

  isHeldUp = false;
  state.settle();
  expect(replacements()).toEqual(['**', '**', '**']);
  expect(state.draft.value).toMatchObject({ exportMode: 'full_star', selectedEntityId: '李四' });
  await change;

  await state.edit((draft) => withoutMarks(draft, names));
  await state.undo(() => true);
  expect(state.liveMarks.value).toHaveLength(3);
  await state.undo(() => true);
  expect(replacements()).toEqual(before);
  expect(state.draft.value.exportMode).toBe('custom_pseudonym');
});

it('leaves as its preview showed it last, which the first time has pseudonyms', async () => {
  const state = openReview();
  await state.settled();
  const preview = useSheetPreview({} as SheetReviewProps, () => {}, state, {} as Marking);
  const looks = async (act = () => {}) => {
    preview.setPreviewMode(true, { applyEntryDefaults: true });
    await state.settled();
    act();
    await state.settled();
    preview.setPreviewMode(false);
    await state.settled();
    return state.draft.value;
  };
  expect(await looks()).toMatchObject({ exportMode: 'selective_pseudonym' });
  await looks(() => preview.setMode('full-star'));
  expect(await looks()).toMatchObject({ exportMode: 'full_star' });
});

it('hands out pseudonyms only as they were last previewed', async () => {
  const state = openReview();
  await state.settled();
  const preview = useSheetPreview({} as SheetReviewProps, () => {}, state, {} as Marking);
  const approval = useSheetApproval(state, preview.setPreviewMode);
  const approvals = async () => {
    const first = approval.ensurePseudonymReviewApproval();
    await state.settled();
    return [first, state.draft.value.isPreviewMode, approval.ensurePseudonymReviewApproval()];
  };
  expect(await approvals()).toEqual([false, true, true]);
  // What is changed there is in sight, and to go on with the review changes nothing.
  await preview.editEntry('name_cn:张三', { currentValue: '【甲】', locked: true });
  preview.setPreviewMode(false);
  await state.settled();
  state.show({ selectedEntityId: '李四' });
  approval.applyReviewDraft({ ...state.draft.value, formulaConsent: true });
  expect(await approvals()).toEqual([true, false, true]);

  await state.edit((draft) => withoutMarks(draft, ['李四']));
  expect(await approvals()).toEqual([false, true, true]);
  // The search for missed texts has added to it.
  const added = { ...entities[0], id: 'added', cellRef: 'B1' };
  approval.applyReviewDraft({ ...state.draft.value, entities: [...state.draft.value.entities, added] });
  expect(await approvals()).toEqual([false, true, true]);

  await preview.setMode('full-star');
  preview.setPreviewMode(false);
  await state.edit((draft) => withoutMarks(draft, ['王五']));
  expect(approval.ensurePseudonymReviewApproval()).toBe(true);

  // Chosen at the export while its preview shows stars, and shown there at once.
  preview.setPreviewMode(true);
  await state.settled();
  approval.applyReviewDraft(applyExcelExportMode(state.draft.value, 'custom_pseudonym', state.amounts.value));
  approval.showPreview(true);
  await state.settled();
  expect(approval.ensurePseudonymReviewApproval()).toBe(true);

  // Without any there is nothing to look at.
  preview.setPreviewMode(false);
  await state.edit((draft) => withoutMarks(draft, [...names, 'added']));
  expect(approval.ensurePseudonymReviewApproval()).toBe(true);
});
