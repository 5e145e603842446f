/*
 * Runs the real stores for leaving, saving and reopening a review against a page helper that
 * answers the back end's channels. `start` lists documents that already have findings, and
 * `reopen` turns what the page holds into a snapshot, reloads and opens it again. A test then
 * starts an exit or a save without awaiting it, answers the question through the confirm store or
 * the request through `page.next`, and only then awaits the result. Most outcomes hang on one
 * distinction: what the user does must be kept, while what detection finds by itself may be lost.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { newPseudonymEntry } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { sleep } from '#shared/sleep.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import {
  type BatchItem,
  createBatchItem,
  findingsDraftOf,
  type ReviewableKind,
} from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { exportModeFromDraft } from '../documents/export-modes.ts';
import { NOTHING_READ } from '../documents/page-reading.ts';
import { usePasswordGate } from '../documents/password-gate.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { useNumbering } from '../unified/numbering.ts';
import { useLeaving } from './leaving.ts';
import { useOpening } from './opening.ts';
import { useSaving } from './saving.ts';
import { useSnapshot } from './snapshot.ts';

/**
 * Type, position and box are the same in each call, so only the text tells two findings apart.
 */
function found(original: string): PIIMatch {
  const meta = { pageNumber: 1, bbox: { x: 1, y: 1, width: 9, height: 9 } };
  return { type: 'name_cn', original, masked: '', confidence: 0.9, position: { start: 0, end: 3 }, meta };
}

/**
 * The names serve as source ids too, so they must differ within a call. `workspace:save` has no
 * handler here: a test that saves takes the request with `page.next` and answers it by hand.
 */
function start(fileKind: ReviewableKind, ...names: string[]) {
  const page = startPage({
    'auth:has-password': () => ({ hasPassword: true }) as never,
    'workspace:select-save-path': () => ({ success: true, data: { filePath: '/a.qav' } }) as never,
    'workspace:list-recent': () => ({ success: true, data: [] }),
    'workspace:discard-recovery': () => ({ success: true, data: null }),
    'workspace:save-recovery': () => ({ success: true, data: {} }) as never,
  });
  // The callback is never called, so work put off to idle time doesn't run unless a test stubs
  // this again with a timer.
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('cancelIdleCallback', () => {});
  const items = names.map((name) => {
    const file = { name, size: 1, type: '', sourceRef: { id: name, fileName: name } };
    // Text and status are set by hand, so the documents count as fully detected without any run.
    return Object.assign(createBatchItem(file, fileKind), { documentText: '张建国', detectStatus: 'ready' });
  });
  useDocuments().add(items);
  // Under `unasked` the findings don't count as the user's work. Without it each test would begin
  // with a review that already needs saving.
  for (const item of items)
    useDocuments().unasked(() => useActiveReview().takeFindings(item, [found('张建国')], { isFinal: true }));
  useDocuments().reviewing = true;
  return { page, items };
}

/** Opens again what the page holds now. */
async function reopen(page: ReturnType<typeof startPage>, filePath?: string): Promise<readonly BatchItem[]> {
  await useSnapshot().buildActiveWorkspaceSnapshot();
  // Copied before the reload, so that what is opened shares no object with the stores that wrote
  // it.
  const snapshot = structuredClone(useWorkspaceStore().snapshot!);
  // The file now states a mode of its own for each document. Opening applies it to a batch and
  // ignores it for a single document.
  for (const { exportState } of snapshot.documents) exportState.mode = 'full_star';
  page.reload();
  // Keyed by document id, as opening looks them up. With a reference for each document no bytes
  // are registered, so `sources` can stay empty.
  const sourceRefs = Object.fromEntries(snapshot.documents.map(({ id, fileName }) => [id, { id, fileName }]));
  const received = { snapshot, sources: {}, sourceRefs, format: 'v3' as const, filePath };
  useWorkspaceStore().applyReceivedWorkspace(received);
  // The empty text means that the project was opened; any other text would be the reason why not.
  expect(await useOpening().openReceivedWorkspace()).toBe('');
  return useDocuments().batchItems;
}

