/*
 * Checks how the marks in a table and the tokens put in their place change together in a review
 * draft. Small helpers build marks, pictures and one-sheet books; a typical test makes a synced
 * draft from them, applies an edit, a merge or the hits of a search, syncs again and reads which
 * marks are live and what replaces them. The sync after a change matters, as it settles which of
 * several overlapping marks counts and which token it gets. Several tests branch more than once
 * from one draft, so an update must not write into the draft it was given. The last test stands
 * apart and deals with the progress of a recognition only.
 */
import { describe, expect, it } from 'vitest';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { doAtOnce } from '#shared/long-work.ts';
import type { ExportMode } from '#shared/profiles/desensitization-profile.ts';
import { excelPosition, excelRange, tableCellKey } from '#shared/tables/cell-address.ts';
import { type ExcelAuditHit, searchExcelCells } from '#shared/tables/cell-audit.ts';
import { liveEntitiesByCell } from '#shared/tables/cell-search.ts';
import type { ExcelRecognitionProgress } from '#shared/tables/recognition-progress.ts';
import { selectedExcelEntities, type TableEntity } from '#shared/tables/table-entities.ts';
import { emptySheet, type SheetCell, type TableBook, TEXT_SHEET } from '#shared/tables/workbook.ts';
import type { ExcelReviewDraft } from '../sheet-review-contract.ts';
import { markListsOf } from './cell-marks.ts';
import { typeOfCells } from './cell-type.ts';
import { withEntryPatch, withMergedKeys, withoutMarks, withTypeAction } from './entry-edits.ts';
import { mergeDetectedExcelEntities, mergeExcelMarks, pseudonymKeyOf } from './marks.ts';
import { addExcelMatchEntities, occurrencePlaces, picturePlaces, textPlace } from './new-marks.ts';
import { applyExcelExportMode, syncExcelPseudonymEntries, withMarksInMode } from './pseudonym-sync.ts';
import { cancelRecognitionProgress, failRecognitionProgress, reopenForTexts } from './recognition-updates.ts';
import { createExcelReviewDraft, exportModeOf } from './review-draft.ts';

const amounts = amountDisplayOf();
/**
 * Runs the stepwise merge to its end in one go. The result holds the merged draft and the added
 * marks, which an incremental sync takes as its third argument.
 */
const merge = (...merging: Parameters<typeof mergeDetectedExcelEntities>) =>
  doAtOnce(mergeDetectedExcelEntities(...merging));
/**
 * Called with the marks that were just added or removed, or without them; the tokens must come out
 * right either way.
 */
const sync = (draft: ExcelReviewDraft, changed?: TableEntity[]) =>
  syncExcelPseudonymEntries(draft, amounts, changed);

/**
 * By default a live name as a recognition finds it: selected, not manual, not deleted. `more` is
 * spread last and so overrides any of these fields. The random id keeps two marks apart that are
 * alike in all else.
 */
function mark(cellRef: string, text: string, more: Partial<TableEntity> = {}): TableEntity {
  // Read ahead of the spread so that the end follows a given start: 李四 with start 3 ends at 5.
  const start = more.start ?? 0;
  return {
    ...{
      id: crypto.randomUUID(),
      sheetId: 's',
      cellRef,
      text,
      start,
      end: start + text.length,
      type: 'name_cn',
    },
    ...{
      target: 'value',
      action: 'pseudonym',
      replacement: '',
      deleted: false,
      selected: true,
      manual: false,
    },
    ...more,
  };
}
/**
 * Anchored at the first cell of its area, so C1:C2 sits in C1. The text is empty, which is why a
 * live picture shows up as '' in the lists of texts below.
 */
const picture = (area: string) =>
  mark(area.split(':')[0], '', {
    type: 'image',
    target: 'image',
    range: excelRange(area),
    imageIds: ['p'],
    manual: true,
  });
/**
 * Syncs at once, so a test starts with tokens given and with covered marks already told from live
 * ones.
 */
const draftOf = (...entities: TableEntity[]) => sync({ ...createExcelReviewDraft(), entities });
const live = ({ entities }: { entities: TableEntity[] }) => selectedExcelEntities(entities);
/**
 * Search hits are given the type that the new marks shall have before they are added.
 */
