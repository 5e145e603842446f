/*
 * Drives the intake of documents through its stores against a faked back end, from picking,
 * dropping or scanning files to passwords, confirmed types and detection. setUp starts a page
 * whose channels answer according to the file names, and the tests then read the list, the toasts
 * and the recorded calls. Most flows stop at a question, so a test starts the action without
 * awaiting it, polls until the question is there, answers it and only then awaits the end.
 * Awaiting first would hang. Source ids are built from file names, which lets a release be read by
 * name.
 */
import { expect, test, vi } from 'vitest';
import type { DetectRouteAnswer } from '#bridge/contract/detection.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import type { MaterialRouteKey } from '#shared/user-rules/rule-set.ts';
import { isLiveReviewEntity } from '#shared/workspace/finding-origin.ts';
import { type BackEnd, startPage } from '#tests/helpers/workbench-page.ts';
import { createBatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { usePanels } from '../documents/panels.ts';
import { confirmChangedOriginals } from '../export/settings/questions.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { useLeaving } from '../review-file/leaving.ts';
import { useIntakeActivity } from './activity.ts';
import { useImporting } from './files/importing.ts';
import { useIntake } from './intake.ts';
import { useRouteChange } from './routes/route-change.ts';
import { useRouting } from './routes/routing.ts';

const DETECT = 'desensitization:detect-only';
const RELEASE = 'desensitization:release-sources';
const JUDGMENT = { success: true, route: { type: 'judgment', confidence: 0.9 } } as DetectRouteAnswer;

/**
 * The extension keeps its case, so 乙.MD arrives as .MD and the code under test has to cope with
 * that.
 */
const fileInfo = (name: string) => ({
  name,
  path: `/案件/${name}`,
  size: name.startsWith('空') ? 0 : 10,
  ext: name.slice(name.lastIndexOf('.')),
});

/** A name says how the file behaves: 空 is empty, 失 has gone, 坏 is damaged, 锁 opens with its own name. */
function setUp(more: BackEnd = {}) {
  // The handler reads this when the channel is called, so choose can change the next pick without
  // a new page.
  let picked: string[] = [];
  // The entries of more come last and win. A channel set to undefined there, or absent here like
  // the one in DETECT, gets its answer from the test through page.next.
  const page = startPage({
    'desensitization:select-files': () => ({
      canceled: false,
      filePaths: [],
      fileInfos: picked.map(fileInfo),
    }),
    'desensitization:register-source': ({ fileName = '' }) =>
      fileName.startsWith('失')
        ? { success: false, error: '原始文件不存在，无法登记 sourceRef' }
        : { success: true, sourceRef: { id: fileName, fileName } },
    'desensitization:detect-route-only': ({ sourceRef: { id } }) => {
      // Unlocking puts 开 before the id, so the unlocked source no longer starts with 锁 and a
      // second detection finds a judgment.
      if (id.startsWith('锁')) return { success: false, errorCode: 'FILE_ENCRYPTED' };
      return id.startsWith('坏') ? { success: false, error: 'Corrupted zip' } : JUDGMENT;
    },
    'desensitization:unlock-source': ({ sourceRef: { id }, password }) =>
      password === id
        ? { success: true, sourceRef: { id: `开${id}`, fileName: id } }
        : { success: false, error: '密码错误' },
    ...more,
  });
  // The stub hands out a number and never runs the callback, so work put off until the page is
  // idle doesn't start during a test.
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('cancelIdleCallback', () => {});
  const intake = useIntake();
  const choose = (...names: string[]) => {
    picked = names;
  };
  const pick = (...names: string[]) => {
    choose(...names);
    return intake.pickFiles('replace');
  };
  const names = () => useDocuments().batchItems.map(({ file }) => file.name);
  return { page, intake, choose, pick, names, routing: useRouting() };
}

test('each bad file costs only itself and is named; a pick without a good one leaves the list', async () => {
  const { page, pick, names } = setUp();
  // Of six names the second 甲.docx collapses into the first and 录音.m4a is skipped. Four are tried,
  // 失.docx and 空.md fail, and two are left, which gives the numbers in the toast.
  await pick('甲.docx', '失.docx', '空.md', '录音.m4a', '甲.docx', '乙.MD');
  expect(names()).toEqual(['甲.docx', '乙.MD']);
  // The skipped file is named before the import begins, hence the order. 失.docx is quoted because
  // it fails first, and the user is not shown the part of the back end's message about sourceRef.
  expect(page.toasts()).toEqual([
    '已跳过：录音.m4a（格式暂不支持）',
    '2 份文档导入失败，其余 2 份可继续审查。失.docx：原始文件不存在',
  ]);
  // With nothing supported the reason goes to refusal instead of a toast, and the list stays.
  await pick('录音.m4a');
  expect(useImporting().refusal?.message).toBe('录音.m4a使用了当前暂不支持的格式（.m4a）。');
  // This file is of a supported kind and fails only on import. A single failure is quoted without
  // a count.
  await pick('空.md');
  expect(useImporting().refusal?.message).toContain('空.md：文件内容为空');
  expect(names()).toEqual(['甲.docx', '乙.MD']);
});

// One name for each group of formats with its own advice. The capitals of 名单.XLS check that case
// doesn't matter, and the space in front of each format ties the pattern to the start of the
// targets.
test.each([
  ['答辩.ppt', /PowerPoint.* \.pdf 后/],
  ['名单.XLS', / \.xlsx 后/],
  ['信函.rtf', / \.docx 或 \.pdf 后/],
  ['扫描件.tiff', / \.jpg 或 \.png 后/],
])('the advice for %s names a format that its program can write', async (name, advice) => {
  await setUp().pick(name);
  expect(useImporting().refusal?.suggestion).toMatch(advice);
});

test('a file that is picked again in place of the list keeps its source; a double click picks once', async () => {
  const { page, pick, names } = setUp();
  await pick('甲.docx', '乙.docx');
  // The second pick comes while the first is still running and must open no dialog of its own: two
  // calls in all, one from the line above and one from here.
  await Promise.all([pick('甲.docx'), pick('甲.docx')]);
  expect(names()).toEqual(['甲.docx']);
  expect(page.calls('desensitization:select-files')).toHaveLength(2);
  // 甲.docx has the same source id in the old and the new list, so releasing it would take the
  // source from a listed document. The release can come after the pick has ended, hence the poll.
  await expect.poll(() => page.calls(RELEASE)).toEqual([{ sourceIds: ['乙.docx'] }]);
});

test('an import that is given up registers nothing more and leaves no copy behind', async () => {
  // Without a canned answer the first registration stays pending until the test answers it.
  const { page, pick, names } = setUp({ 'desensitization:register-source': undefined });
  // The .doc names count as legacy Office files, so the conversion estimate is running when the
  // task is given up.
  const done = pick(...Array.from({ length: 200 }, (_, index) => `${index}.doc`));
  const first = await page.next('desensitization:register-source');
  useIntakeActivity().abandon();
  // Both must be reset while the registration is still pending, which is what the abort listener
  // in importFiles is for.
  expect([useIntake().busy, useImporting().conversion]).toEqual([false, null]);
  // The back end finishes its work although nobody wants it any more. This late source must be
  // released, and the other 199 files must never be registered.
  first.answer({ success: true, sourceRef: { id: 'late', fileName: '0.doc' } });
  await done;
  expect([names(), page.calls(RELEASE)]).toEqual([[], [{ sourceIds: ['late'] }]]);
  expect(page.calls('desensitization:register-source')).toHaveLength(1);
});

test('a batch: passwords are asked together, a wrong one again, and the confirmed types reach detection', async () => {
  const { page, intake, pick, routing } = setUp();
  await pick('锁1.docx', '锁2.docx', '坏.docx');
  const done = intake.startDesensitizationInline();
  const { passwords } = routing;
  // The damaged document gets no row, as no password would help it.
  await expect.poll(() => passwords.rows).toHaveLength(2);
  const [first, second] = passwords.rows;
  passwords.type(first.id, '锁1.docx');
  // One password typed out of two is not enough to submit.
  expect(passwords.isReady).toBe(false);
  passwords.type(second.id, 'wrong');
  await passwords.submit();
  // An unlocked row drops its password, while the other keeps its place and shows the error.
  expect(passwords.rows).toMatchObject([{ unlocked: true, password: '' }, { error: '密码错误' }]);
  passwords.type(second.id, '锁2.docx');
  await passwords.submit();
  // Two calls in the first round and one in the second: a row that is unlocked is not sent again.
  expect(page.calls('desensitization:unlock-source')).toHaveLength(3);

  await expect.poll(() => routing.question?.asTable).toBe(true);
  const { items } = routing.question!;
  // The damaged document stays in the table with its error, so the other two can go on without it.
  expect(items.map((item) => item.detectError || item.selectedRouteKey)).toEqual([
    'judgment',
    'judgment',
    '文件预检失败，无法读取文档内容',
  ]);
  // The user's choice overrides what was detected. It reaches detection as complaint, the document
  // type that the route pleading stands for, and with the id of the unlocked source.
  items[0].selectedRouteKey = 'pleading';
  routing.confirm();
  await done;
  const { request } = await page.next(DETECT);
  expect(request).toMatchObject({ sourceRef: { id: '开锁1.docx' }, overrideDocType: 'complaint' });
  expect(useProfilesStore().ofReview?.id).toBe('system-default');
});

test('a single damaged file and a cancelled password end the start with the file still listed', async () => {
  const { intake, pick, names, routing } = setUp();
  await pick('坏.docx');
  // This start can be awaited directly: a lone damaged document raises no question and ends in a
  // refusal.
  await intake.startDesensitizationInline();
  expect(useImporting().refusal?.title).toBe('文件无法读取');

  await pick('锁.docx');
  const done = intake.startDesensitizationInline();
  await expect.poll(() => routing.passwords.rows).toHaveLength(1);
  routing.passwords.cancel();
  await done;
  // Cancelling the password ends the start before the types are asked, and costs neither the file
  // nor its place in the list.
  expect([names(), routing.question, useDocuments().reviewing]).toEqual([['锁.docx'], null, false]);
});

test('documents join a review only when confirmed; those removed or cancelled are released', async () => {
  const { page, intake, choose, pick, names, routing } = setUp();
  await pick('甲.docx');
  // Setting the flag by hand puts the page into a review without going through a start.
  useDocuments().reviewing = true;
  choose('甲.docx', '乙.docx', '丙.docx');
  // Two items are expected although three files are chosen, since 甲.docx is listed already. The
  // helper is used twice, so the first round must leave nothing behind that changes the second.
  const add = async (decide: () => Promise<void> | void) => {
    const done = intake.addDocumentsToReview();
    await expect.poll(() => routing.question?.items).toHaveLength(2);
    await decide();
    await done;
  };

  await add(routing.cancel);
  expect(names()).toEqual(['甲.docx']);
  await add(async () => {
    // The removal waits for its own confirmation, so its promise is kept and awaited only after
    // confirm.
    const removal = routing.removeBatchDocument(routing.question!.items[0].id);
    useConfirmStore().confirm();
    await removal;
    routing.confirm();
  });
  expect(names()).toEqual(['甲.docx', '丙.docx']);
  // The cancelled round releases both new sources. In the second round only 乙.docx goes, because
  // 丙.docx has joined the review and still needs its source.
  expect(page.calls(RELEASE)).toEqual([{ sourceIds: ['乙.docx', '丙.docx'] }, { sourceIds: ['乙.docx'] }]);
});

test('a spreadsheet stays although the document beside it is taken out, and starts no review by that', async () => {
  const { intake, choose, pick, names, routing } = setUp();
  async function takeOutOf(done: Promise<void>) {
    // Two files were picked but only one is asked about: the spreadsheet has no document type to
    // confirm.
    await expect.poll(() => routing.question?.items).toHaveLength(1);
    const removal = routing.removeBatchDocument(routing.question!.items[0].id);
    useConfirmStore().confirm();
    // Taking out the last item in question also ends the flow that was waiting, without a call of
    // confirm.
    await Promise.all([removal, done]);
  }
  await pick('甲.docx', '台账.csv');
  await takeOutOf(intake.startDesensitizationInline());
  // The start has nothing left to review, so no review begins, yet the spreadsheet is still
  // listed.
  expect([names(), useDocuments().reviewing]).toEqual([['台账.csv'], false]);
  // The same within a running review: the new spreadsheet joins although the document picked with
  // it is taken out.
  useDocuments().reviewing = true;
  choose('乙.docx', '名单.csv');
  await takeOutOf(intake.addDocumentsToReview());
  expect(names()).toEqual(['台账.csv', '名单.csv']);
});

test('what a reopened review holds already is not added again; a namesake of another content only when told to', async () => {
  // The bytes of a source are its id without 旧. 旧甲.docx therefore reads the same as a fresh
  // 甲.docx, while 旧版乙.docx reads 版乙.docx and differs from 乙.docx.
  const { page, intake, choose, names, routing } = setUp({
    'desensitization:read-source': ({ sourceRef: { id, fileName } }) => ({
      success: true,
      fileName,
      data: new TextEncoder().encode(id.replace('旧', '')),
    }),
  });
  const stored = ['旧甲.docx', '旧版乙.docx'].map((id) => {
    // The last six characters are one character and .docx, so the stored documents are named
    // 甲.docx and 乙.docx.
    const name = id.slice(-6);
    // Without a path and with size 0 the item looks like one from a review file, which can be
    // recognised only by name and content.
    return createBatchItem({ name, size: 0, type: '.docx', sourceRef: { id, fileName: name } }, 'docx', id);
  });
  useDocuments().add(stored);
  useDocuments().reviewing = true;

  choose('甲.docx');
  await intake.addDocumentsToReview();
  expect(page.toasts()).toEqual(['所选材料已经在当前审查中']);
  // The content can be compared only after registering, so the copy made for that has to be
  // released again.
  expect(page.calls(RELEASE)).toEqual([{ sourceIds: ['甲.docx'] }]);

  choose('甲.docx', '乙.docx');
  // 甲.docx is dropped without a word because its content is the same, and only 乙.docx is put to
  // the user. The question about types follows only after a yes.
  for (const answer of ['cancel', 'confirm'] as const) {
    const done = intake.addDocumentsToReview();
    await expect
      .poll(() => useConfirmStore().active?.details?.map(({ value }) => value))
      .toEqual(['乙.docx']);
    useConfirmStore()[answer]();
    if (answer === 'confirm') {
      await expect.poll(() => routing.question).not.toBeNull();
      routing.confirm();
    }
    await done;
  }
  // The namesake is added as a document of its own and doesn't take the place of the stored one.
  expect(names()).toEqual(['甲.docx', '乙.docx', '乙.docx']);
});

/** Every file is in the same version, which tells whether one was changed since it was registered. */
const filesInVersion = (version: () => number): BackEnd => ({
  'desensitization:register-source': ({ fileName = '' }) => ({
    success: true,
    sourceRef: { id: `${fileName}${version()}`, fileName },
    sha256: `${version()}`,
  }),
  'desensitization:changed-files': ({ files }) => ({
    changed: files.flatMap(({ path, sha256 }) => (sha256 === `${version()}` ? [] : path)),
  }),
});

test('a file that was changed since it was added takes the place of its old version, when told to', async () => {
  // The handlers read this at each call, so raising it changes all files on the disk at once.
  let version = 1;
  const { page, intake, choose, pick, routing } = setUp({
    ...filesInVersion(() => version),
  });
  const sources = () => useDocuments().batchItems.map(({ file }) => file.sourceRef?.id);
  await pick('甲.md', '乙.md');
  choose('甲.md');
  // The version is still 1, so the file counts as listed and no question comes up.
  await intake.pickFiles('append');
  expect(page.toasts()).toEqual(['所选材料已经在当前审查中']);

  version = 2;
  // A no must leave the old version as it was, so that the same pick can ask again in the second
  // round.
  for (const answer of ['cancel', 'confirm'] as const) {
    const done = intake.pickFiles('append');
    await expect.poll(() => useConfirmStore().active?.title).toBe('文档已有新版本');
    expect(sources()).toEqual(['甲.md1', '乙.md1']);
    useConfirmStore()[answer]();
    await done;
  }
  // The new version stands where the old one stood, not at the end.
  expect(sources()).toEqual(['甲.md2', '乙.md1']);

  version = 3;
  useDocuments().reviewing = true;
  const done = intake.addDocumentsToReview();
  await expect.poll(() => useConfirmStore().active?.title).toBe('文档已有新版本');
  useConfirmStore().confirm();
  await expect.poll(() => routing.question?.items).toHaveLength(1);
  // Within a review there are two questions, and the yes to the first is not enough: the old
  // version stays listed until the types are confirmed too.
  expect(sources()).toEqual(['甲.md2', '乙.md1']);
  routing.confirm();
  await done;
  expect(sources()).toEqual(['甲.md3', '乙.md1']);
  // Each replaced source is released once. The round that was cancelled adds nothing, since the
  // question comes before any registration.
  expect(page.calls(RELEASE)).toEqual([{ sourceIds: ['甲.md1'] }, { sourceIds: ['甲.md2'] }]);

  // At version 3 only 乙.md, still registered as version 1, differs from the disk; 甲.md was renewed
  // just before and must not be named.
  const asked = confirmChangedOriginals(useDocuments().batchItems);
  await expect.poll(() => useConfirmStore().active?.details).toMatchObject([{ value: '乙.md' }]);
  useConfirmStore().cancel();
  expect(await asked).toBe(false);
});

test('what was corrected while it was listed is reviewed in its new version, or not at all', async () => {
  let version = 1;
  const files = filesInVersion(() => version);
  // The override has to follow the spread. It fails only for 乙.md in version 2 and otherwise
  // passes the request on to the handler it replaces.
  const { page, intake, pick, names, routing } = setUp({
    ...files,
    'desensitization:register-source': (request, ...rest) =>
      version === 2 && request.fileName === '乙.md'
        ? { success: false, error: '文件正被占用' }
        : (files['desensitization:register-source'] as (...args: unknown[]) => never)(request, ...rest),
  });
  await pick('甲.md', '乙.md');
  version = 2;
  await intake.startDesensitizationInline();
  // One file that can't be read anew stops the whole start: no question about types, one toast,
  // and both documents still listed.
  expect([routing.question, page.toasts().length, names()]).toEqual([null, 1, ['甲.md', '乙.md']]);
  version = 3;
  // Not awaited, because the start now waits for a confirmation that this test never gives.
  void intake.startDesensitizationInline();
  await expect
    .poll(() => routing.question?.items.map(({ file }) => file.sourceRef?.id))
    .toEqual(['甲.md3', '乙.md3']);
});

test('a file that is dropped on a review joins it; a folder doesn’t take its place', async () => {
  const { page, intake, pick, names, routing } = setUp();
  // The page gets the path of a dropped file from the bridge, so the test has to supply one.
  window.hostBridge!.pathForFile = async ({ name }) => `/案件/${name}`;
  await pick('甲.docx');
  useDocuments().reviewing = true;
  const done = intake.handleFileDrop({ kind: 'files', files: [new File(['x'], '乙.docx')] });
  await expect.poll(() => routing.question?.items).toHaveLength(1);
  routing.confirm();
  await done;
  // This drop ends with a toast and asks nothing, so it can be awaited directly.
  await intake.handleFileDrop({ kind: 'folder', folder: new File([], '案卷') });
  expect([names(), page.toasts().length]).toEqual([['甲.docx', '乙.docx'], 1]);
});

test('a review that was left unsaved leaves its file ready, in its latest version, but not for the next work', async () => {
  let version = 1;
  const { page, intake, pick, names, routing } = setUp({
    ...filesInVersion(() => version),
    'workspace:discard-recovery': () => ({ success: true, data: null }),
  });
  window.hostBridge!.pathForFile = async ({ name }) => `/案件/${name}`;
  const leave = async () => {
    useDocuments().reviewing = true;
    expect(await useLeaving().exitReview()).toBe(true);
  };
  await pick('甲.md');
  await leave();
  // Leaving must not release the source, as the file stays ready for another start.
  expect([names(), useDocuments().reviewing, page.calls(RELEASE)]).toEqual([['甲.md'], false, []]);

  version = 2;
  void intake.startDesensitizationInline();
  // The start notices that the file has changed and registers it anew without the user picking it
  // again.
  await expect.poll(() => routing.question?.items[0].file.sourceRef?.id).toBe('甲.md2');
  routing.confirm();
  await expect.poll(() => useDocuments().reviewing).toBe(true);

  await leave();
  // What is left over from a finished review gives way to the next files instead of being joined
  // by them.
  await intake.handleFileDrop({ kind: 'files', files: [new File(['x'], '乙.md')] });
  expect(names()).toEqual(['乙.md']);
});

test('a dropped review file opens in place of the list, and is never imported beside documents', async () => {
  const { page, intake, pick, names } = setUp({
    'workspace:open': () => ({ success: false, error: { code: 'ENOENT', message: '' } }) as never,
    'workspace:list-recent': () => ({ success: true, data: [] }),
  });
  window.hostBridge!.pathForFile = async ({ name }) => `/审查/${name}`;
  await pick('甲.docx');
  const drop = (...files: string[]) =>
    intake.handleFileDrop({ kind: 'files', files: files.map((name) => new File(['x'], name)) });
  // A review file mixed with documents is refused as a whole: one toast, nothing opened and 乙.docx
  // not imported either. The capitals check that the extension is recognised in any case.
  await drop('乙.docx', '借款.QAV');
  expect([page.toasts().length, page.calls('workspace:open')]).toEqual([1, []]);
  await drop('借款.QAV');
  expect(page.calls('workspace:open')).toEqual([{ filePath: '/审查/借款.QAV' }]);
  // Opening fails here with ENOENT, so the list that the review would have replaced must still be
  // there.
  expect(names()).toEqual(['甲.docx']);
});

test('under another document type a document is read again, and keeps what the user has added and deleted', async () => {
  const { page, intake, pick, routing } = setUp();
  await pick('甲.docx');
  const started = intake.startDesensitizationInline();
  await expect.poll(() => routing.question).not.toBeNull();
  routing.confirm();
  await started;
  // Four names of two characters each. Detection reports the first three at 0, 2 and 4, which
  // leaves 赵六 at 6 to 8 for the user to add.
  const originalText = '张三李四王五赵六';
  const matches = ['张三', '李四', '王五'].map((original, at) => {
    const position = { start: 2 * at, end: 2 * at + 2 };
    return { type: 'name_cn', original, masked: '', confidence: 1, position, meta: {} };
  });
  const answer = {
    success: true as const,
    fileName: '',
    ocrImageInfos: [],
    markdownBlockers: [],
    originalText,
  };
  (await page.next(DETECT)).answer({ ...answer, matches });
  const routeChange = useRouteChange();
  await expect.poll(() => routeChange.canBegin).toBe(true);

  const change = async (key: MaterialRouteKey) => {
    routeChange.begin();
    routeChange.chosenKey = key;
    const done = routeChange.confirm();
    // Not each change asks for confirmation, so the helper confirms only when a question is open.
    if (useConfirmStore().active) useConfirmStore().confirm();
    await done;
  };
  const [item] = useDocuments().batchItems;
  useActiveReview().editFindings(item, (draft) => {
    const [first, ...others] = draft.entities;
    const added = {
      ...first,
      id: 'entity-manual-1',
      text: '赵六',
      startOffset: 6,
      endOffset: 8,
      userAdded: true,
    };
    // One finding is deleted and one added by hand, the two kinds of edit that must survive a new
    // reading.
    return { ...draft, entities: [{ ...first, deleted: true }, ...others, added] };
  });
  await change('judgment');
  // The document is a judgment already, so choosing that again starts no second detection.
  expect(page.calls(DETECT)).toHaveLength(1);
  await change('contract');
  const again = await page.next(DETECT);
  expect(again.request.overrideDocType).toBe('contract');
  // No further change can begin while the document is being read again.
  expect(routeChange.canBegin).toBe(false);
  again.answer({ ...answer, matches: matches.slice(0, 2) });
  await expect.poll(() => routeChange.canBegin).toBe(true);
  const masked = item.reviewDraft?.entities.filter(isLiveReviewEntity).map(({ text }) => text);
  // The second reading finds only 张三 and 李四. 张三 stays deleted, 王五 is gone because it was not found
  // again, and 赵六 is kept as the user's own.
  expect(masked?.sort()).toEqual(['李四', '赵六']);
});

test('of a folder, what is refused or has changed since the scan stays on record as skipped', async () => {
  const files = ['甲.docx', '变.docx', '图.tiff'].map((name) => ({
    ...fileInfo(name),
    relativePath: `一审/${name}`,
    relativeDirectory: '一审',
    modifiedAt: 1,
  }));
  const counts = { docx: 2, pdf: 0, image: 1, markdown: 0, excel: 0 };
  const summary = {
    sourceRootName: '案件',
    scannedAt: '',
    files,
    skipped: [],
    totalDiscovered: 4,
    supportedBytes: 30,
  };
  const { intake, names, pick } = setUp({
    'desensitization:select-folder': () => ({ canceled: false, sessionId: 'scan', counts, ...summary }),
    'desensitization:validate-folder-source': ({ relativePath }) =>
      relativePath.includes('变') ? { success: false, error: '' } : { success: true },
  });
  const importFolder = async (answer: 'cancel' | 'confirm') => {
    const done = intake.pickFolder();
    // Two of three: the .tiff is refused before the question, while 变.docx still counts because
    // its failure is not known yet.
    await expect.poll(() => useConfirmStore().active?.description).toContain('导入 2 份');
    expect(useConfirmStore().active?.details?.[0]).toMatchObject({ value: '旧.md' });
    useConfirmStore()[answer]();
    await done;
  };
  // What the folder takes the place of goes only with the user's word.
  await pick('旧.md');
  await importFolder('cancel');
  expect(names()).toEqual(['旧.md']);
  await importFolder('confirm');
  expect(names()).toEqual(['甲.docx']);
  // What was refused beforehand comes first, then what failed on import, in the order
  // importScannedFolder joins them.
  expect(useDocuments().folderBatch?.skippedItems.map(({ relativePath }) => relativePath)).toEqual([
    '一审/图.tiff',
    '一审/变.docx',
  ]);
});

test('a black list that can’t be read is named, and only the user goes on without it', async () => {
  const data = { items: [], activeRuleSetId: null };
  // The list answers with success and no active rule set; only unreadableActiveName tells that one
  // was chosen and couldn't be read.
  const { page, intake } = setUp({
    'ruleset:list': () => ({ success: true, data: { ...data, unreadableActiveName: '当事人' } }),
    'ruleset:set-active': () => ({ success: true, data }),
  });
  const enter = async (answer: 'cancel' | 'extra' | 'confirm') => {
    const loaded = intake.loadSettings();
    await expect.poll(() => useConfirmStore().active?.title).toBe('黑白名单“当事人”无法读取');
    useConfirmStore()[answer]();
    return loaded;
  };
  expect(await enter('cancel')).toBe(false);
  // The extra button leads to the dictionary panel, where the user can see to the list, and counts
  // as not going on.
  expect(await enter('extra')).toBe(false);
  expect(usePanels().shown).toBe('dictionary');
  // Neither way of stopping may touch the choice of the active rule set. Only the confirmation
  // below clears it, by setting null.
  expect(page.calls('ruleset:set-active')).toEqual([]);
  expect(await enter('confirm')).toBe(true);
  expect(page.calls('ruleset:set-active')).toEqual([{ id: null }]);
});