test('a PDF file that is half read goes on where it was, and is not left without a question', async () => {
  const { page, items } = start('pdf', 'a.pdf');
  items[0].detectStatus = 'streaming';
  // One of three target pages is done, which leaves pages 2 and 3: hence 1 restored and 2
  // remaining in the toast below.
  items[0].pages = { ...NOTHING_READ, totalPages: 3, targetPages: [1, 2, 3], completedPages: [1] };
  await reopen(page);
  expect(page.toasts()).toContain('已恢复 1 页，正在继续识别剩余 2 页');

  // Not awaited yet, because the exit settles only after the question has been answered.
  const left = useLeaving().exitReview();
  await expect
    .poll(() => useConfirmStore().active)
    .toMatchObject({
      title: 'PDF 识别未完成，如何退出？',
      extraText: '取消审查',
    });
  // The extra button leaves without saving, so the exit succeeds and no save request may have been
  // sent.
  useConfirmStore().extra();
  expect([await left, page.calls('workspace:save')]).toEqual([true, []]);
});

test('only a review that the user has changed is left with a question, also once it was recovered', async () => {
  const { page, items } = start('docx', 'a.docx', 'b.docx');
  await useSnapshot().buildActiveWorkspaceSnapshot();
  // Findings alone make the snapshot dirty, but they don't make it worth a question.
  expect(useWorkspaceStore()).toMatchObject({ isDirty: true, needsSaving: false });
  // The same store is changed without `unasked`, so this counts as the user's own edit.
  useActiveReview().editFindings(items[0], (draft) => ({ ...draft, entities: [] }));
  await useSnapshot().buildActiveWorkspaceSnapshot();
  expect(useWorkspaceStore().needsSaving).toBe(true);

  // No file path is given, as for a recovered review. The need to save must survive the snapshot
  // and the reload.
  await reopen(page);
  const left = useLeaving().exitReview();
  await expect.poll(() => useConfirmStore().active?.title).toBe('保存批量审查进度再退出？');
  useConfirmStore().extra();
  await left;
  // Leaving has to reset the mark as well, or the next review would begin as touched.
  expect(useWorkspaceStore().isTouched).toBe(false);
});

test('recognition that took long, or still runs, is given up only when the user says so', async () => {
  const { items } = start('docx', 'a.docx', 'b.docx');
  // The snapshot is built first, since the store judges by the last one built. The same order is
  // used when a review is left.
  const needsSaving = async () =>
    (await useSnapshot().buildActiveWorkspaceSnapshot()) && useWorkspaceStore().needsSaving;
  items[1].detectStatus = 'streaming';
  expect(await needsSaving()).toBe(true);
  items[1].detectStatus = 'ready';
  expect(await needsSaving()).toBe(false);
  // Nothing else has changed since the last answer was false, so the recorded recognition time
  // alone brings up the question.
  for (const item of items) item.recognitionMs = 30_000;
  const left = useLeaving().exitReview();
  await expect.poll(() => useConfirmStore().active?.title).toBe('保存批量审查进度再退出？');
  // Cancelling means going back to the review, which the exit reports as false.
  useConfirmStore().cancel();
  expect(await left).toBe(false);
});

test('what the user changes while an untouched review is being left is not lost', async () => {
  const { items } = start('docx', 'a.docx');
  // The edit happens inside the discard, after the exit has found nothing to ask about. The user's
  // revision has then moved, so the exit goes round once more and asks. The mock holds for one
  // call only.
  vi.spyOn(useWorkspaceStore(), 'discardCurrentRecovery').mockImplementationOnce(async () => {
    useActiveReview().editFindings(items[0], (draft) => ({ ...draft, entities: [] }));
    return true;
  });
  const left = useLeaving().exitReview();
  await expect.poll(() => useConfirmStore().active?.title).toBe('保存审查进度再退出？');
  useConfirmStore().cancel();
  // Staying is not enough: the edit made meanwhile must still be in the draft.
  expect([await left, items[0].reviewDraft?.entities]).toEqual([false, []]);
});