const typed = (hits: readonly ExcelAuditHit[], type: string) => hits.map((hit) => ({ ...hit, type }));
const texts = (draft: { entities: TableEntity[] }) => live(draft).map(({ text }) => text);
const replacements = (draft: ExcelReviewDraft) => live(draft).map(({ replacement }) => replacement);

/**
 * The single sheet has the id that `mark` uses by default, so marks and cells meet without further
 * setup. Text and display are equal here; the test of dates sets them apart itself.
 */
function bookOf(cellTexts: Record<string, string>) {
  const cells = Object.entries(cellTexts).map(
    ([ref, text]): SheetCell => ({
      ref,
      ...excelPosition(ref),
      text,
      display: text,
      type: 's',
      styleId: 0,
      hasCachedResult: true,
      css: {},
      literals: [],
    }),
  );
  return { sheets: [{ id: 's', name: '名单', cells }] };
}

it('finds the marks of each cell, whatever row and sheet it is in', () => {
  // A1 stands twice to have two marks in one cell, the rows 63 to 65 lie around a power of two,
  // and XFD1048576 is the last cell an Excel sheet can have.
  const refs = ['A1', 'A1', 'B1', 'A63', 'A64', 'A65', 'A640', 'AA64', 'XFD1048576'];
  // The same addresses in two sheets give 18 marks; an index that forgot the sheet would mix them
  // up.
  const marks = ['s', '2'].flatMap((sheetId) => refs.map((ref) => mark(ref, ref, { sheetId })));
  const grown = [...marks, mark('A1', '新'), mark('C1', '新', { deleted: true }), picture('D1:D2')];
  // Only the second mark of A1 becomes a new object; the others are the very objects of `grown`,
  // as after a real edit.
  const changed = grown.map((one, at) => (at === 1 ? { ...one, deleted: true } : one));
  // The first list comes back at the end, so that anything carried over from the longer or changed
  // lists would show.
  for (const list of [marks, grown, changed, marks]) {
    const [found, expected] = [markListsOf(list), liveEntitiesByCell(list)];
    for (const [key, own] of expected) expect(found.byCell.get(key)).toEqual(own);
    expect(found.byCell.get(tableCellKey('s', 'C1'))).toBeUndefined();
    expect(found.live).toEqual(live({ entities: list }));
    expect(found.besideValues).toEqual(found.live.filter(({ target }) => target === 'image'));
    // Both other lists contain the deleted mark of C1, hence only `marks` itself has none.
    expect(found.hasDeleted).toBe(list !== marks);
  }
});

