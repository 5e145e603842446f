/*
 * Drives whole exports through the real stores against a fake back end, and reads the outcome from
 * the calls that reached it. `start` sets up one job `j` with a child job per file name, adds the
 * documents with their findings, and answers each channel by changing the job held in its closure.
 * A test then alters drafts or answers, runs `requestExport`, and compares what was written,
 * released, failed or withdrawn. Child jobs bear the file name as their id, so an expected `jobId`
 * names the document directly. Questions block the export, so tests that expect one start the
 * export without awaiting it and answer through the confirm store.
 */
import { describe, expect, test, vi } from 'vitest';
import type { TableExportResult } from '#bridge/contract/excel.ts';
import type { ApplyAnswer, ApplyResult, DesensitizationApplyRequest } from '#bridge/contract/export.ts';
import { SYSTEM_PROFILE } from '#main/shell/profiles/system-profile.ts';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import type { PageReviewDraft } from '#renderer/review/pages/page-review-contract.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { manualMark } from '#renderer/views/sheet-review/draft/marks.ts';
import { takeAskedOptions } from '#renderer/workbench/detection/asked/asked-options.ts';
import {
  type BatchItem,
  createBatchItem,
  type ReviewableKind,
} from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { NOTHING_READ, UNCLEAR_PICTURE } from '#renderer/workbench/documents/page-reading.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { defaultReviewDraft } from '#renderer/workbench/hosting/default-draft.ts';
import { useAiJob } from '#renderer/workbench/job/ai-job.ts';
import { useOrgExemptions } from '#renderer/workbench/job/org-exemptions.ts';
import { requestedFile } from '#renderer/workbench/job/requested-file.ts';
import { chooseExportMode } from '#renderer/workbench/unified/document-settings.ts';
import type { AiArtifactView, AiCollabJobView, AiCollabPreparedExport } from '#shared/aicollab/job-view.ts';
import type { AiCollabRedactionOptions } from '#shared/aicollab/redaction-options.ts';
import { masksMore, printOfMasked } from '#shared/aicollab/review-print.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { ExportMode } from '#shared/profiles/desensitization-profile.ts';
import { emptySheet } from '#shared/tables/workbook.ts';
import { type BackEnd, startPage } from '#tests/helpers/workbench-page.ts';
import { useExport } from '../export.ts';
import { useExportResult } from '../result/result-step.ts';
import { useFormerCopies } from './former-copies.ts';
import { documentsToHandOver } from './readiness.ts';
import { reviewPrintOf } from './review-print.ts';

const APPLY = 'desensitization:apply';
const RELEASE = 'ai-collab:release-export';
const FAIL = 'ai-collab:fail';
/**
 * Both names are three characters with one between them, so they sit at 0 to 3 and 4 to 7. `found`
 * and the spreadsheet mark in `add` rely on these offsets.
 */
const TEXT = '张建国，李小明';
const KINDS: Record<string, ReviewableKind> = { docx: 'docx', pdf: 'pdf', png: 'image', csv: 'excel' };

/**
 * `start` merges overrides over these one level deep, so an `advanced` that a test passes is taken
 * whole. Two output formats are why a document normally leads to two write requests.
 */
const OPTIONS: AiCollabRedactionOptions = {
  executionMode: 'human_review',
  taskMode: 'ai_process_restore',
  useProfileModeDefault: false,
  documentType: 'auto',
  maskingMode: 'pseudonym',
  outputFormats: ['original', 'md'],
  unifiedPseudonyms: false,
  batchResultMode: 'individual',
};

/**
 * `more` is spread last, so a test can replace any of the defaults, the status above all.
 */
const viewOf = (jobId: string, more: Partial<AiCollabJobView> = {}): AiCollabJobView => ({
  schemaVersion: 1,
  jobId,
  purpose: 'general_analysis',
  workflow: 'secure_review',
  scope: 'single',
  status: 'waiting_for_human_review',
  callerDisplayName: '千问办公',
  origin: 'qwenwork',
  createdAt: '',
  updatedAt: '',
  message: '',
  ...more,
});

/**
 * A name without a dot comes back whole, since `lastIndexOf` gives -1 and the slice then starts at
 * 0.
 */
const extensionOf = (name: string) => name.slice(name.lastIndexOf('.') + 1);

/** As the back end prepares them for the original format and Markdown. */
function placesOf(name: string): AiCollabPreparedExport {
  const own = `/给助手/${name}`;
  // The pattern takes the trailing word characters, which end at the dot: `/给助手/甲.docx` becomes
  // `/给助手/甲.md`.
  const markdown = own.replace(/\w+$/, 'md');
  // For a PDF or a picture the Markdown is the main output, and the file in its own format is at
  // hand as the visual fallback. For the other kinds the main output is the file itself.
  const isPage = ['pdf', 'png'].includes(extensionOf(name));
  return {
    outputDir: '/给助手',
    outputPath: isPage ? markdown : own,
    markdownOutputPath: markdown,
    originalOutputPath: own,
    safeName: isPage ? 'v1.md' : `v1.${extensionOf(name)}`,
    reviewOutputPath: '/私有/j.qav',
    ...(isPage && { visualFallbackOutputPath: own }),
  };
}

