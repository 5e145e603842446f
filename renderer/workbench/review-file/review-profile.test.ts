/*
 * Checks on a simulated page that a review keeps its profile, its range of types and its rules
 * through saving and reopening, and that a change of profile reworks its documents. Most tests
 * begin with start, which sets up the back end's answers, and savedReview, which puts one document
 * under review and returns its snapshot. After page.reload the stores are fetched again, and open
 * hands the snapshot to them as a received workspace. A profile switch is started without being
 * awaited, because it stands still until the test has answered its confirmation dialog.
 */
import { expect, test, vi } from 'vitest';
import { SYSTEM_PROFILE } from '#main/shell/profiles/system-profile.ts';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { applyExcelExportMode } from '#renderer/views/sheet-review/draft/pseudonym-sync.ts';
import { createExcelReviewDraft } from '#renderer/views/sheet-review/draft/review-draft.ts';
import type { ExcelReviewDraft } from '#renderer/views/sheet-review/sheet-review-contract.ts';
import { doAtOnce } from '#shared/long-work.ts';
import type { DesensitizationProfileV1 } from '#shared/profiles/desensitization-profile.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import type { RuleKind, RuleSetV1 } from '#shared/user-rules/rule-set.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { profilesBackEnd } from '#tests/helpers/profiles-back-end.ts';
import { type BackEnd, startPage } from '#tests/helpers/workbench-page.ts';
import { useEntityScope } from '../detection/entity-scope.ts';
import { type BatchItem, createBatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { exportModeFromDraft } from '../documents/export-modes.ts';
import { useReviewRules } from '../documents/review-rules.ts';
import { useSession } from '../documents/session.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { resolveItemProfile } from '../job/profile-in-force.ts';
import { tablePlanWork } from '../kinds/tables/table-plan.ts';
import { materializeBatchPseudonyms } from '../unified/document-settings.ts';
import { useOpening } from './opening.ts';
import { useReviewProfile } from './review-profile.ts';
import { useSnapshot } from './snapshot.ts';

/**
 * The id serves as the name too. Changes are spread last and only one level deep, so a section
 * such as docx replaces the system's whole section. That is why callers that change one field
 * spread SYSTEM_PROFILE.docx or its like first.
 */
const profile = (id: string, changes: Partial<DesensitizationProfileV1> = {}): DesensitizationProfileV1 => ({
  ...SYSTEM_PROFILE,
  ...{ id, name: id, source: 'user', readonly: false },
  ...changes,
});
const STRICT = profile('对外提交', {
  docx: {
    ...SYSTEM_PROFILE.docx,
    defaultMode: 'full_star',
    removeImages: true,
    commentHandlingMode: 'remove',
  },
  excel: { defaultMode: 'full_star', outputFormat: 'xlsx', recognizeAmounts: true },
});

/**
 * Two profiles made from this differ only in amountTier. Under 'code' a sum becomes a numbered
 * pseudonym such as 【金额001】, under 'semantic' the range that it lies in.
 */
const inPseudonyms = (mode: 'code' | 'semantic'): Partial<DesensitizationProfileV1> => ({
  batch: { ...SYSTEM_PROFILE.batch, docxDefaultMode: 'custom_pseudonym' },
  excel: { defaultMode: 'custom_pseudonym', outputFormat: 'xlsx', recognizeAmounts: true },
  pseudonym: { ...SYSTEM_PROFILE.pseudonym, amountTier: { mode } },
});
const CODES = profile('代号', inPseudonyms('code'));
const RANGES = profile('区间', inPseudonyms('semantic'));

/**
 * The five profiles are known to the back end under their names, and chosenId is the one in use
 * for new reviews. Answers in more are spread last, so a test can replace any default one.
 */
function start(chosenId: string, more: BackEnd = {}) {
  const page = startPage({
    ...profilesBackEnd([profile('甲'), profile('乙'), STRICT, CODES, RANGES], chosenId),
    ...more,
  });
  // The callback is never run, so nothing that is put off to idle time happens between two steps.
  // Tests that need a snapshot build it themselves.
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('cancelIdleCallback', () => {});
  return page;
}

/**
 * The file name is also the id of the source, so that the last test can tell by name which sources
 * were released.
 */
const entryOf = (name: string) => ({ name, size: 1, type: '.docx', sourceRef: { id: name, fileName: name } });

/**
 * The mark spans its whole text and has no replacement until a mode is applied. The text doubles
 * as the id, so marks in one table need different texts.
 */
const markOf = (text: string, cellRef: string): TableEntity => ({
  ...{ id: text, sheetId: 's', cellRef, text, start: 0, end: text.length, type: 'name_cn' },
  ...{ target: 'value', action: 'pseudonym', replacement: '' },
  ...{ deleted: false, selected: true, manual: false },
});

/** A review of one document, as the page would save it. */
async function savedReview(): Promise<WorkspaceSnapshotV2> {
  const profiles = useProfilesStore();
  await profiles.ensureSelected();
  // Binds the profile to the review, as apart from the one chosen for new reviews. It is what the
  // snapshot is expected to carry as profileSnapshot.
  profiles.ofReview = profiles.inUse;
  const item = Object.assign(createBatchItem(entryOf('a.docx'), 'docx'), { documentText: '张建国' });
  useDocuments().add([item]);
  item.detectStatus = 'ready';
  // Without this flag switchReviewProfile returns false even after the user has confirmed.
  useDocuments().reviewing = true;
  useEntityScope().select(['name']);
  useActiveReview().takeFindings(item, [], { isFinal: true });
  await useSnapshot().buildActiveWorkspaceSnapshot();
  // A copy, so that nothing done later to the store's snapshot can change what counts as saved.
  return structuredClone(useWorkspaceStore().snapshot!);
}

/**
 * Gives each document a source under its own document id, not under its file name as entryOf does.
 * Resolves to an empty text on success and to the error message otherwise.
 */
function open(snapshot: WorkspaceSnapshotV2): Promise<string> {
  const sourceRefs = Object.fromEntries(snapshot.documents.map(({ id, fileName }) => [id, { id, fileName }]));
  useWorkspaceStore().applyReceivedWorkspace({ snapshot, sources: {}, sourceRefs, format: 'v2' });
  return useOpening().openReceivedWorkspace();
}

test('a reopened review keeps its profile and range until it is given others, which hold nowhere else', async () => {
  const page = start('甲');
  const saved = await savedReview();
  expect(saved.profileSnapshot?.id).toBe('甲');

  page.reload();
  const profiles = useProfilesStore();
  // Another profile is chosen before opening, so 甲 can afterwards come only from the snapshot.
  await profiles.select('乙');
  await open(saved);
  const [item] = useDocuments().batchItems;
  const scope = useEntityScope();
  expect([resolveItemProfile(item)?.id, scope.selectedTypeIds]).toEqual(['甲', ['name']]);
  expect(scope.inForceText).toBe('脱敏方案：甲；识别范围：已选 1 类');

  const switched = useReviewProfile().switchReviewProfile(STRICT.id);
  // The dialog appears only after the profile has been read from the back end, hence the polling.
  // Awaiting the switch before confirming would never end.
  await expect.poll(() => useConfirmStore().active).not.toBeNull();
  useConfirmStore().confirm();
  expect(await switched).toBe(true);
  expect(item.reviewDraft).toMatchObject({ removeImages: true, removeComments: true });
  expect(exportModeFromDraft(item.reviewDraft)).toBe('full_star');
  await useSnapshot().buildActiveWorkspaceSnapshot();
  const { profileSnapshot, entitySelection, contentRevision } = useWorkspaceStore().snapshot!;
  // The profile has changed but the range has not: a switch leaves alone what the documents were
  // searched for.
  expect([profileSnapshot?.id, entitySelection]).toEqual([STRICT.id, ['name']]);
  expect(contentRevision).toBeGreaterThan(saved.contentRevision);

  await useSession().resetToHome();
  // Leaving the review brings back 乙 for new ones, and no default was stored on the way.
  expect([profiles.chosen?.id, scope.selectionOverridden]).toEqual(['乙', false]);
  expect(page.calls('preference:set-default-profile')).toEqual([]);
});

test('a review that is opened again is offered its black and white list as it is by now', async () => {
  const list = (kind: RuleKind) =>
    ({
      ...{ id: 'list', name: '客户', applicability: { mode: 'all', materialRouteKeys: [] } },
      entries: [{ kind, pattern: '张建国', entityType: 'name_cn', enabled: true }],
    }) as unknown as RuleSetV1;
  const page = start('甲', {
    'ruleset:get': () => ({ success: true, data: { ruleSet: list('forceDetect'), revision: 2 } }),
  });
  const saved = await savedReview();
  page.reload();
  // The saved list and the back end's differ only in kind: forceSkip here, forceDetect there. The
  // opening is awaited before the dialog is answered, so it must not itself wait for that answer.
  await open({ ...saved, rulesetSnapshot: list('forceSkip') });
  await expect.poll(() => useConfirmStore().active?.title).toBe('黑白名单在这份审查保存后有更改');
  useConfirmStore().confirm();
  await expect.poll(() => useReviewRules().inForce?.entries[0].kind).toBe('forceDetect');
});

test('another profile masks all marks of a table anew, and what is saved meanwhile waits for them', async () => {
  start('甲');
  await savedReview();
  const item = Object.assign(createBatchItem({ ...entryOf('b.csv'), type: '.csv' }, 'excel'), {
    detectStatus: 'ready',
    reviewDraft: applyExcelExportMode(
      { ...createExcelReviewDraft(), entities: [markOf('张三', 'A1'), markOf('李四', 'A2')] },
      'custom_pseudonym',
      amountDisplayOf(),
    ),
  });
  useDocuments().add([item]);
  const maskedIn = ({ entities }: { entities: unknown[] }) =>
    (entities as TableEntity[]).map(({ replacement }) => replacement);
  expect(maskedIn(item.reviewDraft)).toEqual(['【姓名001】', '【姓名002】']);

  const switched = useReviewProfile().switchReviewProfile(STRICT.id);
  await expect.poll(() => useConfirmStore().active).not.toBeNull();
  useConfirmStore().confirm();
  // The switch sets ofReview before it rewrites the drafts, so at this moment the marks may still
  // bear their old pseudonyms. A snapshot that did not wait for the rewriting could store 【姓名001】
  // under the strict profile.
  await expect.poll(() => useProfilesStore().ofReview?.id).toBe(STRICT.id);
  await useSnapshot().buildActiveWorkspaceSnapshot();
  const stored = useWorkspaceStore().snapshot!.documents.find(({ id }) => id === item.id)!;
  expect(maskedIn(stored.review as ExcelReviewDraft)).toEqual(['**', '**']);
  await switched;
});

test('sums follow another profile in all documents, and a range is no pseudonym', async () => {
  const sums = ['468万元', '500万元'];
  start('甲');
  await savedReview();
  const [word] = useDocuments().batchItems;
  word.documentText = sums.join('、');
  // Each sum has five characters and the separator one, so the first lies at 0 to 5 and the second
  // at 6 to 11.
  const findings = sums.map((original, at) => ({
    ...{ type: 'contract_amount', original, masked: '*', confidence: 1, meta: {} },
    position: { start: at * 6, end: at * 6 + 5 },
  }));
  useActiveReview().takeFindings(word, findings, { isFinal: true });
  const sheet = Object.assign(createBatchItem({ ...entryOf('b.csv'), type: '.csv' }, 'excel'), {
    detectStatus: 'ready',
    excelDocument: { sessionId: 's' },
    reviewDraft: {
      ...createExcelReviewDraft(),
      entities: sums.map((text, at) => ({ ...markOf(text, `A${at}`), type: 'contract_amount' })),
    },
  }) as unknown as BatchItem;
  useDocuments().add([sheet]);

  // Switches the review, brings the pseudonyms of both documents up to date and plans the table's
  // export. Returns the Word document's values, the table's replacements and the map that leads
  // from a pseudonym back to its original.
  async function leaveUnder(id: string) {
    const switched = useReviewProfile().switchReviewProfile(id);
    await expect.poll(() => useConfirmStore().active).not.toBeNull();
    useConfirmStore().confirm();
    await switched;
    materializeBatchPseudonyms([word, sheet]);
    const { tableRequest } = doAtOnce(tablePlanWork(sheet, () => false));
    return [
      word.reviewDraft?.pseudonymEntries.map(({ currentValue }) => currentValue),
      tableRequest.entities.map(({ replacement }) => replacement),
      tableRequest.reviewedPseudonymPlan?.restores,
    ];
  }
  const [first, second, ...later] = [1, 2, 3, 4].map((number) => `【金额00${number}】`);
  // Both 468万元 and 500万元 fall between 100万 and 1000万, so they share one text. It can't lead back
  // to a single sum, and the map of restores is expected to be empty.
  const ranges = Array(2).fill('100万～1000万元（区间）');
  const inTable = ([one, other]: string[]) => [[one, other], { [one]: sums[0], [other]: sums[1] }];
  expect(await leaveUnder(CODES.id)).toEqual([[first, second], ...inTable([first, second])]);
  // Records the numbers under type and text, as in contract_amount:468万元. Back from the ranges,
  // the Word document is to show 001 and 002 again, while the table goes on with 003 and 004.
  word.issuedPseudonyms = sums.map((text, at) => [`contract_amount:${text}`, [first, second][at]] as const);
  expect(await leaveUnder(RANGES.id)).toEqual([ranges, ranges, {}]);
  // A table gives no number twice.
  expect(await leaveUnder(CODES.id)).toEqual([[first, second], ...inTable(later)]);
});

test('a reopened review still knows which documents were not searched for a type that was added later', async () => {
  const page = start('甲');
  await savedReview();
  const [first] = useDocuments().batchItems;
  const second = Object.assign(createBatchItem(entryOf('b.docx'), 'docx'), { detectStatus: 'ready' });
  useDocuments().add([second]);
  useActiveReview().takeFindings(second, [], { isFinal: true });
  // Adds phone to the range of the review but has only the first document count as searched for
  // it. The second stays at name, and this difference has to outlast the reload.
  useEntityScope().enableFor(first, ['phone']);
  await useSnapshot().buildActiveWorkspaceSnapshot();
  const saved = structuredClone(useWorkspaceStore().snapshot!);

  page.reload();
  expect(await open(saved)).toBe('');
  const scope = useEntityScope();
  const searched = useDocuments().batchItems.map(scope.searchedTypesOf);
  expect([scope.selectedTypeIds, ...searched]).toEqual([['name', 'phone'], ['name', 'phone'], ['name']]);
});

test('a file that cannot be opened leaves the list, the range and the profile as they were', async () => {
  const page = start('甲');
  const saved = await savedReview();
  page.reload();
  await useProfilesStore().ensureSelected();
  useDocuments().add([
    createBatchItem(entryOf('b.docx'), 'docx'),
    createBatchItem(entryOf('a.docx'), 'docx'),
  ]);
  // Makes the range differ from its initial state, so that a reset by the failed opening would
  // show.
  useEntityScope().setTypeEnabled('phone', false);
  const before = () => [
    useDocuments().batchItems.map(({ file }) => file),
    useEntityScope().selectedTypeIds,
    useProfilesStore().chosen?.id,
  ];
  const [files, range, chosen] = before();
  // The unsupported document comes after a sound one, and the snapshot also names another profile.
  // Anything taken over before the failure would thus show in the list, the range or the profile.
  const damaged = { ...saved.documents[0], id: 'x', fileKind: 'video' } as never;
  const broken = { ...saved, profileSnapshot: STRICT, documents: [...saved.documents, damaged] };
  expect(await open(broken)).toContain('不支持');
  expect(before()).toEqual([files, range, chosen]);
  expect(useWorkspaceStore().isOpen).toBe(false);

  // The same document lies on the list: only its former source goes.
  expect(await open(saved)).toBe('');
  await expect.poll(() => page.calls('desensitization:release-sources')).toHaveLength(2);
  // Both sources of the former list are given back, a.docx among them, since the opened review
  // brings its own reference for that document.
  expect(page.calls('desensitization:release-sources')[1].sourceIds).toEqual(['b.docx', 'a.docx']);
});