describe('replacements', () => {
  // A blank within a name does not make it another name, so 张三 and 张 三 share 001. An unknown type
  // is labelled 其他 like `other`, and must count on in the same series: 001, then 002.
  it('gives one token to one text, and never one token to two', () => {
    const draft = draftOf(
      mark('A1', '张三'),
      mark('A2', '张 三'),
      mark('A3', '李四'),
      mark('A4', '甲', { type: 'other' }),
      mark('A5', '乙', { type: 'unheard_of' }),
      picture('C1:C2'),
      picture('D1:D2'),
    );
    expect(replacements(draft)).toEqual([
      '【姓名001】',
      '【姓名001】',
      '【姓名002】',
      '【其他001】',
      '【其他002】',
      '图片1',
      '图片2',
    ]);
    // Syncing a synced draft again changes nothing, not even in a copy whose objects are all new.
    expect(sync(structuredClone(draft))).toEqual(draft);
  });

  it('gives one token to a name or number that is written in several ways, also when the user changes it', () => {
    const phones = ['138-0013-8000', '13800138000'].map((text, at) =>
      mark(`B${at}`, text, { type: 'phone' }),
    );
    // The two spellings differ only in the dot between the syllables, the two phone numbers only
    // in their hyphens.
    const first = draftOf(mark('A1', '阿里·木'), ...phones);
    const { draft, added } = merge(first, [mark('A2', '阿里•木')], false);
    const later = sync(draft, added);
    expect(replacements(later)).toEqual(['【姓名001】', '【联系001】', '【联系001】', '【姓名001】']);
    // The key is written with the dot of A2. An unknown key would leave the draft as it is, so 【甲】
    // in both cells shows that the edit reaches either spelling.
    const renamed = sync(withEntryPatch(later, 'name_cn:阿里•木', { currentValue: '【甲】', locked: true }));
    expect(replacements(renamed)).toEqual(['【甲】', '【联系001】', '【联系001】', '【甲】']);
  });

  it('numbers on from update to update, and leaves the earlier draft as it was', () => {
    const first = draftOf(mark('A1', '张三'));
    const copy = structuredClone(first);
    // Starts from `first` on each call. Had the first call left its number behind, 王五 would get
    // 003 instead of 002.
    const tokenAfter = (text: string) => {
      const { draft, added } = merge(first, [mark('A2', text)], false);
      return sync(draft, added).pseudonymEntries.map(({ currentValue }) => currentValue);
    };
    expect(tokenAfter('李四')).toEqual(['【姓名001】', '【姓名002】']);
    expect(tokenAfter('王五')).toEqual(['【姓名001】', '【姓名002】']);
    expect(first).toEqual(copy);
  });

  it('follows the mode, the action of a type and the edits of an entry', () => {
    const draft = draftOf(
      mark('A1', '张三'),
      mark('A2', '长'.repeat(150), { type: 'other' }),
      mark('A3', '500', { type: 'contract_amount' }),
      picture('C1:C1'),
    );
    const starred = applyExcelExportMode(draft, 'full_star', amounts);
    // Stars follow the length of a text, 2 for the name and 150 for the long one. The amount 500
    // gives 8 characters though it has 3 digits, and the picture, which has no text, gives 3.
    expect(replacements(starred).map(({ length }) => length)).toEqual([2, 150, 8, 3]);
    // Without the stored field the mode has to be told from the rest of the draft.
    expect(exportModeOf({ ...starred, exportMode: undefined })).toBe('full_star');
    // A picture has no text of which a part could stay readable, so it is starred in full in this
    // mode too.
    expect(applyExcelExportMode(draft, 'default_star', amounts).entities[3].action).toBe('full_star');
    // A review file knows no other actions than the three of a cell.
    expect(withTypeAction(draft, 'contract_amount', 'amount_fuzz').entities[2].action).toBe('pseudonym');
    const [name, other] = draft.entities.map(pseudonymKeyOf);
    expect(replacements(sync(withEntryPatch(draft, name, { currentValue: '【甲】', locked: true })))[0]).toBe(
      '【甲】',
    );
    // Merging joins a name and an `other` text under one subject, across their types, and makes
    // the marks the user's.
    const [one, two] = sync(withMergedKeys(draft, [name, other], '【乙】')).entities;
    expect(two).toMatchObject({ replacement: '【乙】', subjectId: one.subjectId, manual: true });
  });

  // 张三 covers 0 to 2 and the outer mark 0 to 3 of the same cell, so one of them counts. In the
  // formula case both do, since marks on the value and on the formula do not compete.
  it.each<[string, Partial<TableEntity>, number]>([
    ['a longer finding of its type', {}, 1],
    ['a finding of another type', { type: 'org_name' }, 1],
    ["the user's mark", { type: 'org_name', manual: true }, 1],
    ["the user's mark in the formula", { manual: true, target: 'formula' }, 2],
  ])('prunes or keeps a finding under %s', (_, outer, count) => {
    expect(live(draftOf(mark('A1', '张三'), mark('A1', '张三丰', outer)))).toHaveLength(count);
  });
});