/**
 * Succeeds with whatever path was asked for. Unless the request skips saving the mapping, its path
 * is the output path with `.zir` behind it, and the release of a Word file is later expected to
 * name exactly that. The Markdown report is there for Markdown requests alone.
 */
function written(request: DesensitizationApplyRequest): ApplyAnswer {
  const { outputPath = '', _exportAsMarkdown, skipInternalPseudonymMappingSave } = request;
  return {
    success: true,
    outputPath,
    ...(!skipInternalPseudonymMappingSave && { pseudonymMappingPath: `${outputPath}.zir` }),
    result: {
      textLayerNotDeleted: false,
      _formatPreserved: true,
      _formatPreserveError: null,
      _formatPreserveErrorType: null,
      ...(_exportAsMarkdown && {
        markdownReport: { status: 'success', diagnosticId: '', title: '', message: '' },
      }),
    },
  };
}

/**
 * Boxes are laid out from the offset at 20 units a character: 张建国 starts at x = 10 and 李小明 at x =
 * 90. With a width of 60 they do not overlap.
 */
function found(original: string, isOnPage: boolean): PIIMatch {
  const start = TEXT.indexOf(original);
  const bbox = { x: 10, y: 10 + start * 20, width: 60, height: 12, pageNumber: 1 };
  return {
    type: 'name_cn',
    original,
    masked: '*',
    confidence: 0.9,
    position: { start, end: start + original.length },
    pageNumber: 1,
    meta: isOnPage ? { bbox, bboxCoordinateSpace: 'pdf-page-top' } : {},
  };
}

/**
 * The path follows the same pattern as the `paths` in the job that `start` builds. The two have to
 * agree, or a document would not belong to its child job.
 */
function add(name: string, detectStatus: BatchItem['detectStatus'], withPlaces: boolean): BatchItem {
  const fileKind = KINDS[extensionOf(name)];
  const sourceRef = { id: name, fileName: name };
  const file = { name, path: `/案件/${name}`, size: 1, type: `.${extensionOf(name)}`, sourceRef };
  const item = Object.assign(createBatchItem(file, fileKind), {
    documentText: TEXT,
    canonicalDocument: { units: [{}], text: TEXT },
    detectStatus,
  });
  useDocuments().add([item]);
  // A document whose recognition did not finish is in the batch but gets no findings, as 丙.docx in
  // the test of three documents.
  if (detectStatus !== 'ready') return item;
  const review = useActiveReview();
  // A spreadsheet has no findings in running text. It gets one manual mark over the three
  // characters of 张建国 in cell B2.
  if (fileKind === 'excel') {
    const book = { sourceFingerprint: '', sheets: [emptySheet('1', '名单', '')], warnings: [], cellCount: 1 };
    item.excelDocument = { sessionId: 's', fileName: name, sourceRef, book };
    const place = { sheetId: '1', cellRef: 'B2', target: 'value', type: 'name_cn', text: '张建国' } as const;
    const entityAt = { ...place, start: 0, end: 3 };
    review.editSheet(item, (draft) => ({ ...draft, entities: [manualMark(draft, entityAt)] }));
  } else {
    // A Word file never has boxes. A page has them unless `withPlaces` is false, which gives names
    // that were found but cannot be covered anywhere.
    const findings = ['张建国', '李小明'].map((text) => found(text, fileKind !== 'docx' && withPlaces));
    review.takeFindings(item, findings, { isFinal: true });
  }
  return item;
}

/** A job for these documents, and a back end that accepts whatever it is given. */
function start(
  names: Record<string, BatchItem['detectStatus']>,
  options: Partial<AiCollabRedactionOptions> = {},
  backEnd: BackEnd = {},
  withPlaces = true,
) {
  const redactionOptions = { ...OPTIONS, ...options };
  // The handlers below replace this variable, so later answers build on earlier ones.
  // `useAiJob().aiCollabJob` is given the first state only, and what follows has to reach the
  // store through the answers.
  let job = viewOf('j', {
    redactionOptions,
    documents: Object.keys(names).map((name) =>
      viewOf(name, {
        redactionOptions,
        sourceRequest: { kind: 'file', count: 1, paths: [`/案件/${name}`], autoEnterReview: true },
      }),
    ),
  });
  // Changes one child and answers with that child, not with the whole job. It does not serve for
  // `j` itself, which is not among the documents; statistics for `j` are therefore answered apart.
  const settle = (jobId: string, more: Partial<AiCollabJobView>) => {
    const documents = job.documents?.map((each) => (each.jobId === jobId ? { ...each, ...more } : each));
    job = { ...job, documents };
    return { success: true as const, job: documents!.find((each) => each.jobId === jobId)! };
  };
  // `backEnd` is spread last, so a test can replace any handler. Channels without one here, such
  // as `workspace:save` and `excel:export`, are either supplied that way or answered by hand
  // through `page.next`.
  const page = startPage({
    'auth:has-password': () => ({ hasPassword: true, unlocked: true }) as never,
    'workspace:save-recovery': () => ({ success: true, data: {} }) as never,
    'pseudonym:save-mapping': ({ tableName = '' }) => ({
      success: true,
      filePath: '/假名/表.zir',
      tableName,
      mappingCount: 1,
    }),
    'excel:formula-plan': () => ({ success: true, plan: { affected: [], blockers: [] } }) as never,
    [APPLY]: written,
    'ocr:daemon-status': () => ({ state: 'ready' }),
    'ai-collab:diagnostic-event': () => ({ success: true, job: undefined }),
    'ai-collab:report-statistics': ({ jobId }) =>
      jobId === 'j' ? { success: true, job } : settle(jobId, {}),
    'ai-collab:prepare-export': ({ jobId }) => ({ success: true, job: placesOf(jobId) }),
    // An artifact is recorded only if the pages stood in for the text, and it then carries the
    // reason.
    [RELEASE]: ({ jobId, visualFallback }) =>
      settle(jobId, {
        status: 'sanitized_artifact_ready',
        ...(visualFallback && { sanitizedArtifact: { fallbackReason: 'markdown_unavailable' } as never }),
      }),
    [FAIL]: ({ jobId, failureCode }) => settle(jobId, { status: 'failed', failureCode }),
    'ai-collab:finish-batch-export': () => {
      // Finishing changes the status of the parent job alone; the children keep what `settle` gave
      // them.
      job = { ...job, status: 'sanitized_artifact_ready' };
      return { success: true, job };
    },
    ...backEnd,
  });
  // The callback is dropped, so work that is put off until the page is idle does not run in the
  // middle of a test.
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('cancelIdleCallback', () => {});
  // These three put the page in the state of a review that was asked for from outside. The job is
  // in place before the documents are added.
  useDocuments().aiJobId = 'j';
  useDocuments().reviewing = true;
  useAiJob().aiCollabJob = job;
  // The items come back in the order in which the names were written, which is what lets tests
  // take them apart as `items[0]` and `items[1]`.
  const items = Object.entries(names).map(([name, status]) => add(name, status, withPlaces));
  return { page, items };
}