test('what the user changes while a review is saved on leaving, or right after, keeps him in it', async () => {
  const { page, items } = start('docx', 'a.docx', 'b.docx');
  // A document still being detected selects the unfinished wording of the question, and lets
  // findings that arrive during the save pass without a warning.
  items[1].detectStatus = 'streaming';
  const change = (removeImages: boolean) =>
    useActiveReview().editFindings(items[0], (draft) => ({ ...draft, removeImages }));
  // Goes through one exit that saves. `duringSave` runs between the request and its answer, when
  // the file's content is already fixed. The start of the last toast is enough to tell the two
  // warnings apart.
  const leave = async (duringSave: () => void) => {
    const left = useLeaving().exitReview();
    await expect.poll(() => useConfirmStore().active?.title).toBe('批量识别未完成，如何退出？');
    useConfirmStore().confirm();
    const { request, answer } = await page.next('workspace:save');
    duringSave();
    // The revision of the request is sent back as the saved one, as if exactly that state had been
    // written.
    const { projectId, revision: savedRevision, filePath } = request;
    answer({ success: true, data: { projectId, filePath, savedRevision, savedAt: '', format: 'v3' } });
    return [await left, page.toasts().at(-1)?.slice(0, 5)];
  };
  // The user's revision moves while the save is under way, so the exit stops before it shows
  // success.
  expect(await leave(() => change(true))).toEqual([false, '保存期间出']);
  // This edit comes later, after the save has succeeded and while the recovery point is discarded.
  // It is caught by comparing with the revision noted at the end of the save, and gets the other
  // warning.
  vi.spyOn(useWorkspaceStore(), 'discardCurrentRecovery').mockImplementationOnce(async () => {
    change(false);
    return true;
  });
  expect(await leave(() => {})).toEqual([false, '保存后又产']);
  // Findings of the running detection don't move the user's revision, so the third exit goes
  // through. Only its result is checked, as an earlier warning may still be the last toast.
  const find = () => useDocuments().unasked(() => useActiveReview().takeFindings(items[1], [found('李明')]));
  expect((await leave(find))[0]).toBe(true);
});

test('what is found while an untouched review is being left does not keep the user in it', async () => {
  const { items } = start('docx', 'a.docx');
  // Each discard takes one name. The second name must remain: if findings counted as the user's
  // work, the exit would go round again and use it up.
  const names = ['李明', '王芳'];
  vi.spyOn(useWorkspaceStore(), 'discardCurrentRecovery').mockImplementation(async () => {
    const name = names.shift();
    if (name) useDocuments().unasked(() => useActiveReview().takeFindings(items[0], [found(name)]));
    return true;
  });
  expect(await useLeaving().exitReview()).toBe(true);
  expect(names).toEqual(['王芳']);
});

test('what an opened file gets by itself needs no saving, and hides no change of the user', async () => {
  const [item] = await reopen(start('docx', 'a.docx').page, '/a.qav');
  const { keepSaved, buildActiveWorkspaceSnapshot } = useSnapshot();
  const { editFindings, takeFindings } = useActiveReview();
  const needsSaving = async () => (await buildActiveWorkspaceSnapshot()) && useWorkspaceStore().needsSaving;
  const change = () => editFindings(item, (draft) => ({ ...draft, entities: [] }));
  // What is changed inside `keepSaved` on a saved review counts as saved too: the draft differs,
  // yet nothing needs saving.
  await keepSaved(change);
  expect(item.reviewDraft?.entities).toEqual([]);
  expect(await needsSaving()).toBe(false);
  // This change lies outside `keepSaved`, so the review is already unsaved when the next call
  // begins. That call must not cover it up.
  takeFindings(item, [found('张建')]);
  await keepSaved(change);
  expect(await needsSaving()).toBe(true);
});

