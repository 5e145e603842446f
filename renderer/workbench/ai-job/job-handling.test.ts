/*
 * Plays the back end to a started page and checks what the stores make of it. Jobs arrive as
 * messages on 'ai-collab:open-job'; requests are answered by the handlers given to setUp, or held
 * open until a test takes them with page.next and answers them, which lets it look at the state in
 * between. What counts afterwards is the job in hand, the user's document list, the open question,
 * the toasts and the calls that went out. setUp has to come first in a test, since the page, the
 * stubs and the job handling start there.
 */
import { expect, test, vi } from 'vitest';
import { nextTick } from 'vue';
import { SYSTEM_PROFILE } from '#main/shell/profiles/system-profile.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import type { AiArtifactView, AiCollabJobView } from '#shared/aicollab/job-view.ts';
import type { AiCollabRedactionOptions } from '#shared/aicollab/redaction-options.ts';
import { printOfMasked } from '#shared/aicollab/review-print.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { WorkspaceDocument } from '#shared/workspace/documents.ts';
import type { WorkspaceSnapshotV2 } from '#shared/workspace/snapshot.ts';
import { type BackEnd, startPage } from '#tests/helpers/workbench-page.ts';
import { useEntityScope } from '../detection/entity-scope.ts';
import { useReuse } from '../detection/reuse/reuse.ts';
import { createBatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { usePanels } from '../documents/panels.ts';
import { useSession } from '../documents/session.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { defaultReviewDraft } from '../hosting/default-draft.ts';
import { useIntake } from '../intake/intake.ts';
import { useAiJob } from '../job/ai-job.ts';
import { useOrgExemptions } from '../job/org-exemptions.ts';
import { resolveItemProfile } from '../job/profile-in-force.ts';
import { requestedFile, requestedItemId } from '../job/requested-file.ts';
import { getItemEntities } from '../kinds/item-facts.ts';
import { findJobOfReview } from '../review-file/reopened-review.ts';
import { useAiAuthorisation } from './authorisation.ts';
import { useAiJobHandling } from './job-handling.ts';
import { restartFailedTasks } from './open-task.ts';
import { useAiJobPreparation } from './preparation.ts';
import { useRestoreRounds } from './restore-rounds.ts';

/**
 * setUp has no handler for this channel, so a detection stays open until the test answers it.
 */
const DETECT = 'desensitization:detect-only';
/**
 * The user reviews by default; tests of jobs that export by themselves put executionMode to
 * 'automatic'.
 */
const OPTIONS: AiCollabRedactionOptions = {
  executionMode: 'human_review',
  taskMode: 'ai_process_restore',
  useProfileModeDefault: false,
  documentType: 'judgment',
  maskingMode: 'pseudonym',
  outputFormats: ['original'],
  unifiedPseudonyms: false,
  batchResultMode: 'individual',
};

/**
 * Covers the whole of a six-character text, from 0 to 6, so a document with this text has nothing
 * else to mask.
 */
const POLICE = {
  ...{ type: 'org_name', original: '北京市公安局', masked: '***', confidence: 1, meta: {} },
  position: { start: 0, end: 6 },
} as PIIMatch;

/**
 * Without a status in `more` the job is one that still asks for the user's yes. `more` is spread
 * last and wins over the defaults.
 */
const viewOf = (jobId: string, more: Partial<AiCollabJobView>): AiCollabJobView => ({
  schemaVersion: 1,
  jobId,
  purpose: 'general_analysis',
  workflow: 'secure_review',
  scope: 'single',
  status: 'waiting_for_session_authorization',
  callerDisplayName: '千问办公',
  origin: 'qwenwork',
  createdAt: '',
  updatedAt: '',
  message: '',
  redactionOptions: OPTIONS,
  ...more,
});

/**
 * A job past the user's yes, waiting for its documents to be reviewed. The count follows from the
 * paths, and `more` can still change the status or add the documents of a batch.
 */
const inReview = (jobId: string, paths: string[], more: Partial<AiCollabJobView> = {}) =>
  viewOf(jobId, {
    status: 'waiting_for_human_review',
    sourceRequest: { kind: 'file', count: paths.length, paths, autoEnterReview: true },
    authorization: { autoEnterReview: true } as AiCollabJobView['authorization'],
    ...more,
  });

/**
 * An undefined roundId takes the default as well, so a caller can pass it to reach the status. The
 * tests see the round as panel key 'a:mvr_0001', made of the job and the round.
 */
const inRestore = (jobId: string, roundId = 'mvr_0001', status: AiCollabJobView['status'] = 'restoring') =>
  viewOf(jobId, {
    status,
    pendingRestore: { roundId, suggestedName: '', validation: {} as never },
  });

/**
 * Each path becomes a job of its own, numbered from zero: documentsOf('b', '/甲.docx', '/失.docx')
 * gives b-0 and b-1.
 */
const documentsOf = (jobId: string, ...paths: string[]) =>
  paths.map((path, index) => inReview(`${jobId}-${index}`, [path]));

/**
 * The handlers of a test are spread last and replace the ones here. A source gets its file name as
 * id, which is why later checks compare names, and a file name beginning with 失 can't be
 * registered.
 */
function setUp(backEnd: BackEnd = {}) {
  const page = startPage({
    'desensitization:register-source': ({ fileName = '' }) =>
      fileName.startsWith('失')
        ? { success: false, error: '' }
        : { success: true, sourceRef: { id: fileName, fileName } },
    'desensitization:detect-route-only': () => ({ success: true }),
    'ai-collab:fail': () => ({ success: false }),
    'workspace:list-recent': () => ({ success: true, data: [] }),
    'ai-collab:open-task': ({ jobId }) => ({
      success: true,
      job: viewOf(jobId, { takenPseudonyms: ['【张某】'] }),
    }),
    ...backEnd,
  });
  // The callback is dropped, so work put off until the page is idle doesn't start in the middle of
  // a test.
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('cancelIdleCallback', () => {});
  // Used for its effects, so the result isn't kept. It comes after the page and the stubs, which
  // have to be in place when it starts.
  useAiJobHandling();
  return { page, aiJob: useAiJob(), documents: useDocuments() };
}

/** The user has just said yes to it. */
function agreeTo({ page }: Pick<ReturnType<typeof setUp>, 'page'>, job: AiCollabJobView): void {
  // The question has to come first. A job that turns up already in review counts as agreed to
  // earlier, and then it may not interrupt the user with a question about work in hand.
  page.send('ai-collab:open-job', viewOf(job.jobId, {}));
  page.send('ai-collab:open-job', job);
}

/**
 * Stands for what the user has listed without any job. The returned items are the ones in the
 * list, so a test can give them a draft or a path afterwards.
 */
function listOwn(...names: string[]) {
  const entry = (name: string) => ({ name, size: 1, type: '.md', sourceRef: { id: name, fileName: name } });
  return useDocuments().add(names.map((name) => createBatchItem(entry(name), 'markdown')));
}

test('a job announced again and again is prepared once, under its own settings and not the user’s', async () => {
  const profile = { ...SYSTEM_PROFILE, id: 'p', name: '涉外' };
  const { page, aiJob, documents } = setUp({
    'profile:list': () => ({
      success: true,
      data: { items: [{ id: 'p', name: ' 涉外A ' } as never], preferences: {} as never },
    }),
    'profile:get': ({ id }) => ({ success: true, data: { ...profile, id } }),
  });
  // The listed name is ' 涉外A ' and the assistant writes '涉外a ': spaces at the ends and case don't
  // count when the profile is looked for.
  const advanced = { profile: '涉外a ', entityTypes: ['phone' as const] };
  const job = inReview('a', ['C:\\案件\\甲.docx'], { redactionOptions: { ...OPTIONS, advanced } });
  // The back end repeats itself whenever something changes, so one registration and one toast are
  // expected below for three announcements.
  for (let times = 0; times < 3; times++) page.send('ai-collab:open-job', job);

  // When the detection is asked for, the document is registered and listed, and the settings of
  // the job have been applied to it.
  const { request } = await page.next(DETECT);
  expect(request).toMatchObject({ sourceRef: { id: '甲.docx' }, overrideDocType: 'judgment' });
  // In this conversation it stands for somebody else.
  expect(documents.batchItems[0].issuedPseudonyms.map(([, token]) => token)).toEqual(['【张某】']);
  expect(request.enabledRules).toEqual(['phone']);
  expect(page.calls('desensitization:register-source')).toEqual([
    { fileName: '甲.docx', filePath: 'C:\\案件\\甲.docx', fileBuffer: undefined },
  ]);
  expect(page.toasts()).toEqual(['已从 千问办公 的协作请求导入文档：甲.docx']);
  expect([documents.reviewing, documents.isBatch, aiJob.reviewExportLabel]).toEqual([
    true,
    true,
    '完成人工复核',
  ]);
  // The profile was found under the loosely written name and is in force for this document.
  expect(resolveItemProfile(documents.batchItems[0])?.id).toBe('p');

  // The end of the job empties the hand and turns the button back into a plain export, but the
  // document keeps the settings it was recognised with.
  page.send('ai-collab:open-job', { ...job, status: 'completed' });
  const [item] = documents.batchItems;
  const scope = useEntityScope();
  // It is still on screen, and leaves as it was reviewed.
  expect([resolveItemProfile(item)?.id, scope.typeIdsFor(item)]).toEqual(['p', ['phone']]);
  // The type is added for this document: ['phone'] becomes ['phone', 'email'], while the user's
  // general selection isn't marked as changed.
  scope.enableFor(item, ['email']);
  expect([scope.typeIdsFor(item), scope.selectionOverridden]).toEqual([['phone', 'email'], false]);
  expect([aiJob.aiCollabJob, aiJob.reviewExportLabel]).toEqual([null, '导出']);
});

// Three cases. With another document listed, no earlier correction goes along. With the same
// document in an automatic job, forceDetect goes along but forceSkip doesn't, so 李小明 stays masked.
// In human review the request is the same, yet the name is freed afterwards, because somebody
// looks at the result.
test.each([
  ['他案.docx', 'automatic', [], ['李小明']],
  ['甲.docx', 'automatic', ['forceDetect'], ['李小明']],
  ['甲.docx', 'human_review', ['forceDetect'], []],
] as const)(
  'a review that the user takes over for %s frees nothing that nobody looks at (%s)',
  async (listed, executionMode, kinds, masked) => {
    const { page, documents } = setUp();
    const file = { name: listed, path: listed, size: 1, type: '.docx' };
    documents.add([createBatchItem({ ...file, sourceRef: { id: listed, fileName: listed } }, 'docx')]);
    // One correction of each kind: 李小明 is to be left readable, 张建国 is to be masked. The difference
    // matters because leaving a name readable is what a person has to see.
    const corrections = (['forceSkip', 'forceDetect'] as const).map((kind) => ({
      ...{ id: kind, kind, entityType: 'name_cn', origin: 'imported', enabled: true },
      ...{ pattern: kind === 'forceSkip' ? '李小明' : '张建国', sourceDecisionIds: [] },
    }));
    const reuse = useReuse();
    reuse.record = { corrections, pseudonyms: { entries: [] }, conflicts: [] } as never;
    reuse.reuseCorrections = true;

    const redactionOptions = { ...OPTIONS, executionMode };
    agreeTo({ page }, inReview('a', ['甲.docx'], { redactionOptions }));
    // Taking over a list that holds the wanted document needs no question. Any other list is asked
    // about first and is still complete while the question is open.
    if (listed !== '甲.docx') {
      // What he has listed for himself isn't taken from him.
      await expect.poll(() => useConfirmStore().active?.details).toEqual([{ label: '文档', value: listed }]);
      expect(documents.batchItems.map(({ file }) => file.name)).toEqual([listed]);
      useConfirmStore().confirm();
    }
    const { request, answer } = await page.next(DETECT);
    // forceSkip is absent in all three cases, so the detection reports such a name even where the
    // review frees it later.
    expect(request.workspaceCorrections?.map(({ kind }) => kind)).toEqual(kinds);
    const position = { start: 0, end: 3 };
    const match = { type: 'name_cn', original: '李小明', masked: '*', confidence: 1, position, meta: {} };
    const read = { fileName: '', originalText: '李小明', ocrImageInfos: [], markdownBlockers: [] };
    // The back end finds the name that forceSkip is about, so the entities at the end show whether
    // that correction was applied.
    answer({ success: true, ...read, matches: [match] });
    const [item] = documents.batchItems;
    await expect.poll(() => item.detectStatus).toBe('ready');
    // The list is empty in the human review alone, where the user's earlier decision is applied on
    // this side after the detection.
    expect(getItemEntities(item).map(({ text }) => text)).toEqual(masked);
  },
);

// Two ways to fail: a rule set that doesn't exist, and a file that can't be registered. In both
// the back end has to be told, or the assistant would go on waiting.
test('what the assistant asked for in vain ends its wait, and leaves the user’s list as it was', async () => {
  const { page, aiJob, documents } = setUp();
  listOwn('自己的.md');
  // The name is quoted in the toast just as the assistant wrote it, with its space at the end.
  agreeTo({ page }, inReview('a', ['/甲.docx'], { redactionOptions: { ...OPTIONS, ruleSet: '无 ' } }));
  await expect
    .poll(() => page.calls('ai-collab:fail'))
    .toEqual([{ jobId: 'a', failureCode: 'SETTINGS_NOT_AVAILABLE' }]);
  expect(page.toasts()).toEqual(['未找到黑白名单规则“无 ”']);

  const paths = ['/甲.docx', '/失.docx'];
  // The second file can't be registered, and that is enough to fail the whole job, its readable
  // document included.
  agreeTo({ page }, inReview('b', paths, { documents: documentsOf('b', ...paths) }));
  // The user's own document is in the list, so it is moved out after a yes. That makes it possible
  // to check below that it is put back.
  await expect.poll(() => useConfirmStore().active?.confirmText).toBe('移出并继续');
  useConfirmStore().confirm();
  // Four in all: one from job a above, then b-0, b-1 and b itself. The documents are reported
  // before the job they belong to.
  await expect.poll(() => page.calls('ai-collab:fail')).toHaveLength(4);
  expect(page.calls('ai-collab:fail').slice(1)).toEqual(
    ['b-0', 'b-1', 'b'].map((jobId) => ({ jobId, failureCode: 'IMPORT_FAILED' })),
  );
  expect(aiJob.aiCollabAttachError).toBe('未能把文档接入 AI 协作任务');
  // 甲.docx had been registered before the other file failed, so its source is given back. The
  // failed file has none to give back.
  expect(page.calls('desensitization:release-sources')).toEqual([{ sourceIds: ['甲.docx'] }]);
  // The document that was moved out for the job is in the list again.
  expect(documents.batchItems.map(({ file }) => file.name)).toEqual(['自己的.md']);
});

test('what the user reviews beside a delivered job is never handed over with it', async () => {
  const { page, aiJob, documents } = setUp();
  listOwn('自己的.md');
  documents.reviewing = true;
  const automatic = { ...OPTIONS, executionMode: 'automatic' as const };
  // The job brings no paths, so the list stays the user's own although a job is in hand and a
  // review is open.
  page.send('ai-collab:open-job', inReview('a', [], { redactionOptions: automatic }));
  expect([aiJob.aiHandOffPending, aiJob.reviewExportLabel]).toEqual([false, '导出']);
  page.send('ai-collab:open-job', viewOf('a', { status: 'analyzing_by_ai', redactionOptions: automatic }));
  expect([aiJob.aiRedeliverAvailable, aiJob.aiHandOffPending]).toEqual([false, false]);
  // This id is what ties the reviewed documents to the job. With it the same state turns into a
  // pending hand-over, and the button offers to deliver again.
  documents.aiJobId = 'a';
  expect([aiJob.aiHandOffPending, aiJob.reviewExportLabel]).toEqual([true, '重新交付给 千问办公']);
  // Who has reviewed it himself can correct it as well.
  page.send('ai-collab:open-job', viewOf('a', { status: 'sanitized_artifact_ready' }));
  expect([aiJob.aiHandOffPending, aiJob.reviewExportLabel]).toEqual([true, '重新交付给 千问办公']);
});

// The second case has the id of a job that isn't announced here. Such a review is treated like the
// user's own and is given up no more easily.
test.each([
  ['of his own', null],
  ['for a job that was called off', 'earlier'],
])('a review with unsaved work %s makes room only when the user agrees', async (_, aiJobId) => {
  const { page, documents } = setUp();
  documents.aiJobId = aiJobId;
  // The draft is what makes this unsaved work; a mere list would be moved out with a simpler
  // question.
  listOwn('自己的.md')[0].reviewDraft = { entities: [], pseudonymEntries: [] } as never;
  documents.folderBatch = { scanSessionId: '', sourceRootName: '', scannedAt: '', skippedItems: [] };
  documents.reviewing = true;
  // Sent without the question before it, unlike in agreeTo, so the job counts as agreed to in an
  // earlier run.
  const announce = () => page.send('ai-collab:open-job', inReview('a', ['/甲.docx']));
  const isAsked = () => useConfirmStore().active?.extraText;
  // Agreed to before this start, so nothing may come between the user and the work in hand.
  announce();
  // The second announcement brings neither a second toast nor a question.
  announce();
  expect([useAiJobPreparation().isRunning, page.toasts()]).toEqual([
    false,
    ['千问办公 会继续等待，完成当前审查后请点击“打开任务”'],
  ]);
  // Here the user asks for the task himself, so a question may come. The call isn't awaited, as it
  // goes on until the question is answered below.
  void useAiJobPreparation().prepareAgain();
  await expect.poll(isAsked).toBe('不保存并退出');
  // Turning the question down keeps the review and leaves the job unfailed: the assistant goes on
  // waiting, and the task can be opened later.
  useConfirmStore().cancel();
  await expect.poll(() => useAiJobPreparation().isRunning).toBe(false);
  expect(documents.batchItems.map(({ file }) => file.name)).toEqual(['自己的.md']);
  expect(page.calls('ai-collab:fail')).toEqual([]);

  // The refusal isn't remembered, so a further try asks the same question again.
  void useAiJobPreparation().prepareAgain();
  await expect.poll(isAsked).toBe('不保存并退出');
});

// Both cases meet the same condition in isUnmasked: as many readable entities as there are
// entities, 0 of 0 in the first and 1 of 1 in the second.
test.each([
  ['nothing was found', []],
  ['all that was found stays readable', [POLICE]],
])('a document in which %s leaves by itself only when the user agrees', async (_, matches) => {
  // The report of the numbers fails here, and the question to the user has to come all the same.
  const { page, aiJob } = setUp({
    'ocr:daemon-status': () => ({ state: 'ready' }) as never,
    'ai-collab:report-statistics': () => ({ success: false, error: '' }),
  });
  const redactionOptions = { ...OPTIONS, executionMode: 'automatic' as const };
  page.send('ai-collab:open-job', inReview('a', ['/甲.docx'], { redactionOptions }));
  const detection = await page.next(DETECT);
  // Switched while the detection is still open, so the exemption is in force by the time the
  // automation compares the entities.
  useOrgExemptions().toggleOrgCategory({ category: 'judicial', exempted: true });
  detection.answer({
    success: true,
    fileName: '',
    originalText: '北京市公安局',
    matches,
    ocrImageInfos: [],
    markdownBlockers: [],
  });
  await expect.poll(() => useConfirmStore().active?.details).toEqual([{ label: '文档', value: '甲.docx' }]);
  // After a no the job is entered among the automated ones without having been exported, which
  // keeps the automation from trying it again.
  useConfirmStore().cancel();
  await expect.poll(() => aiJob.isReviewUnseen).toBe(false);
  // Nothing was prepared for export, and the hand-over is still open: it now waits for the user's
  // review.
  expect([page.calls('ai-collab:prepare-export'), aiJob.aiHandOffPending]).toEqual([[], true]);
});

test('an automatic job is exported when its last document is recognised, and once', async () => {
  // The report handler reads `job`, which is declared further down. That works because it runs
  // once the statistics are sent, long after the declaration.
  const { page, aiJob } = setUp({
    'ocr:daemon-status': () => ({ state: 'ready' }) as never,
    'ai-collab:report-statistics': ({ statistics }) => ({
      success: true,
      job: { ...job, statistics: statistics as AiCollabJobView['statistics'] },
    }),
  });
  const paths = ['/甲.docx', '/乙.docx'];
  const redactionOptions = { ...OPTIONS, executionMode: 'automatic' as const };
  // A batch in which each document has a job of its own, a-0 and a-1, so that one of them can fail
  // alone.
  const job = inReview('a', paths, {
    scope: 'batch',
    redactionOptions,
    documents: documentsOf('a', ...paths),
  });
  page.send('ai-collab:open-job', job);
  // The failure of the first document doesn't hold up the second. As it never becomes 'ready',
  // isUnmasked passes over it, and no question about unmasked documents comes.
  (await page.next(DETECT)).answer({ success: false, error: '' });
  const second = await page.next(DETECT);
  // One document is still being recognised, so the automation hasn't started: no numbers have been
  // reported and the review isn't shown yet.
  expect([aiJob.isReviewUnseen, page.calls('ai-collab:report-statistics')]).toEqual([true, []]);
  const text = '原告张建国';
  // A confidence of 0.5 is counted as low in the statistics below. The name takes the places from
  // 2 to 5 in the five-character text.
  const match = { type: 'name_cn', original: '张建国', masked: '*', confidence: 0.5, meta: {} };
  second.answer({
    success: true,
    fileName: '',
    originalText: text,
    matches: [{ ...match, position: { start: 2, end: 5 } }],
    ocrImageInfos: [],
    markdownBlockers: [],
  });
  // The failed document isn't counted, so there is one. It is still called 文档2.docx, after its
  // place in the job, and its real name isn't passed on.
  await expect
    .poll(() => page.calls('ai-collab:report-statistics')[0]?.statistics)
    .toMatchObject({
      entityCount: 1,
      lowConfidenceCount: 1,
      documentCount: 1,
      humanReviewed: false,
      perDocument: [{ safeDisplayName: '文档2.docx' }],
    });
  // The export has taken over: it begins with the document that failed.
  await expect.poll(() => page.calls('ai-collab:fail')[0]).toMatchObject({ jobId: 'a-0' });
  expect(page.toasts()).toContain(
    '识别完成：1 处实体，其中 1 处低置信。自动识别可能漏报或误报，建议人工复核。',
  );
  // It could not be handed over, so the user gets to see it.
  await expect.poll(() => aiJob.isReviewUnseen).toBe(false);
  // The id was entered before the export began, so the failed attempt isn't repeated by itself and
  // the button leaves the hand-over to the user.
  expect(aiJob.reviewExportLabel).toBe('完成复核，交给 千问办公');
});

// Follows three questions at once: a is in hand, b is withdrawn while it waits, and c gets its
// turn when a has been turned down.
test('a second job waits for the answer to the first, and stays when the first is turned down', async () => {
  const { page, aiJob } = setUp();
  const authorisation = useAiAuthorisation();
  page.send('ai-collab:open-job', viewOf('a', {}));
  // A permission given for a. It must be gone when c is shown, or a yes to one job would count for
  // another.
  authorisation.allowSanitizedOutputOverride = true;
  page.send('ai-collab:open-job', viewOf('b', {}));
  page.send('ai-collab:open-job', viewOf('c', {}));
  // A waiting job that is called off drops out of the queue and leaves the one in hand alone.
  page.send('ai-collab:open-job', viewOf('b', { status: 'cancelled_by_user' }));
  expect(aiJob.aiCollabJob?.jobId).toBe('a');

  // Kept as a promise, since it can't settle before the request is answered on the next line.
  const failing = authorisation.authorizeAiCollabJob();
  // The answer has no error text, so the general message is shown.
  (await page.next('ai-collab:authorize')).answer({ success: false });
  // Has to be over before the rejection: while a call is busy, whileBusy returns at once and
  // nothing would be cancelled.
  await failing;
  expect(authorisation.aiCollabError).toBe('本地授权失败');

  const rejecting = authorisation.rejectAiCollabJob();
  const { answer } = await page.next('ai-collab:cancel');
  // The announcement overtakes the answer to the request. The job may have left the hand by then,
  // and letting go of it a second time mustn't cost c its turn.
  page.send('ai-collab:open-job', viewOf('a', { status: 'cancelled_by_user' }));
  answer({ success: true, job: viewOf('a', { status: 'cancelled_by_user' }) });
  await rejecting;
  await expect.poll(() => aiJob.aiCollabJob?.jobId).toBe('c');
  expect([authorisation.allowSanitizedOutputOverride, authorisation.aiCollabError]).toEqual([false, '']);
  // a was neither delivered nor being restored, so the toast speaks of a rejection and not of a
  // cancellation.
  expect(page.toasts()).toEqual(['已拒绝本次 千问办公 协作，未交付文档']);
});

// Each document has one earlier copy. 甲 and 乙 were corrected since their delivery and 丙 wasn't, so
// the user hears of the first two.
test('who calls off a job after a correction is told of the copies from before it, and of no others', async () => {
  const paths = ['/甲.md', '/乙.md', '/丙.md'];
  // The print tells what was masked in the delivered copy. It is empty for the first two and holds
  // the police name for the third. The second document has been answered already, so its status
  // isn't a cancelled one.
  const copies = documentsOf('a', ...paths).map((document, index) => ({
    ...document,
    status: index === 1 ? ('round_completed' as const) : ('cancelled_by_user' as const),
    sanitizedArtifact: {} as AiArtifactView,
    reviewPrint: printOfMasked(index === 2 ? [POLICE.original] : []),
    formerCopies: [{ path: `/脱敏${paths[index]}`, fate: 'kept' as const }],
  }));
  const { page, documents } = setUp({
    'ai-collab:cancel': () => ({
      success: true,
      job: viewOf('a', { status: 'cancelled_by_user', documents: copies }),
    }),
    'ai-collab:withdraw-copies': () => ({ success: true, job: copies[1] }),
  });
  // The items are built from the requested paths, so each can be matched with its document in the
  // job.
  documents.add(paths.map((path) => createBatchItem(requestedFile(path), 'markdown')));
  documents.aiJobId = 'a';
  documents.reviewing = true;
  page.send('ai-collab:open-job', viewOf('a', { status: 'analyzing_by_ai', documents: copies }));
  // The same finding goes into all three. Against the prints it is new in 甲 and 乙, and already
  // masked in 丙.
  for (const item of documents.batchItems) useActiveReview().takeFindings(item, [POLICE], { isFinal: true });
  // Settles without waiting for the user to close the notice about the copies, because
  // rejectAiCollabJob doesn't await it. That is why the notice is polled for.
  await useAiAuthorisation().rejectAiCollabJob();
  await expect
    .poll(() => useConfirmStore().active?.details?.map(({ value }) => value))
    .toEqual(['/脱敏/甲.md', '/脱敏/乙.md']);
  // The assistant could go on with the one that it has answered.
  expect(page.calls('ai-collab:withdraw-copies')).toEqual([{ jobId: 'a-1' }]);
});

test('a yes to going on with an earlier job settles the question, and brings that job', async () => {
  const { page, aiJob } = setUp();
  page.send('ai-collab:open-job', viewOf('question', {}));
  const authorising = useAiAuthorisation().authorizeAiCollabJob();
  const earlier = viewOf('a', { status: 'sanitized_artifact_ready' });
  // The answer names job 'a' where 'question' was asked about. The differing id makes the
  // authorisation let go of the question before it takes up the earlier job.
  (await page.next('ai-collab:authorize')).answer({ success: true, job: earlier });
  await authorising;
  expect(aiJob.aiCollabJob).toEqual(earlier);
});

// The user picks the files here, so the paths travel the other way, from the list to the back end.
test('a job without documents gets those that the user hands over, and no others', async () => {
  const { page } = setUp();
  // The status alone opens the task, before there is any document.
  page.send('ai-collab:open-job', viewOf('a', { status: 'waiting_for_user_file_selection' }));
  expect(useDocuments().taskEntered).toBe(true);
  useDocuments().add([
    createBatchItem({ name: '甲.docx', path: '/甲.docx', size: 1, type: '.docx' }, 'docx'),
  ]);
  // Not awaited, because it waits for the answer that is given below.
  void useAiJobPreparation().handOverPickedFiles();
  const { request, answer } = await page.next('ai-collab:attach-sources');
  expect(request).toEqual({ jobId: 'a', sourcePaths: ['/甲.docx'] });
  // The job comes back with its paths and in review, so the detection follows without another
  // announcement.
  answer({ success: true, job: inReview('a', ['/甲.docx']) });
  await page.next(DETECT);
});

// Takes two rounds through their endings: a is confirmed at the second attempt, b is given up and
// then resumed. The user's own review has to survive it all.
test('rounds are restored one at a time, a failed confirmation is repeated, and the own review stays', async () => {
  const { page, aiJob, documents } = setUp();
  const rounds = useRestoreRounds();
  const done = { jobId: 'a', roundId: 'mvr_0001', replacementCount: 2, residualTokenCount: 0 } as const;
  listOwn('自己的.md');
  documents.reviewing = true;
  page.send('ai-collab:open-job', inRestore('a'));
  // One panel is open at a time, so b is put off until the round of a is confirmed.
  page.send('ai-collab:open-job', inRestore('b', undefined));
  expect(aiJob.deferredJobs.map(({ jobId }) => jobId)).toEqual(['b']);
  await expect.poll(() => rounds.panelKey).toBe('a:mvr_0001');

  // The request has to be under way before it can be answered, and the answer given before the
  // result is awaited. Other orders would hang.
  const confirm = async (
    answer: Parameters<Awaited<ReturnType<typeof page.next<'ai-collab:restore-completed'>>>['answer']>[0],
  ) => {
    const confirming = rounds.completeAiRestoreRound(done);
    (await page.next('ai-collab:restore-completed')).answer(answer);
    await confirming;
  };
  // The file exists, but the back end hasn't recorded it. The panel stays on the same round, so
  // that the confirmation can be sent once more.
  await confirm({ success: false });
  expect([rounds.restoreCompletionError, rounds.panelKey]).toEqual([
    '文件已生成，但完成确认未保存。请重试确认。',
    'a:mvr_0001',
  ]);
  // Announced before the repeated confirmation is answered. The round of b may come up after that
  // answer, and the early news mustn't spoil it.
  page.send('ai-collab:open-job', viewOf('a', { status: 'round_completed' }));
  await confirm({ success: true, job: viewOf('a', { status: 'round_completed' }) });
  await expect.poll(() => rounds.panelKey).toBe('b:mvr_0001');

  // The round of b stays until the back end has taken it back.
  const refuse = async (answer: { success: false } | { success: true; job: AiCollabJobView }) => {
    // Closing the panel tells the back end that the round failed. The same order of start, answer
    // and wait applies as in confirm.
    const closing = rounds.closeAiRestorePanel();
    (await page.next('ai-collab:restore-failed')).answer(answer);
    await closing;
  };
  await refuse({ success: false });
  expect(rounds.panelKey).toBe('b:mvr_0001');
  // With the round taken back the panel closes. The job stays in hand as 'restore_failed', which
  // is the way to resume it.
  await refuse({ success: true, job: inRestore('b', undefined, 'restore_failed') });
  expect([rounds.panelKey, documents.reviewing, aiJob.aiCollabJob?.status]).toEqual([
    null,
    true,
    'restore_failed',
  ]);
  // Another job that has come and gone leaves the way back to it.
  page.send('ai-collab:open-job', viewOf('c', {}));
  // With c called off, b returns to the hand although nobody announces it again.
  page.send('ai-collab:open-job', viewOf('c', { status: 'cancelled_by_user' }));
  await expect.poll(() => aiJob.aiCollabJob?.jobId).toBe('b');

  // Resuming brings back the same round, and b is no longer among the unfinished ones.
  const goingOn = rounds.goOnWithRestore();
  (await page.next('ai-collab:resume-local-restore')).answer({ success: true, job: inRestore('b') });
  await goingOn;
  expect([rounds.panelKey, rounds.unfinished]).toEqual(['b:mvr_0001', []]);
});

// The restore is fetched from the back end at the start and not announced. After the cancellation
// the test sends no message either, so the page has to forget it by itself.
test('a restore of an earlier run that the user calls off is gone, though nobody announces the end of a single document', async () => {
  const left = inRestore('b-0', undefined, 'restore_failed');
  const { aiJob } = setUp({
    'ai-collab:list-unfinished-restores': () => [left],
    'ai-collab:cancel': () => ({ success: true, job: { ...left, status: 'cancelled_by_user' } }),
  });
  await expect.poll(() => aiJob.aiCollabJob?.jobId).toBe('b-0');
  // Besides letting go of the job this forgets its round. Otherwise the list of unfinished
  // restores would bring b-0 up again.
  await useAiAuthorisation().rejectAiCollabJob();
  // Gives watchers the chance to put the job back in hand, which the check after it would notice.
  await nextTick();
  expect([aiJob.aiCollabJob, useRestoreRounds().unfinished]).toEqual([null, []]);
});

// Job a owns the reviewed documents, so it is the one to fall back on whenever another job is
// through, for as long as it isn't completed itself.
test('the job whose documents are reviewed comes back after every other one that had its turn', async () => {
  // The review can't be saved for recovery, which keeps it on screen when a restore ends.
  const { page, aiJob, documents } = setUp({
    'workspace:save-recovery': () => ({ success: false, error: { code: 'ENOSPC', message: '' } }),
  });
  const rounds = useRestoreRounds();
  listOwn('甲.md');
  documents.aiJobId = 'a';
  documents.reviewing = true;
  const redactionOptions = { ...OPTIONS, executionMode: 'automatic' as const };
  const announce = (jobId: string, status: AiCollabJobView['status']) =>
    page.send('ai-collab:open-job', viewOf(jobId, { status, redactionOptions }));
  const inHand = () => [aiJob.aiCollabJob?.jobId, aiJob.reviewExportLabel];
  announce('a', 'analyzing_by_ai');

  // A restore of a single document takes the place of the job under review, whose documents stay
  // open behind it.
  page.send('ai-collab:open-job', inRestore('a-0'));
  await expect.poll(() => rounds.panelKey).toBe('a-0:mvr_0001');
  const round = { jobId: 'a-0', roundId: 'mvr_0001', replacementCount: 1, residualTokenCount: 0 } as const;
  const confirming = rounds.completeAiRestoreRound(round);
  const job = viewOf('a-0', { status: 'round_completed' });
  (await page.next('ai-collab:restore-completed')).answer({ success: true, job });
  await confirming;
  // With the round confirmed the hand goes back to a, and the button offers to deliver again.
  expect([...inHand(), documents.reviewing]).toEqual(['a', '重新交付给 千问办公', true]);

  // Needs nothing from the user, so it doesn't displace a. The question two lines below does.
  announce('b', 'analyzing_by_ai');
  expect(inHand()).toEqual(['a', '重新交付给 千问办公']);
  announce('b', 'waiting_for_session_authorization');
  expect(inHand()[0]).toBe('b');
  announce('b', 'cancelled_by_user');
  expect(inHand()).toEqual(['a', '重新交付给 千问办公']);
  announce('b', 'waiting_for_session_authorization');
  // a ends while b is in hand. When b goes too, there is nothing to come back to, and the button
  // is a plain export.
  announce('a', 'completed');
  announce('b', 'cancelled_by_user');
  expect(inHand()).toEqual([undefined, '导出']);
});

// The review is closed after the result just when both hold: the user has done nothing new in it,
// and it could be saved.
test.each([
  ['ends its review', false, true, false],
  ['leaves its review to the user who is at it', true, true, true],
  ['leaves its review while that is saved nowhere', false, false, true],
])('the result of a job %s', async (_, isAttended, isSaved, stays) => {
  const { page, documents } = setUp({
    'workspace:save-recovery': () =>
      (isSaved ? { success: true, data: {} } : { success: false, error: { code: 'ENOSPC' } }) as never,
  });
  const rounds = useRestoreRounds();
  const [item] = listOwn('甲.md');
  // A draft exists in all three cases; whether somebody is at work on it is told by hasNewWork
  // below.
  item.reviewDraft = defaultReviewDraft(item);
  documents.aiJobId = 'a';
  documents.reviewing = true;
  documents.hasNewWork = isAttended;
  page.send('ai-collab:open-job', inRestore('a'));
  await expect.poll(() => rounds.panelKey).toBe('a:mvr_0001');
  // One pseudonym couldn't be replaced, in line with the residual count of 1. The notice has to
  // reach the user whether or not the review closes.
  const notice = '未还原：【姓名009】。';
  const round = {
    jobId: 'a',
    roundId: 'mvr_0001',
    replacementCount: 1,
    residualTokenCount: 1,
    notice,
  } as const;
  const confirming = rounds.completeAiRestoreRound(round);
  const job = viewOf('a', { status: 'round_completed' });
  (await page.next('ai-collab:restore-completed')).answer({ success: true, job });
  await confirming;
  // Number(stays) is the expected length of the list: 1 when the review stays, 0 when it is closed
  // with its document.
  expect([documents.reviewing, documents.batchItems.length]).toEqual([stays, Number(stays)]);
  // The toast waits for the user, since it names what he has to put right by hand in the result.
  expect(useToastStore().items).toContainEqual(
    expect.objectContaining({ title: '部分假名未还原', description: notice, waitsForUser: true }),
  );
});

test('whoever leaves the review can take it up again, as the assistant still waits', async () => {
  const { page, documents } = setUp();
  const job = inReview('a', ['/甲.docx']);
  page.send('ai-collab:open-job', job);
  (await page.next(DETECT)).answer({ success: false, error: '' });
  // Leaving empties the list, but the job isn't failed or cancelled by it.
  await useSession().resetToHome();
  // The same news again doesn't reopen what the user has just left; his own request below does.
  page.send('ai-collab:open-job', job);
  expect(documents.batchItems).toEqual([]);
  void useAiJobPreparation().prepareAgain();
  await page.next(DETECT);
  expect(documents.aiJobId).toBe('a');
});

test('a job whose review the user has saved is gone on with there, and never leaves by itself again', async () => {
  const error = { code: 'QAV_DAMAGED', message: '审查文件已损坏' };
  const saved = { displayName: '', lastOpenedAt: '', documentCount: 1, reusableContentKnown: false };
  // Without an aiJobId the entry is a review that belongs to no job.
  const file = (filePath: string, aiJobId?: string, fileExists = true) => ({
    ...saved,
    filePath,
    aiJobId,
    fileExists,
  });
  // Of the four entries one fits: it has the id of this job, and its file still exists. Opening
  // that one fails, to show what happens then.
  const { page, aiJob } = setUp({
    'workspace:list-recent': () => ({
      success: true,
      data: [
        file('/自己的.qav'),
        // The same document, of which other names stay readable there.
        file('/别的任务.qav', 'b'),
        file('/移走.qav', 'a', false),
        file('/进度.qav', 'a'),
      ],
    }),
    'workspace:open': () => ({ success: false, error }),
  });
  const redactionOptions = { ...OPTIONS, executionMode: 'automatic' as const };
  // Automatic, so without a saved review the job would export by itself after the detection.
  page.send('ai-collab:open-job', inReview('a', ['/甲.docx'], { redactionOptions }));
  // A damaged file doesn't keep the assistant waiting, but the user has to look.
  await page.next(DETECT);
  // One file was tried. A review saved for another job isn't opened even if it is about the same
  // document.
  expect(page.calls('workspace:open')).toEqual([{ filePath: '/进度.qav' }]);
  expect(page.toasts()).toContainEqual(expect.stringContaining('重新补录'));
  // The user has worked on this job before, so it counts as automated already. exportAtOnce would
  // return at once, and the review is shown.
  expect([aiJob.isReviewUnseen, aiJob.automatedAiJobIds.has('a')]).toEqual([false, true]);
});

test('a review that comes back from the disk is the job’s when its documents are, to the byte', async () => {
  const paths = ['/案件/甲.docx', '/案件/乙.docx'];
  const job = inReview('a', paths, { scope: 'batch', documents: documentsOf('a', ...paths) });
  // What 乙.docx holds now. The saved source 乙，已存 reads as the first character of its id, 乙, so '乙'
  // means unchanged and '改' means changed. 甲 is equal on both sides throughout.
  let onDisk = '乙';
  // Three jobs are pending. b wants another file, and c wants the same two as the job looked for,
  // so the paths alone can't tell them apart.
  const { page, aiJob, documents } = setUp({
    'ai-collab:list-pending': () => [inReview('b', ['/别的.docx']), job, inReview('c', paths)],
    'desensitization:read-source': ({ sourceRef: { id, fileName } }) => ({
      success: true,
      fileName,
      data: new TextEncoder().encode(id === '乙.docx' ? onDisk : id[0]),
    }),
  });
  // A requested document has an id made from its path, by which a saved review can be recognised.
  const [first, second] = paths.map(requestedItemId);
  // The user's own item for the very same path has a different id, so it doesn't pass for the
  // requested one.
  const own = createBatchItem({ name: '甲.docx', path: paths[0], size: 9, type: '.docx' }, 'docx').id;
  // The saved sources are set anew each time, because a search that succeeds replaces them.
  const find = (...ids: string[]) => {
    useWorkspaceStore().sourceRefs = {
      [first]: { id: '甲，已存', fileName: '甲.docx' },
      [second]: { id: '乙，已存', fileName: '乙.docx' },
    };
    return findJobOfReview(ids.map((id) => ({ id, detection: {} }) as WorkspaceDocument));
  };
  // Before delivery the documents must be exactly those of the job: one exchanged, one missing and
  // one too many are all refused.
  expect([await find(own, second), await find(first), await find(first, second, own)]).toEqual([
    null,
    null,
    null,
  ]);
  // The ids fit now, but the bytes of the second file differ, so the review was made from another
  // text.
  onDisk = '改';
  expect(await find(first, second)).toBe(null);
  // The sources registered for the comparison are given back when the job doesn't match.
  expect(page.calls('desensitization:release-sources')).toEqual([{ sourceIds: ['甲.docx', '乙.docx'] }]);
  // The three refused searches registered nothing: the calls are those of the fourth alone, each
  // naming the saved source it belongs to.
  const reviewed = page.calls('desensitization:register-source').map((request) => request.reviewed?.id);
  expect(reviewed).toEqual(['甲，已存', '乙，已存']);
  onDisk = '乙';
  // The order of the documents doesn't matter, and the job found is the very object from the
  // pending list.
  expect(await find(second, first)).toBe(job);
  // What leaves has to be masked from the files that were asked for.
  expect(Object.values(useWorkspaceStore().sourceRefs).map(({ id }) => id)).toEqual(['甲.docx', '乙.docx']);

  const reopened = { name: '甲.docx', size: 0, type: '.docx' };
  // Listed in reverse on purpose, so that the check below shows documents being matched by id and
  // not by position.
  documents.add([second, first].map((id) => createBatchItem(reopened, 'docx', id)));
  documents.aiJobId = 'a';
  documents.reviewing = true;
  // The documents are already in the list under this job, so the announcements start no
  // preparation and bring no toast.
  for (let times = 0; times < 2; times++) page.send('ai-collab:open-job', job);
  expect([aiJob.reviewExportLabel, useAiJobPreparation().isRunning, page.toasts()]).toEqual([
    '完成人工复核',
    false,
    [],
  ]);
  expect(documents.batchItems.map((item) => aiJob.findAiJobDocument(item)?.jobId)).toEqual(['a-1', 'a-0']);

  // The assistant has its copies: those can still be corrected, or called off where the original has changed.
  job.status = 'analyzing_by_ai';
  // The pending list returns this same job object, so the new status holds for the searches below
  // too.
  onDisk = '改';
  // An additional document and a changed file would both have been refused before delivery. Now
  // they are accepted, with a notice about the changed file.
  expect(await find(second, own, first)).toBe(job);
  expect(page.toasts()).toEqual([expect.stringContaining('原文件已移走或改动')]);
  // Another conversation waits for the same documents.
  const findSavedFor = (aiJobId: string) => {
    // The snapshot tells which job the review was saved for.
    useWorkspaceStore().replaceSnapshot({ aiJobId } as WorkspaceSnapshotV2);
    return find(second, first);
  };
  // That job is no longer pending. The review isn't passed on to another that happens to want the
  // same files.
  expect(await findSavedFor('called-off')).toBe(null);
  expect(await findSavedFor('a')).toBe(job);
  // The unchanged file is taken from the fresh source. The changed one stays with its saved
  // source, which is what was reviewed.
  expect(Object.values(useWorkspaceStore().sourceRefs).map(({ id }) => id)).toEqual(['甲.docx', '乙，已存']);
  // A finished round can't be corrected any more, so the review belongs to no job.
  job.status = 'round_completed';
  expect(await find(second, first)).toBe(null);
});

test('what failed can be tried again, also when the rest of its batch was delivered', async () => {
  const { page, aiJob } = setUp({
    'ai-collab:restart-preparation': ({ jobId }) => ({ success: true, job: viewOf(`${jobId}-again`, {}) }),
  });
  const failed = (jobId: string) => viewOf(jobId, { status: 'failed' });
  // Two of three documents failed, while the batch as a whole counts as delivered.
  const documents = [failed('a-0'), viewOf('a-1', { status: 'sanitized_artifact_ready' }), failed('a-2')];
  await restartFailedTasks(viewOf('a', { status: 'sanitized_artifact_ready', documents }));
  // Here the batch itself failed, so it is restarted once as a whole, and its failed documents
  // aren't restarted singly.
  await restartFailedTasks({ ...failed('b'), documents });
  expect(page.calls('ai-collab:restart-preparation').map(({ jobId }) => jobId)).toEqual(['a-0', 'a-2', 'b']);
  // Each restart brings a new question. The first is in hand, and the later ones don't push it
  // aside.
  expect(aiJob.aiCollabJob?.jobId).toBe('a-0-again');
});

// The assistant knows the document under a neutral name. Where the result is named after that, the
// user's own name takes its place and the ending stays: 待审查合同_修订稿 becomes 甲_修订稿. A name of the
// assistant's own is kept.
test.each([
  ['待审查合同_修订稿.docx', '甲_修订稿.docx'],
  ['律师意见.docx', '律师意见.docx'],
])('a result called %s comes home as %s', async (suggestedName, name) => {
  const { page, aiJob, documents } = setUp();
  const [item] = listOwn('甲.md');
  // The path lets the item be matched with the one requested by the job.
  item.file = { ...item.file, path: '/甲.md' };
  documents.aiJobId = 'a';
  page.send('ai-collab:open-job', inReview('a', ['/甲.md'], { status: 'building_sanitized_artifact' }));
  // Looked up while the job still names its paths; the announcement of the restore below carries
  // none.
  aiJob.findAiJobDocument(item);
  const pendingRestore = { roundId: 'mvr_0001', suggestedName, validation: {} as never };
  page.send('ai-collab:open-job', viewOf('a', { status: 'restoring', pendingRestore }));
  await expect.poll(() => useRestoreRounds().panelJob?.pendingRestore?.suggestedName).toBe(name);
});

// Both use the same panel. A round that arrives while the user restores by hand waits, and comes
// up as soon as he closes his own.
test('a restore by hand comes to its end before that of a job', async () => {
  const { page } = setUp();
  const rounds = useRestoreRounds();
  usePanels().openRestorePanel();
  page.send('ai-collab:open-job', inRestore('a'));
  expect(rounds.panelKey).toBe(null);
  await rounds.closeOwnRestorePanel();
  expect(rounds.panelKey).toBe('a:mvr_0001');
  await useIntake().loadSettings();
});