// The task is to be restored afterwards, which stars would not allow. So the mode of the profile
// gives way to pseudonyms, both in the draft that the user sees and in the request that is sent.
test('a profile made for stars keeps no document back that is to be restored', async () => {
  const options = { advanced: { profile: '系统默认' }, useProfileModeDefault: true };
  const { page, items } = start({ '甲.docx': 'ready' }, options);
  // Nor does the user bring the stars back with it.
  for (const defaultMode of ['selective_pseudonym', 'default_star'] as const) {
    const profile = { ...SYSTEM_PROFILE, docx: { ...SYSTEM_PROFILE.docx, defaultMode } };
    // The key is the id of the child job, here the file name. After the loop the profile with
    // `default_star` is still set, so the export below runs under it.
    useAiJob().aiJobDetectionSettings.set('甲.docx', { profile, typeIds: null, ruleSet: null });
    const shown = { enablePseudonymization: true, pseudonymStyle: 'custom' };
    expect(defaultReviewDraft(items[0])).toMatchObject(shown);
  }
  await useExport().requestExport();
  expect(page.calls(FAIL)).toEqual([]);
  expect(page.calls(APPLY)[0]?.pseudonymExportMode).toBe('custom_pseudonym');
});

const PREFIX = { pseudonymRules: [{ entityType: 'name_cn' as const, prefix: '当事人' }] };

// The columns are the title, the options laid over `OPTIONS`, the mode the user chose, the mode in
// the write request, and the mode in the statistics. In the fourth row the options stay as they
// are, so the task is to be restored and `full_star` is sent as `custom_pseudonym`. In the second
// row the stars do leave, but no applied mode is reported.
test.each<[string, Partial<AiCollabRedactionOptions>, ExportMode, ExportMode, ExportMode | undefined]>([
  ['stars', { taskMode: 'ai_process' }, 'full_star', 'full_star', 'full_star'],
  [
    'stars over asked names',
    { taskMode: 'ai_process', advanced: PREFIX },
    'full_star',
    'full_star',
    undefined,
  ],
  [
    'pseudonyms over asked stars',
    { taskMode: 'redact_only', maskingMode: 'default_mask' },
    ...(['custom_pseudonym', 'custom_pseudonym', 'custom_pseudonym'] as const),
  ],
  ['stars that could not be restored', {}, 'full_star', 'custom_pseudonym', 'custom_pseudonym'],
  ['stars beside pseudonyms', {}, 'selective_pseudonym', 'custom_pseudonym', 'custom_pseudonym'],
])(
  '%s: the copy is masked as the user was shown, if it can be',
  async (_, options, shown, sent, reported) => {
    const { page, items } = start({ '甲.docx': 'ready' }, options);
    // The asked options come first and the user's choice after them. Taking them a second time
    // must not undo that choice.
    await takeAskedOptions(items[0]);
    chooseExportMode(items[0], shown);
    // As after another run of the recognition.
    await takeAskedOptions(items[0]);
    await useExport().requestExport();
    expect(page.calls(APPLY)[0]?.pseudonymExportMode).toBe(sent);
    // Statistics can be reported more than once, so the last report is the one that counts.
    expect(page.calls('ai-collab:report-statistics').at(-1)?.statistics.appliedExportMode).toBe(reported);
    expect(page.calls(RELEASE)).toHaveLength(1);
  },
);