test('a document that is only looked at needs no saving, though its view puts the record in order', async () => {
  const [, item] = await reopen(start('docx', 'a.docx', 'b.docx').page, '/a.qav');
  const { buildActiveWorkspaceSnapshot } = useSnapshot();
  const needsSaving = async () => (await buildActiveWorkspaceSnapshot()) && useWorkspaceStore().needsSaving;
  // Attaches a view whose draft differs from the stored one only in the mask of its first entity.
  // The sleep lets work that follows the attaching run before the test looks.
  const look = async (masked: string) => {
    const draft = { ...item.reviewDraft, entities: [{ ...findingsDraftOf(item)!.entities[0], masked }] };
    useDocuments().activeBatchDocId = item.id;
    useActiveReview().attachView(item, { getReviewDraft: () => draft } as never);
    await sleep(0);
  };
  // The view's draft differs, but nobody has marked the document as changed, so the difference is
  // no work to save.
  await look('张某');
  expect(await needsSaving()).toBe(false);
  // Once the document is marked as changed, the same kind of difference does need saving.
  useDocuments().markChanged(item);
  await look('***');
  expect(await needsSaving()).toBe(true);
});

// `reopen` writes `full_star` into each document. Word files keep it, whereas a PDF has its masks
// painted and falls back to `default_star`.
test.each([
  ['docx', 'full_star'],
  ['pdf', 'default_star'],
] as const)('a batch of %s files leaves as its review file says, where the kind can', async (kind, mode) => {
  const items = await reopen(start(kind, 'a', 'b').page);
  expect(items.map(({ reviewDraft }) => exportModeFromDraft(reviewDraft))).toEqual([mode, mode]);
});

test('a save waits until every document has the pseudonyms that the project has for it', async () => {
  const { page, items } = start('docx', 'a.docx', 'b.docx');
  await useNumbering().setPseudonymNumberingMode('unified');
  // Unified numbering has given the first document this pseudonym for the name; the second
  // document is to carry the same one.
  const token = items[0].reviewDraft?.pseudonymEntries[0].currentValue;
  // Puts a differing name into the second document, which the save has to bring in line before it
  // sends anything.
  useActiveReview().editFindings(items[1], (draft) => ({
    ...draft,
    pseudonymEntries: [newPseudonymEntry('name_cn:张建国', '【旧名】', 1)],
  }));
  // The request is never answered, so awaiting the save here would hang the test.
  void useSaving().saveReviewFile();
  const { request } = await page.next('workspace:save');
  // Read from the request itself: what counts is what goes into the file, not what the page shows
  // later.
  const entries = request.snapshot.documents.map(({ review }) => review.pseudonymEntries[0].currentValue);
  expect(entries).toEqual([token, token]);
});