it('what is remembered of the marks from change to change never shows in the draft', () => {
  let draft = draftOf(
    mark('A1', '张三'),
    mark('A1', '张三贸易公司', { type: 'org_name' }),
    mark('A2', '张 三'),
    mark('A3', '李四'),
    mark('B1', '13912345678', { type: 'phone' }),
    picture('C1:C2'),
  );
  // The third mark is skipped because 张 三 has the key of the first.
  const [name, org, , other, phone] = draft.entities.map(pseudonymKeyOf);
  const tokenOf = (key: string) => draft.pseudonymEntries.find((entry) => entry.key === key)?.currentValue;
  // Returns a function, so that `draft` is read when the change runs and not when the list is
  // built.
  const inMode = (mode: ExportMode) => () => applyExcelExportMode(draft, mode, amounts, true);
  // Each step works on the result of the one before, so their order is part of the test: the
  // locked 【姓名007】, for one, is set before new names arrive.
  const changes: (() => ExcelReviewDraft)[] = [
    inMode('full_star'),
    inMode('custom_pseudonym'),
    () => sync(withEntryPatch(draft, name, { currentValue: '【姓名007】', locked: true })),
    inMode('default_star'),
    () => sync(withTypeAction(draft, 'phone', 'full_star')),
    () => sync({ ...draft, entities: [mark('D1', '王五'), ...draft.entities.slice(1)] }),
    () => sync(withoutMarks(draft, [draft.entities[3].id]), [draft.entities[3]]),
    () => {
      const { draft: merged, added } = merge(draft, [mark('D2', '赵六'), mark('D3', '李四')], false);
      return sync(merged, added);
    },
    () => sync(withMergedKeys(draft, [org, phone], '【乙】')),
    inMode('default_pseudonym'),
  ];
  // The draft that went through the changes may profit from what is remembered about its objects,
  // while the clone has to be worked out anew. Both must agree after each step.
  for (const change of changes) {
    draft = change();
    // As a review file holds it: nothing is known of this copy.
    expect(sync(structuredClone(draft))).toEqual(draft);
  }
  // The last change of mode brings the automatic tokens back, in place of the 007 that the user
  // had locked.
  expect([name, other].map(tokenOf)).toEqual(['【姓名001】', '【姓名002】']);
  // Beyond the number that the user had chosen.
  expect(replacements(sync({ ...draft, entities: [mark('A9', '赵六')] }))).toEqual(['【姓名009】']);
});

it('a mark that returns after the mode was changed is masked as the others are', () => {
  const starred = applyExcelExportMode(draftOf(mark('A1', '张三')), 'default_star', amounts);
  expect(replacements(starred)).toEqual(['张*']);
  // The mode changes while the draft holds no marks, so the mark kept in `starred` still has the
  // action of the older mode.
  const full = applyExcelExportMode({ ...starred, entities: [] }, 'full_star', amounts);
  // Without this step the returned mark would come back with its old action and show 张* beside
  // others that are fully starred.
  const returned = withMarksInMode({ ...full, entities: starred.entities });
  expect(replacements(syncExcelPseudonymEntries(returned, amounts))).toEqual(['**']);
});