// Two documents are ready and one has failed. Each ready one is written in its own format and as
// Markdown, four requests in all, and the third is reported as failed without holding the others
// back.
test('after a review every document goes to the assistant in the files that it asked for', async () => {
  const { page, items } = start({ '甲.docx': 'ready', '乙.pdf': 'ready', '丙.docx': 'error' });
  // The user keeps the comments, yet the requests ask for `anonymize`.
  const withComments = { removeComments: false, commentHandlingMode: 'keep' } as const;
  useActiveReview().editFindings(items[0], (draft) => ({ ...draft, ...withComments }));
  await useExport().requestExport();
  expect(useDocuments().hasNewWork).toBe(false);

  const sent = page.calls(APPLY);
  expect(sent.map(({ outputPath, _exportAsMarkdown = false }) => [outputPath, _exportAsMarkdown])).toEqual([
    ['/给助手/甲.docx', false],
    ['/给助手/甲.md', true],
    ['/给助手/乙.pdf', false],
    ['/给助手/乙.md', true],
  ]);
  expect(
    sent.every(
      (request) => request._nonInteractiveSave && request.pseudonymExportMode === 'custom_pseudonym',
    ),
  ).toBe(true);
  // The comments stay, and who wrote them does not leave.
  expect(sent.slice(0, 2).map(({ commentHandlingMode }) => commentHandlingMode)).toEqual([
    'anonymize',
    'anonymize',
  ]);
  expect(page.calls(FAIL)).toEqual([{ jobId: '丙.docx', failureCode: 'RECOGNITION_INCOMPLETE' }]);
  // The release names the main output from `placesOf`: the file itself for Word, the Markdown for
  // the PDF. The mapping belongs to the file in its own format.
  expect(page.calls(RELEASE)).toEqual([
    {
      jobId: '甲.docx',
      exportPath: '/给助手/甲.docx',
      mappingPath: '/给助手/甲.docx.zir',
      safeName: 'v1.docx',
      visualFallback: false,
      reviewPrint: expect.any(String),
    },
    expect.objectContaining({ jobId: '乙.pdf', exportPath: '/给助手/乙.md', visualFallback: false }),
  ]);
  expect(page.calls('ai-collab:report-statistics').at(-1)).toMatchObject({
    jobId: '乙.pdf',
    statistics: { entityCount: 2, irreversibleCount: 0, humanReviewed: true },
  });
  expect(page.toasts().at(-1)).toBe('已交付 2 份假名化文档，1 份失败，请检查后重试');
  // While either of these were set, `mayBegin` would turn away the next export.
  expect([useExportResult().result, useExport().running]).toEqual([null, false]);
});

// Of two former copies one was removed by the back end and one was kept. Only the kept one is
// listed, as the user has nothing left to do about the other.
test('who corrects a document is told of the copies from before that he has to delete himself', async () => {
  const formerCopies = [
    { path: '/给助手/甲_v1.docx', fate: 'removed' as const },
    { path: '/给助手/甲_v1.md', fate: 'kept' as const },
  ];
  const release = ({ jobId }: { jobId: string }) => ({
    success: true as const,
    job: viewOf(jobId, { status: 'sanitized_artifact_ready', formerCopies }),
  });
  const { page } = start({ '甲.docx': 'ready' }, {}, { [RELEASE]: release });
  await useExport().requestExport();
  expect(page.toasts().at(-1)).toContain('更正前的旧稿已删除');
  // The question is still open although the export has ended, because `runBatchExport` does not
  // wait for `tellOfTheRest`.
  const { details } = useConfirmStore().active!;
  expect(details).toEqual([{ label: '旧稿', value: '/给助手/甲_v1.md' }]);
});

const WITHDRAW = 'ai-collab:withdraw-copies';
/** Of a Word file, whose headers and comments stay here unless the user wants them. */
const printOfCopy = (masked: readonly string[]) => printOfMasked([...masked, 'margins', 'comments']);

// The document now masks 张建国 and 李小明, and the second column says what the delivered copy had
// masked. In the first row 李小明 is new, so the document is handed over again; after
// `restore_failed` the same difference leads to a withdrawal instead. Equal texts, no print to
// compare with, or a copy that had masked more lead to neither.
test.each([
  ['round_completed', ['张建国'], { released: 1, withdrawn: 0 }],
  ['restore_failed', ['张建国'], { released: 0, withdrawn: 1 }],
  ['round_completed', ['李小明', '张建国'], { released: 0, withdrawn: 0 }],
  // As an earlier version has left it
  ['round_completed', undefined, { released: 0, withdrawn: 0 }],
  ['completed', ['李小明', '张建国', '汉族'], { released: 0, withdrawn: 0 }],
] as const)(
  'of a document that is “%s”, whose copy was masked at %j, the assistant gets %o',
  async (status, masked, outcome) => {
    const withdraw = ({ jobId }: { jobId: string }) => ({ success: true as const, job: viewOf(jobId) });
    const { page } = start({ '甲.docx': 'ready' }, {}, { [WITHDRAW]: withdraw });
    const job = useAiJob().aiCollabJob!;
    const reviewPrint = masked && printOfCopy(masked);
    // A print of `undefined` is passed on as it is, so that row has nothing to compare the
    // document with.
    const documents = job.documents!.map((document) => ({ ...document, status, reviewPrint }));
    useAiJob().aiCollabJob = { ...job, status: 'sanitized_artifact_ready', documents };
    const released = (await documentsToHandOver())?.length;
    expect({ released, withdrawn: page.calls(WITHDRAW).length }).toEqual(outcome);
  },
);