test('what an automatic run has stored is left without a question, and gets a place once the user saves it', async () => {
  const { page, items } = start('docx', 'a.docx');
  const jobId = `mvj_${'0'.repeat(32)}`;
  const jobPath = `/数据/private-review/automatic/${jobId}.qav`;
  useDocuments().aiJobId = jobId;
  // Answers one save with success and returns the path it was sent to. It also checks that the
  // job's id travels in the snapshot.
  const saves = async (save: () => Promise<boolean>) => {
    const saved = save();
    const { request, answer } = await page.next('workspace:save');
    const { projectId, revision: savedRevision, filePath, snapshot } = request;
    expect(snapshot.aiJobId).toBe(jobId);
    answer({ success: true, data: { projectId, filePath, savedRevision, savedAt: '', format: 'v3' } });
    expect(await saved).toBe(true);
    return filePath;
  };
  const { saveWithJob, saveReviewFile } = useSaving();
  const change = (removeImages: boolean) =>
    useActiveReview().editFindings(items[0], (draft) => ({ ...draft, removeImages }));
  // Without an edit by the user the review goes to the job's own path, and afterwards nothing
  // needs saving.
  expect(await saves(() => saveWithJob(jobPath))).toBe(jobPath);
  expect(useWorkspaceStore().needsSaving).toBe(false);
  change(true);
  // His work doesn't go with the job, also when he has opened it from there.
  const workspace = useWorkspaceStore();
  const keptPath = `/数据/private-review/${jobId}.qav`;
  // After an edit the same call goes to the kept path beside the automatic folder, whether the
  // review has no place yet or already lies there.
  for (const filePath of [null, keptPath]) {
    workspace.filePath = filePath;
    expect(await saves(() => saveWithJob(jobPath))).toBe(keptPath);
  }
  // Without a place the user's own save asks for one, and the handler in `start` answers `/a.qav`.
  workspace.filePath = null;
  expect(await saves(saveReviewFile)).toBe('/a.qav');
  change(false);
  // The next delivery doesn't lead away from the user's own file.
  expect(await saveWithJob(jobPath)).toBe(true);
  expect(await saves(saveReviewFile)).toBe('/a.qav');
  // Opening from the job's path clears the path, so that a later save gets a place of its own.
  await reopen(page, jobPath);
  expect(useWorkspaceStore().filePath).toBe(null);
});

test('while the key file is damaged nobody is sent to another place for his review', async () => {
  const { page } = start('docx', 'a.docx');
  const saving = useSaving();
  const saved = saving.saveReviewFile();
  const error = { code: 'KEY_HIERARCHY_INVALID', message: '' };
  // `page.next` waits for the request, so the failure is answered only after the save has really
  // been sent.
  (await page.next('workspace:save')).answer({ success: false, error });
  expect(await saved).toBe(false);
  // The toast must be the very text that the store keeps as its notice.
  expect(page.toasts()).toContain(saving.saveFailureNotice);
});

test('a review that is opened again has been told, decided and named the same', async () => {
  const { page, items } = start('docx', 'a.docx', 'b.docx');
  // These facts sit on the item outside its draft. The pseudonyms kept readable must come back as
  // a Set, since the comparison below checks for one.
  const facts = {
    missingRulePacks: ['金融'],
    hasOnlyRules: true,
    issuedPseudonyms: [['name_cn:张建国', '【原告】']],
    keptReadable: new Set(['3-5 大地']),
    pseudonymTableName: '张案',
  } as const;
  Object.assign(items[0], facts);
  await useNumbering().setPseudonymNumberingMode('unified');
  useProjectModeStore().tableName = '华砺案';
  const [first] = await reopen(page);
  expect(first).toMatchObject(facts);
  expect(useProjectModeStore().tableName).toBe('华砺案');
});

test('who does not enter the password for recovery points is asked only once, and warned', async () => {
  const { items } = start('docx', 'a.docx');
  const workspace = useWorkspaceStore();
  const saving = useSaving();
  // Each write fails with the error that makes saving ask for the password.
  const saveRecovery = vi.spyOn(workspace, 'saveRecovery').mockImplementation(async () => {
    workspace.lastError = { code: 'KEY_HIERARCHY_DEVICE_MISMATCH', message: '' };
    return false;
  });
  // False stands for a user who closes the password question without entering it.
  const ask = vi.spyOn(usePasswordGate(), 'renewDeviceKey').mockResolvedValue(false);
  for (const count of [1, 2]) {
    // The value flips in each round, true and then false, so that both rounds have something new
    // to write.
    useActiveReview().editFindings(items[0], (draft) => ({ ...draft, removeImages: count === 1 }));
    await useSnapshot().buildActiveWorkspaceSnapshot();
    saving.scheduleAutosave(0);
    await expect.poll(() => saveRecovery.mock.calls.length).toBe(count);
    await expect.poll(() => saving.saveFailureNotice).toContain('手动保存');
  }
  // Two writes failed, but the refusal of the first round is remembered, so the second only warns.
  expect(ask).toHaveBeenCalledTimes(1);
});