describe('merging', () => {
  it("lets the user's marks replace what they meet", () => {
    const draft = draftOf(
      mark('A1', '张三'),
      mark('B2', '李四'),
      mark('C3', '王五'),
      mark('D4', '赵六', { deleted: true }),
    );
    // The picture covers 张三 in A1 and 李四 in B2, which makes 2 covered. 王五 is marked already and is
    // kept. The picture and 赵六, whose earlier mark was deleted, are the 2 added.
    const merged = mergeExcelMarks(draft, [picture('A1:B2'), mark('C3', '王五'), mark('D4', '赵六')]);
    expect(merged).toMatchObject({ added: 2, kept: 1, covered: 2 });
    expect(texts(merged)).toEqual(['王五', '', '赵六']);
    // A seal lies on the scan.
    const seal = { ...picture('B2'), imageIds: ['seal'] };
    // The second picture lies inside the area of the first but has another image id, so neither
    // replaces the other.
    const both = sync({ ...draft, entities: mergeExcelMarks({ ...draft, ...merged }, [seal]).entities });
    expect(live(both).flatMap(({ imageIds = [] }) => imageIds)).toEqual(['p', 'seal']);
  });

  it("replaces untouched findings by a complete result, and keeps the user's decisions", () => {
    const draft = draftOf(
      mark('A1', '旧名'),
      mark('A2', '李四'),
      mark('A3', '王五先生', { manual: true }),
      mark('A4', '赵六'),
      mark('A4', '赵六等'),
    );
    // 旧名 and 赵六等 are not found again and go, which lets the shorter 赵六 count. 李四 is found again
    // but stays deleted, and 王五 lies under the user's 王五先生.
    const detected = [mark('A2', '李四'), mark('A3', '王五'), mark('A4', '赵六'), mark('A5', '新名')];
    const result = merge(withoutMarks(draft, [draft.entities[1].id]), detected, true);
    expect(texts(sync(result.draft))).toEqual(['王五先生', '赵六', '新名']);
  });

  it('keeps a finding that is found again, although one that overlaps it has gone', () => {
    // 欧阳明 covers 0 to 3 and 明德华 2 to 5. They share the character at 2 and are masked as one text,
    // 0 to 5.
    const detected = [
      mark('A1', '欧阳明'),
      mark('A1', '明德华', { start: 2 }),
      mark('A2', '张三'),
      mark('A2', '张三贸易公司', { type: 'org_name' }),
    ];
    // Deletes 张三, which is covered by the company name and so not live. The second run finds it
    // once more, and the live texts must stay the same.
    const draft = withoutMarks(draftOf(...detected), [detected[2].id]);
    expect(texts(draft)).toEqual(['欧阳明德华', '张三贸易公司']);
    expect(texts(sync(merge(draft, detected, true).draft))).toEqual(texts(draft));
  });

  const adding = (draft: ExcelReviewDraft, added: TableEntity) =>
    sync({ ...draft, entities: mergeExcelMarks(draft, [added]).entities });
  // A final run replaces the earlier findings and is synced as a whole. A partial one only adds,
  // and passes on what it added.
  const finding = (draft: ExcelReviewDraft, found: TableEntity[], isFinal = true) => {
    const merged = merge(draft, found, isFinal);
    return sync(merged.draft, isFinal ? undefined : merged.added);
  };
  /** As a review file or a recovery point holds it. */
  const reopened = (draft: ExcelReviewDraft) => sync(JSON.parse(JSON.stringify(draft)));

  it.each([false, true])(
    'keeps what is found under an addition, and masks it once that is gone (%s)',
    (isFinal) => {
      const found = [mark('A1', '张三'), mark('A1', '李四', { start: 3 }), mark('B1', '王五')];
      const both = mark('A1', '张三、李四', { manual: true });
      // The user's mark is there before the run, so both names, at 0 to 2 and 3 to 5, arrive under
      // a mark that spans 0 to 5.
      const draft = finding(adding(draftOf(), both), found, isFinal);
      expect(texts(draft)).toEqual(['张三、李四', '王五']);
      // Later runs learn from deletions what to leave readable.
      expect(draft.entities.some(({ deleted }) => deleted)).toBe(false);
      // Takes the mark out of the list instead of flagging it deleted. As it can no longer be seen
      // in the draft, the sync is told of it by `both`.
      const gone = { ...draft, entities: draft.entities.filter(({ id }) => id !== both.id) };
      expect(texts(sync(gone, [both]))).toEqual(['张三', '李四', '王五']);
      expect(texts(sync(withoutMarks(reopened(draft), [both.id])))).toEqual(['张三', '李四', '王五']);
    },
  );

  it('masks the names within a longer finding once that is deleted, retyped or no longer found', () => {
    const longer = mark('A1', '张伟与李娜的协议', { type: 'other' });
    // Unselected from the start, as marks are that lie under a longer one.
    const names = [
      mark('A1', '张伟', { selected: false }),
      mark('A1', '李娜', { start: 3, selected: false }),
    ];
    const draft = draftOf(longer, ...names);
    expect(texts(draft)).toEqual(['张伟与李娜的协议']);
    // The same must hold for the draft as it is, for one read back from a file, and for one that a
    // full run has confirmed.
    for (const session of [draft, reopened(draft), finding(draft, [longer, ...names])]) {
      // The mode changes while the names are covered. They have to take it on as well, or they
      // would come back with the tokens of the old mode.
      const starred = applyExcelExportMode(session, 'default_star', amounts);
      expect(replacements(sync(withoutMarks(starred, [longer.id]), [longer]))).toEqual(['张*', '李*']);
      expect(replacements(sync(withoutMarks(session, [longer.id])))).toEqual(['【姓名001】', '【姓名002】']);
      expect(texts(finding(session, names))).toEqual(['张伟', '李娜']);
      const book = bookOf({ A1: '张伟与李娜的协议' });
      // Only 张伟 is searched and retyped. The long mark gives way, so 李娜 counts again by its own
      // finding, and the new 张伟 follows at the end.
      const hits = searchExcelCells(book, session.entities, '张伟', 'org_name');
      const retyped = sync(addExcelMatchEntities(book, session, typed(hits, 'org_name'), true).draft);
      expect(texts(retyped)).toEqual(['李娜', '张伟']);
    }
  });

  it('a deletion takes only what it names, whatever lies over or under it', () => {
    const one = mark('A1', '张三', { manual: true });
    const draft = finding(adding(draftOf(), one), [mark('A1', '张三'), mark('A2', '张三')]);
    // The text that is left is that of A2: without `everywhere`, equal texts in other cells are
    // not touched.
    expect(texts(sync(withoutMarks(draft, [one.id])))).toEqual(['张三']);
    // An empty list of ids deletes nothing. The picture goes two lines below, by its id, and 李四 in
    // its area can then be masked.
    const picturesGone = withoutMarks(adding(draftOf(), picture('A1:B2')), []);
    const [{ id }] = picturesGone.entities;
    expect(texts(finding(withoutMarks(picturesGone, [id]), [mark('B2', '李四')]))).toEqual(['李四']);
    const org = mark('A1', '张三贸易公司', { type: 'org_name' });
    // The deleted company stays deleted when it is found again, but does not drag along the
    // shorter name within it.
    expect(texts(finding(withoutMarks(draftOf(org), [org.id]), [org, mark('A1', '张三')]))).toEqual(['张三']);
  });

  it('a deletion also takes what was found at the very place of a mark, whatever type the user has given it', () => {
    const cells = ['A1', 'A2'];
    const found = draftOf(...cells.map((ref) => mark(ref, '青禾商贸', { type: 'org_name' })));
    // The user's marks have the type name_cn and lie exactly over findings of type org_name.
    const marked = mergeExcelMarks(
      found,
      cells.map((ref) => mark(ref, '青禾商贸', { manual: true })),
    );
    const draft = sync({ ...found, entities: marked.entities });
    const [{ id }] = live(draft);
    // One id alone takes the mark and the finding in A1 and leaves the text in A2. With
    // `everywhere`, the marks in both cells go, each with the finding under it.
    const left = [false, true].map((everywhere) => texts(sync(withoutMarks(draft, [id], everywhere))));
    expect(left).toEqual([['青禾商贸'], []]);
  });

  it('leaves nothing readable of a finding that reaches out of an addition, nor of a picture under a text', () => {
    const part = mark('A1', '朝阳区建国路', { start: 3, type: 'address', manual: true });
    const whole = mark('A1', '北京市朝阳区', { type: 'address' });
    // The user's part runs from 3 to 9, the finding from 0 to 6. Masking only one of them would
    // leave 北京市 or 建国路 readable, so the live mark spans 0 to 9.
    const draft = finding(adding(draftOf(), part), [whole]);
    expect(texts(draft)).toEqual(['北京市朝阳区建国路']);
    expect(texts(sync(withoutMarks(draft, [live(draft)[0].id])))).toEqual(['朝阳区建国路']);
    // What the user has put in place of a longer finding stays as it is.
    const narrowed = adding(
      draftOf(whole),
      mark('A1', '朝阳区', { start: 3, type: 'address', manual: true }),
    );
    // Here the finding came first and the user narrowed it to 3 to 6. The same finding in a later
    // run must not widen it again.
    expect(texts(finding(narrowed, [whole]))).toEqual(['朝阳区']);

    const seen = picture('C1:D2');
    const covered = adding(draftOf(seen), mark('C1', '张三', { manual: true }));
    // The picture goes before the text in its area, and the text counts once the picture is
    // deleted.
    expect(texts(covered)).toEqual(['']);
    expect(texts(sync(withoutMarks(covered, [seen.id])))).toEqual(['张三']);
  });

  it('marks a cell without the blanks at its ends', () => {
    // A blank before and a tab behind the 12 digits: the place starts at 1 and ends, exclusively,
    // at 13.
    const [cell] = bookOf({ A1: ' 100005010120\t' }).sheets[0].cells;
    expect(textPlace('s', cell, 'other')).toMatchObject({ start: 1, end: 13, text: '100005010120' });
  });

  // The heading in the first cell is outvoted by the values below it. Small whole numbers such as
  // 35 do not pass for amounts, and a column of blanks has no type.
  it.each([
    [['工资', '8500', '12,300', '96.5'], 'contract_amount'],
    [['年龄', '35', '41'], 'other'],
    [['经手', '张三丰', '', '李四'], 'name_cn'],
    [['电话', '13812345678', '13987654321'], 'phone'],
    [['', ' '], undefined],
  ])('offers the type of what most cells hold: %j', (texts, type) => {
    const cells = Object.fromEntries(texts.map((text, row) => [`A${row + 1}`, text]));
    expect(typeOfCells(bookOf(cells).sheets[0].cells)).toBe(type);
  });

  it('adds a typed text everywhere but inside a longer mark', () => {
    const book = bookOf({ A1: '张三、张三', A2: '张三贸易公司' });
    // A1 has the text at 0 and at 3. The one in A2 lies within a marked company name and is only
    // counted as masked.
    const found = occurrencePlaces(book, [{ text: '张三', type: 'name_cn' }], [mark('A2', '张三贸易公司')]);
    expect(found).toMatchObject({ masked: 1, places: [{ start: 0 }, { start: 3 }] });
  });

  it('finds a date as its cell shows it, and nothing in the digits that keep it', () => {
    const book = bookOf({ A1: '45352' });
    // The cell keeps 45352 and shows 2024-03-01. The places of a hit refer to what is kept, hence
    // the end at 5 and not at 10.
    Object.assign(book.sheets[0].cells[0], { type: 'n', display: '2024-03-01' });
    expect(occurrencePlaces(book, [{ text: '45', type: 'other' }], []).places).toEqual([]);
    expect(searchExcelCells(book, [], '45', 'other')).toEqual([]);
    const hits = searchExcelCells(book, [], '2024-03-01', 'other');
    expect(live(addExcelMatchEntities(book, draftOf(), typed(hits, 'other')).draft)).toMatchObject([
      { text: '2024-03-01', start: 0, end: 5 },
    ]);
  });

  it('adds the hits of a check, over another mark only when told to', () => {
    const book = bookOf({ A1: '张三', A2: '张三', A3: '张 三', A4: '张三' });
    const draft = draftOf(mark('A1', '张三'), mark('A2', '张三', { type: 'org_name' }));
    const hits = searchExcelCells(book, draft.entities, '张三', 'name_cn');
    // A4 has changed since the search, so its hit no longer fits the cell and must be dropped.
    const changed = bookOf({ A1: '张三', A2: '张三', A3: '张 三', A4: '李四' });
    // Only A3 is new: A1 has this very mark already, and A2 has one of another type, which stays
    // unless the last argument is true.
    expect(addExcelMatchEntities(changed, draft, typed(hits, 'name_cn')).added).toBe(1);
    const replaced = addExcelMatchEntities(changed, draft, typed(hits, 'name_cn'), true).draft;
    expect(live(replaced).map(({ cellRef, type }) => cellRef + type)).toEqual([
      'A1name_cn',
      'A2name_cn',
      'A3name_cn',
    ]);
  });

  it('lays nothing bare when a text takes the place of a mark that reaches out of it', () => {
    const book = bookOf({ A1: '深圳市腾飞科技公司' });
    const draft = draftOf(mark('A1', '深圳市腾飞', { type: 'address' }));
    // The address covers 0 to 5, the hit 3 to 9. The new mark grows to 0 to 9, because 深圳市 would
    // otherwise be laid bare.
    const hits = searchExcelCells(book, draft.entities, '腾飞科技公司', 'org_name');
    expect(live(addExcelMatchEntities(book, draft, typed(hits, 'org_name')).draft)).toMatchObject([
      { text: '深圳市腾飞科技公司', type: 'org_name', start: 0, end: 9 },
    ]);
  });

  it('lays bare only the mark that the user has seen, where several cover a text that he retypes', () => {
    const book = bookOf({ A1: '深圳市腾飞科技公司' });
    const draft = draftOf(
      mark('A1', '深圳市腾飞', { type: 'address' }),
      mark('A1', '科技公司', { start: 5, type: 'org_name' }),
    );
    // The hit runs from 4 to 7. The address at 0 to 5 gives way to it, while the company at 5 to 9
    // keeps its cover, which leaves one mark from 4 to 9.
    const hits = searchExcelCells(book, draft.entities, '飞科技', 'other');
    expect(texts(sync(addExcelMatchEntities(book, draft, typed(hits, 'other'), true).draft))).toEqual([
      '飞科技公司',
    ]);
    // He has seen neither of these under the third.
    const unseen = [
      mark('A1', '深圳', { selected: false }),
      mark('A1', '腾飞科技公司', { start: 3, selected: false }),
    ];
    const covered = draftOf(mark('A1', '深圳市腾飞科技公司', { type: 'other' }), ...unseen);
    const hit = searchExcelCells(book, covered.entities, '腾飞', 'phone');
    const retyped = sync(addExcelMatchEntities(book, covered, typed(hit, 'phone'), true).draft);
    // Marking 腾飞 by hand must do the same as retyping a hit: the long mark goes, 深圳 counts again,
    // and 腾飞 stays within 腾飞科技公司.
    const selected = adding(covered, mark('A1', '腾飞', { start: 3, manual: true }));
    for (const next of [retyped, selected]) expect(texts(next)).toEqual(['深圳', '腾飞科技公司']);
  });

  it('makes one place of the pictures in a merged area', () => {
    const image = (id: string, area: string, supported = true) => ({
      id,
      range: excelRange(area),
      supported,
      sheetId: 's',
      mediaPath: '',
      drawingPath: '',
      relationshipId: '',
    });
    // The merged area A1:B2 holds the second picture and meets the first, so together they reach
    // from A1 to C3. The third is not supported and is only counted as skipped.
    const images = [image('a', 'B2:C3'), image('b', 'A1'), image('c', 'C1', false)];
    const sheet = { ...emptySheet('s', '', ''), merges: [excelRange('A1:B2')], images };
    expect(picturePlaces(sheet, [excelRange('A1:C3')], () => false)).toMatchObject({
      skipped: 1,
      places: [{ cellRef: 'A1', range: excelRange('A1:C3'), imageIds: ['a', 'b'] }],
    });
  });
});