// All three answers are refusals, as when the job has moved on in the meantime. The export tries
// to report the failure once and must then leave the earlier copy alone.
test('a document that comes back while its copies are written stays as the assistant has left it', async () => {
  const refusal = { success: false as const, error: '', errorCode: 'INVALID_STATE' };
  const { page, items } = start(
    { '甲.docx': 'ready' },
    {},
    { [RELEASE]: () => refusal, [FAIL]: () => refusal, [WITHDRAW]: () => refusal },
  );
  const job = useAiJob().aiCollabJob!;
  const reviewPrint = reviewPrintOf(items[0]);
  // An artifact that is set makes `isWithAssistant` true for this document. Without it a
  // withdrawal would be passed over anyway, and the last expectation would prove nothing.
  const sanitizedArtifact = {} as AiArtifactView;
  const documents = job.documents!.map((document) => ({ ...document, reviewPrint, sanitizedArtifact }));
  useAiJob().aiCollabJob = { ...job, documents };
  await useExport().requestExport();
  expect(page.calls(FAIL)).toHaveLength(1);
  expect(page.calls(WITHDRAW)).toEqual([]);
});

// Neither case adds a finding. Each changes a setting that decides what leaves, and the print has
// to show that as well.
test.each([
  [
    'a court that is masked after all',
    () => useOrgExemptions().toggleOrgCategory({ category: 'judicial', exempted: false }),
  ],
  [
    'pictures that no longer leave',
    (item: BatchItem) => useActiveReview().editFindings(item, (draft) => ({ ...draft, removeImages: true })),
  ],
])('%s: a correction like a name that was missed', async (_, correct) => {
  const [item] = start({ '甲.docx': 'ready' }).items;
  // The offsets stay those of 李小明; only the type and the text are those of a court.
  const court = { ...found('李小明', false), type: 'org_name', original: '青山县人民法院' };
  useActiveReview().takeFindings(item, [court], { isFinal: true });
  useOrgExemptions().toggleOrgCategory({ category: 'judicial', exempted: true });
  // The print is taken while courts are still exempt, so in the first case the court is not yet
  // among what is masked.
  const before = reviewPrintOf(item);
  correct(item);
  // The new print comes first and the older one second. Turned round, the question would be
  // whether the correction masks less.
  expect(masksMore(reviewPrintOf(item), before)).toBe(true);
});

test('a box in a picture of a Word file that was drawn anew is a correction, too', () => {
  const [item] = start({ '甲.docx': 'ready' }).items;
  // The offsets lie beyond the seven characters of the text, so it is the image path that ties the
  // box to a place.
  const drawn = { type: 'seal', text: '印章', startOffset: 99, endOffset: 101, meta: { imagePath: 'a.png' } };
  // Replaces all entities, so two prints differ in the id of this one box and in nothing else.
  const printWith = (id: string) => {
    useActiveReview().editFindings(item, (draft) => ({ ...draft, entities: [{ ...drawn, id }] }));
    return reviewPrintOf(item);
  };
  const before = printWith('entity-manual-image-1');
  expect(masksMore(printWith('entity-manual-image-1'), before)).toBe(false);
  // Text, type and picture are the same; the new id alone makes it a correction.
  expect(masksMore(printWith('entity-manual-image-2'), before)).toBe(true);
});

// Set up without `start`, since the user exports for himself and the job is only found among those
// that the back end lists.
test('who corrects a document and exports it for himself is told of the copies that assistants have had', async () => {
  const path = '/案件/甲.docx';
  // `requestedFile` makes the source from the path, so `noteDelivered` can match the document with
  // the path in the job's request.
  const item = Object.assign(createBatchItem(requestedFile(path), 'docx'), { documentText: TEXT });
  // There are no redaction options here, and `isWithAssistant` takes that as a copy that an
  // assistant has, as the task is not `redact_only`.
  const job = (reviewPrint: string) =>
    viewOf('j', {
      status: 'completed',
      sourceRequest: { kind: 'file', count: 1, paths: [path], autoEnterReview: true },
      sanitizedArtifact: {} as AiArtifactView,
      reviewPrint,
    });
  let listed = job('');
  const formerCopies = [{ path: '/给助手/甲_v1.docx', fate: 'kept' as const }];
  // Job `k` names no document, so it is passed over and never opened. `listed` is read at each
  // call, which lets the test change the print between the two rounds.
  const page = startPage({
    'ai-collab:list-pending': () => [viewOf('k', { status: 'completed' }), listed],
    'ai-collab:open-task': () => ({ success: true, job: { ...listed, formerCopies } }),
    [WITHDRAW]: () => ({ success: true, job: listed }),
  });
  useDocuments().add([item]);
  useActiveReview().takeFindings(item, [found('张建国', false)], { isFinal: true });
  // The copy had masked both names and the document now masks one. It hides no more than before,
  // so nothing counts as corrected.
  listed = job(printOfCopy(['张建国', '李小明']));
  await useFormerCopies().noteDelivered([item]);
  void useFormerCopies().tellOfTheRest();
  // Nothing is wrong with them yet.
  expect(useConfirmStore().active).toBeNull();
  expect(page.calls(WITHDRAW)).toEqual([]);

  // What he has corrected since is no longer to be read there.
  listed = job(printOfCopy(['李小明']));
  // This time the copy had left 张建国 readable. The job has returned, so its copy is withdrawn
  // first, and opening the task then brings the former copy that the user has to delete.
  await useFormerCopies().noteDelivered([item]);
  void useFormerCopies().tellOfTheRest();
  expect(useConfirmStore().active?.details).toEqual([{ label: '旧稿', value: '/给助手/甲_v1.docx' }]);
  expect(useConfirmStore().active?.description).toContain('已撤回 1 份更正前交给 AI 的脱敏稿');
  // One call after two rounds: the first round stopped before opening, as it had found no
  // correction.
  expect(page.calls('ai-collab:open-task')).toEqual([{ jobId: 'j' }]);
  expect(page.calls(WITHDRAW)).toEqual([{ jobId: 'j' }]);
});