test('a recovery point that fails is worth a warning only until the review file holds all', async () => {
  const { items } = start('docx', 'a.docx');
  const workspace = useWorkspaceStore();
  const saving = useSaving();
  // Makes the saved revision equal to that of the snapshot, as if the review file held all of the
  // present content.
  const isSaved = () => {
    workspace.lastSavedRevision = workspace.snapshot!.contentRevision;
  };
  const saveRecovery = vi.spyOn(workspace, 'saveRecovery').mockResolvedValue(false);
  useActiveReview().editFindings(items[0], (draft) => ({ ...draft, entities: [] }));
  expect(await saving.flushRecoveryPoint()).toBe(false);
  expect(saving.saveFailureNotice).toContain('手动保存');
  isSaved();
  // The file holds everything now, so the flush succeeds without a write and clears the earlier
  // warning.
  expect([await saving.flushRecoveryPoint(), saving.saveFailureNotice]).toEqual([true, '']);

  // Here the file catches up while the recovery point is being written. The write still fails, but
  // nothing is at risk any more, so no warning is due.
  saveRecovery.mockImplementation(async () => {
    isSaved();
    return false;
  });
  useActiveReview().editFindings(items[0], (draft) => ({ ...draft, removeImages: true }));
  expect([await saving.flushRecoveryPoint(), saving.saveFailureNotice]).toEqual([true, '']);
  // The first and the third flush wrote; the second had nothing to write.
  expect(saveRecovery).toHaveBeenCalledTimes(2);
});

test('what a run adds is kept in steps that leave the page most of the time, what the user does at once', async () => {
  const { items } = start('docx', 'a.docx', 'b.docx');
  // `performance` is faked along with the timers, so that measured durations follow the same clock
  // as the waiting.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  // Registered at once, so that real timers come back even when an expectation fails.
  onTestFinished(() => void vi.useRealTimers());
  vi.stubGlobal('requestIdleCallback', (callback: () => void) => setTimeout(callback));
  // Called for its effect only: creating the store starts the automatic saving.
  useSaving();
  // A write takes two seconds of the fake clock, which gives the pacing a cost to measure.
  const write = vi.spyOn(useWorkspaceStore(), 'saveRecovery').mockImplementation(async () => {
    await sleep(2000);
    return true;
  });
  items[0].detectStatus = 'streaming';
  const { markChanged, unasked, unlist } = useDocuments();
  // Adds three portions a second and returns the number of writes begun since the test started,
  // not just those of this stretch.
  const findInSeconds = async (seconds: number) => {
    for (let portion = 0; portion < 3 * seconds; portion++) {
      unasked(() => markChanged(items[0]));
      await vi.advanceTimersByTimeAsync(1000 / 3);
    }
    return write.mock.calls.length;
  };
  const ofRun = await findInSeconds(60);
  // Sixty seconds would hold up to 30 writes of two seconds back to back. With 3 to 7 of them, at
  // most 14 seconds go into writing.
  expect(ofRun).toBeGreaterThan(2);
  expect(ofRun).toBeLessThan(8);
  // Marked without `unasked`, so it is the user's doing and must be written within four seconds,
  // although the run goes on.
  markChanged(items[0]);
  expect(await findInSeconds(4)).toBeGreaterThan(ofRun);
  const withMark = await findInSeconds(6);
  // The run keeps adding portions, yet no write begins in these three seconds: the quick pace
  // ended with the user's change.
  expect(await findInSeconds(3)).toBe(withMark);
  // Taking a document off the list counts as the user's doing too, and is written soon.
  unlist([items[1]]);
  expect(await findInSeconds(4)).toBeGreaterThan(withMark);
});