it('leaves a stopped recognition ready to be resumed', () => {
  const withProgress = (status: 'running' | 'complete') => {
    // The single range has the status of the whole, so a test sees how each of the two is changed.
    const ranges = [{ sheetId: 's', range: excelRange('A1'), cellCount: 1, status }];
    const recognitionProgress: ExcelRecognitionProgress = {
      schemaVersion: 1,
      status,
      processedCells: 0,
      totalCells: 1,
      ranges,
    };
    return { ...createExcelReviewDraft(), recognitionProgress };
  };
  const outcome = ({ recognitionProgress: progress, automaticDetectionIncomplete }: ExcelReviewDraft) => [
    progress?.status,
    progress?.ranges[0].status,
    automaticDetectionIncomplete,
  ];
  // The range goes back to pending and not to canceled, so that a resumed run takes it up again.
  expect(outcome(cancelRecognitionProgress(withProgress('running')))).toEqual(['canceled', 'pending', true]);
  expect(outcome(cancelRecognitionProgress(withProgress('complete')))).toEqual([
    'complete',
    'complete',
    false,
  ]);
  expect(outcome(failRecognitionProgress(withProgress('running'), false))).toEqual([
    'failed',
    'failed',
    true,
  ]);
  // It was stored before recognition read comments, and the workbook has some.
  const sheets = [emptySheet('s', '', ''), emptySheet(TEXT_SHEET.id, '', '')];
  const reopened = reopenForTexts(withProgress('complete'), { sheets } as TableBook);
  // The range that was complete stays so, yet the whole can be canceled once more: only the texts
  // are left to be read.
  expect(outcome(cancelRecognitionProgress(reopened))).toEqual(['canceled', 'complete', true]);
});