// The two refusals end differently. A Markdown text that is blocked has its pages to fall back on,
// while a refused release makes the document a failed one.
test('pages with pseudonyms stand in for a text that failed its checks; a refused file never counts', async () => {
  const { page } = start(
    { '甲.docx': 'ready', '乙.pdf': 'ready' },
    {},
    {
      // Only the Markdown of 乙 is refused. Its PDF is still written, and that is the file released
      // with `visualFallback` set.
      [APPLY]: (request) =>
        request._exportAsMarkdown && request.outputPath?.includes('乙')
          ? { success: false, error: '未通过检查', errorCode: 'MARKDOWN_EXPORT_BLOCKED' }
          : written(request),
      [RELEASE]: ({ jobId }) =>
        jobId === '甲.docx'
          ? { success: false, error: '缺少凭据', errorCode: 'UNVERIFIED_EXPORT' }
          : { success: true, job: viewOf(jobId, { status: 'sanitized_artifact_ready' }) },
    },
  );
  await useExport().requestExport();
  expect(page.calls(RELEASE).at(-1)).toMatchObject({ exportPath: '/给助手/乙.pdf', visualFallback: true });
  expect(page.calls(FAIL)).toEqual([{ jobId: '甲.docx', failureCode: 'UNVERIFIED_EXPORT' }]);
});

// The mapping of a spreadsheet is saved through a channel of its own, so the release names
// `/假名/表.zir` and not a path made from the output file.
test('a spreadsheet is bound to a table of its own, and one that was not read needs a word of the user', async () => {
  const { page, items } = start({ '台账.csv': 'ready' });
  useActiveReview().editSheet(items[0], (draft) => ({ ...draft, automaticDetectionIncomplete: true }));
  await takeAskedOptions(items[0]);
  // Not awaited: the export stands still until the question below is confirmed.
  const done = useExport().requestExport();
  await expect.poll(() => useConfirmStore().active?.title).toBe('确认表格人工审查');
  useConfirmStore().confirm();
  // The formats are asked for one after the other, and the second request comes only once the
  // first is answered. The order of this list therefore matters.
  for (const format of ['csv', 'md'] as const) {
    const { request, answer } = await page.next('excel:export');
    expect(request).toMatchObject({ format, outputPath: `/给助手/台账.${format}`, recordReceipt: true });
    answer({
      success: true,
      outputPath: request.outputPath,
      mappingCount: 1,
      replaced: 1,
      leftovers: [],
    } as never);
  }
  await done;
  expect(page.calls(RELEASE)).toMatchObject([
    { exportPath: '/给助手/台账.csv', mappingPath: '/假名/表.zir' },
  ]);
});

const AUTOMATIC = { executionMode: 'automatic' } as const;

// Nobody answers a question here, so one that came up would leave the export hanging and the test
// would not end.
test('an automatic run asks nothing, keeps no comments, and saves the review before anything leaves', async () => {
  const { page, items } = start(
    { '甲.docx': 'ready' },
    {
      ...AUTOMATIC,
      advanced: { pseudonymRules: [{ entityType: 'name_cn', prefix: '当事人' }] },
    },
  );
  await takeAskedOptions(items[0]);
  const done = useExport().requestExport();
  // The save is held open here. That no release was called by then shows that the export waits for
  // the saved review.
  const { request, answer } = await page.next('workspace:save');
  expect(request.filePath).toBe('/私有/j.qav');
  expect(page.calls(RELEASE)).toEqual([]);
  const { projectId, contentRevision } = request.snapshot as { projectId: string; contentRevision: number };
  // The saved revision repeats the one in the snapshot, so the answer confirms exactly the state
  // that was sent.
  const saved = { projectId, savedRevision: contentRevision, filePath: request.filePath, format: 'v2' };
  answer({ success: true, data: saved } as never);
  await done;

  // The first request is the Word file and the second its Markdown copy, in the order of the asked
  // formats.
  const [file, copy] = page.calls(APPLY);
  expect([file.commentHandlingMode, copy.removeComments, copy.removeHeaderFooter]).toEqual([
    'remove',
    true,
    true,
  ]);
  // The asked prefix is numbered by person: 张建国 gets 001 and 李小明 gets 002.
  expect(file.matches.map(({ masked }) => masked)).toEqual(['【当事人001】', '【当事人002】']);
  expect(page.calls(RELEASE)).toHaveLength(1);
});

// The assistant asks to keep pictures, but the profile in use removes them, so they are removed.
// Its wish for full masking goes further than the user's partial stars for phone numbers, so there
// it prevails.
test('for an automatic run the assistant can add to what the user removes and masks, never take away', async () => {
  const advanced = { removeImages: false };
  const asked = { taskMode: 'ai_process', maskingMode: 'default_mask', advanced } as const;
  const { items } = start({ '甲.docx': 'ready' }, { ...AUTOMATIC, ...asked });
  useProfilesStore().inUse = { ...SYSTEM_PROFILE, docx: { ...SYSTEM_PROFILE.docx, removeImages: true } };
  useActiveReview().editFindings(items[0], (draft) => ({
    ...draft,
    pseudonymTypeActions: { phone: 'partial_star' },
  }));
  await takeAskedOptions(items[0]);
  expect(items[0].reviewDraft).toMatchObject({
    removeImages: true,
    exportMaskingMode: 'full',
    pseudonymTypeActions: { phone: 'full_star' },
  });
});

test('what was asked for and handed over is no work of the user, whom nobody asks whether to keep it', async () => {
  const pseudonymRules = [{ entityType: 'name_cn', prefix: '当事人' } as const];
  const exported = ({ outputPath }: { outputPath?: string }) =>
    ({ success: true, outputPath, mappingCount: 1, replaced: 1, leftovers: [] }) as never;
  const { page, items } = start(
    { '甲.docx': 'ready', '台账.csv': 'ready' },
    { advanced: { pseudonymRules } },
    { 'excel:export': exported },
  );
  const workspace = useWorkspaceStore();
  // Set after `start`, which has already added documents and marks. From here on only the asked
  // options and the export could count as a change.
  workspace.isTouched = false;
  for (const item of items) await takeAskedOptions(item);
  await useExport().requestExport();
  expect([page.calls(RELEASE).length, workspace.isTouched]).toEqual([2, false]);
});

test('the assistant and the user are told what nobody has examined, and how much was left readable', async () => {
  const { page, items } = start({ '甲.docx': 'ready' });
  // Two separate things are set up: an open point, for what was not recognised, and a finding that
  // the user removed, so that its text stays readable.
  items[0].missingRulePacks = ['甲'];
  useActiveReview().editFindings(items[0], (draft) => ({
    ...draft,
    entities: draft.entities.map((entity) =>
      entity.text === '李小明' ? { ...entity, deleted: true } : entity,
    ),
  }));
  const done = useExport().requestExport();
  await expect.poll(() => useConfirmStore().active).not.toBeNull();
  useConfirmStore().confirm();
  await done;
  expect(page.calls('ai-collab:report-statistics').at(-1)?.statistics).toMatchObject({
    openPoints: ['部分必遮内容未识别'],
    leftReadable: 1,
  });
  expect(page.toasts()).toContainEqual(expect.stringContaining('其中 1 份有内容未经检查'));
});

// With `withPlaces` false the names are known but have no boxes. The run ends before any file is
// written.
test('what nobody could mask does not leave by itself', async () => {
  const { page } = start({ '乙.pdf': 'ready' }, AUTOMATIC, {}, false);
  await useExport().requestExport();
  expect(page.calls(APPLY)).toEqual([]);
  expect(page.calls(FAIL)).toEqual([{ jobId: '乙.pdf', failureCode: 'RECOGNITION_INCOMPLETE' }]);
});

// The gaps are a document with no text at all, a second page that was not read, and a picture that
// was unclear. These runs are reviewed by a person, yet no question offers to go on.
test.each<[string, Partial<BatchItem>]>([
  ['乙.pdf', { canonicalDocument: null }],
  ['乙.pdf', { pages: { ...NOTHING_READ, targetPages: [2], totalPages: 2 } }],
  ['乙.png', { pages: UNCLEAR_PICTURE }],
])('%s stays here as long as its text is not read', async (name, gap) => {
  const { page, items } = start({ [name]: 'ready' });
  Object.assign(items[0], gap);
  await useExport().requestExport();
  expect([page.calls(APPLY).length, page.calls(FAIL).length]).toEqual([0, 1]);
});

/**
 * Says where a gap comes to light: in the answer to a write request, in the answer to a table
 * export, on the document itself, or in its draft.
 */
interface Gap {
  name: string;
  result?: Partial<ApplyResult>;
  table?: Partial<TableExportResult>;
  item?: Partial<BatchItem>;
  draft?: Partial<PageReviewDraft>;
}

/**
 * A key is both the title of the test and the words that the question has to contain. The last
 * entry expects a release in all three runs, with no question.
 */
const GAPS: Record<string, Gap> = {
  '1 个嵌入文件': {
    name: '甲.docx',
    result: { unexaminedContent: { embeddedFiles: 1, chartsWithNumbers: 0 } },
  },
  '1 张图片': { name: '甲.docx', result: { uncheckedImages: 1 } },
  '1 张图片未经检查': { name: '台账.csv', table: { uncheckedImages: 1 } },
  嵌入对象: { name: '台账.csv', table: { leftovers: [{ place: '嵌入对象', texts: [] }] } },
  繁体字: { name: '乙.png', item: { documentText: '這個國家對於時間的說明' } },
  旋转的页面: { name: '乙.pdf', draft: { manualOnlyRotationPages: [1] } },
  手写签名: { name: '乙.pdf', item: { pages: { ...NOTHING_READ, uncheckedVisualTypes: ['signature'] } } },
  // What was emptied tells nothing.
  '': { name: '甲.docx', result: { emptiedFiles: 1 } },
};
/**
 * `prepared` counts how often the output places were made ready, which tells a refusal from a
 * return by the user: both release nothing, but only the return makes them ready again.
 */
const REFUSED = { released: 0, failures: ['RECOGNITION_INCOMPLETE'], prepared: 1 };
const RELEASED = { released: 1, failures: [], prepared: 1 };
/** Making the places ready anew takes away what was written there. */
const TAKEN_BACK = { released: 0, failures: [], prepared: 2 };

describe.each(Object.entries(GAPS))('“%s” that nobody has examined leaves', (title, gap) => {
  // Eight gaps in three situations give 24 runs. The third column names the method of the confirm
  // store that is called as the answer, and the automatic run has none.
  test.each([
    ['never by itself', 'automatic', undefined, title ? REFUSED : RELEASED],
    ['when the user says so', 'human_review', 'confirm', RELEASED],
    ['not when he goes back', 'human_review', 'cancel', title ? TAKEN_BACK : RELEASED],
  ] as const)('%s', async (_, executionMode, answer, outcome) => {
    const { page, items } = start(
      { [gap.name]: 'ready' },
      { executionMode },
      {
        // The usual answer, with the fields of the gap laid over its result. A gap that shows
        // elsewhere has no `result`, and the spread then adds nothing.
        [APPLY]: (request) => {
          const answered = written(request);
          return answered.success ? { ...answered, result: { ...answered.result, ...gap.result } } : answered;
        },
        'excel:export': ({ outputPath }) =>
          ({ success: true, outputPath, mappingCount: 1, replaced: 1, leftovers: [], ...gap.table }) as never,
        'workspace:save': ({ snapshot, filePath }) => {
          const { projectId, contentRevision } = snapshot as { projectId: string; contentRevision: number };
          const data = { projectId, savedRevision: contentRevision, filePath, format: 'v2' };
          return { success: true, data } as never;
        },
      },
    );
    await takeAskedOptions(items[0]);
    // Set after the asked options were taken, so that the gap is what the export finds.
    Object.assign(items[0], gap.item);
    if (gap.draft) useActiveReview().editReview(items[0], (draft) => ({ ...draft, ...gap.draft }) as never);
    const done = useExport().requestExport();
    // A question is awaited only where one is due; otherwise the poll would run out and fail the
    // test.
    if (answer && title) {
      await expect.poll(() => useConfirmStore().active?.details?.[0].value).toContain(title);
      useConfirmStore()[answer]();
    }
    await done;
    expect({
      released: page.calls(RELEASE).length,
      failures: page.calls(FAIL).map(({ failureCode }) => failureCode),
      prepared: page.calls('ai-collab:prepare-export').length,
    }).toEqual(outcome);
  });
});

// Both documents name the same two people. Numbered for each document alone, the result could look
// the same here, so the table of the project in the last expectation matters too.
test('in unified mode one person has one asked name, and the batch is bound to the table of the project', async () => {
  const { page, items } = start(
    { '甲.docx': 'ready', '乙.pdf': 'ready' },
    { advanced: { pseudonymRules: [{ entityType: 'name_cn', prefix: '当事人' }] } },
  );
  useProjectModeStore().isUnifiedMode = true;
  // The mode was switched after the documents were added, so each is marked as changed under the
  // new mode.
  for (const item of items) useDocuments().markChanged(item);
  await useExport().requestExport();
  for (const { matches } of page.calls(APPLY))
    expect(matches.map(({ masked }) => masked)).toEqual(['【当事人001】', '【当事人002】']);
  expect(page.calls('ai-collab:finish-batch-export')).toEqual([
    { jobId: 'j', projectMappingPath: '/假名/表.zir' },
  ]);
});

// The table export itself succeeds, and the document is held back because of `leftovers`. Here the
// entry names a text that is still readable, which is a failure; the embedded object in `GAPS` has
// no texts and leads to a question instead.
test('a workbook that leaves a masked name beside its cells stays here, and the reason says where', async () => {
  const leftovers = [{ place: '定义名称', texts: ['张建国'] }];
  const exported = ({ outputPath }: { outputPath?: string }) =>
    ({ success: true, outputPath, mappingCount: 1, replaced: 1, leftovers }) as never;
  const { page, items } = start({ '台账.csv': 'ready' }, {}, { 'excel:export': exported });
  await takeAskedOptions(items[0]);
  await useExport().requestExport();
  expect(page.calls(RELEASE)).toEqual([]);
  expect(page.calls(FAIL)).toEqual([{ jobId: '台账.csv', failureCode: 'TEXT_LEFT_READABLE' }]);
  expect(page.toasts()).toContainEqual(expect.stringContaining('位置：定义名称'));
});
