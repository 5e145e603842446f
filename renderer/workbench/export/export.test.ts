/*
 * Drives exports from the finished review to the apply request and the result shown afterwards,
 * with the back end replaced by handlers. A test sets up its documents with start, which gives
 * them the same text and findings, and then goes one of two ways: exportSingle for one document,
 * or requestExport followed by runBatchExport for a batch. Back-end calls are either answered at
 * once by a handler or held until the test takes them with page.next, which lets it change state
 * while an export is under way. The stores are shared, so a test reads the outcome from the same
 * stores that the export writes to.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { ApplyResult, ApplySuccess } from '#bridge/contract/export.ts';
import { assertReviewedPseudonymPlan } from '#main/service/export/pseudonym-plan.ts';
import { openingSelection } from '#renderer/review/components/export-options.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { createExcelReviewDraft } from '#renderer/views/sheet-review/draft/review-draft.ts';
import { generateMaskedText } from '#shared/entities/masked-text.ts';
import type { MaskedMatch } from '#shared/entities/pii-match.ts';
import { codedError } from '#shared/errors.ts';
import { type BackEnd, startPage } from '#tests/helpers/workbench-page.ts';
import { type BatchItem, createBatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { exportModeFromDraft } from '../documents/export-modes.ts';
import { NOTHING_READ } from '../documents/page-reading.ts';
import { useSession } from '../documents/session.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { entityStatsOf, tokenCollisionsOf } from '../kinds/export/export-plan.ts';
import { getItemEntities } from '../kinds/item-facts.ts';
import { emptyPageDraft } from '../kinds/pages/page-kind.ts';
import { useLeaving } from '../review-file/leaving.ts';
import { materializeBatchPseudonyms, setItemExportMode } from '../unified/document-settings.ts';
import { useExport } from './export.ts';
import { failureTextOf, headlineOf } from './result/export-result.ts';
import { useExportResult } from './result/result-step.ts';
import { useBatchSettings } from './settings/batch-settings.ts';
import { useReadableTexts } from './settings/readable-texts.ts';
import { useExportProgress } from './write/export-progress.ts';
import { useUnconfirmedWrite } from './write/unconfirmed-write.ts';

const APPLY = 'desensitization:apply';
const TEXT = '张建国向李小明借款人民币50万元，电话13812345678。';

/**
 * The position is the first occurrence in TEXT: the phone number starts at 19 and, with 11 digits,
 * ends at 30, which is exclusive. A text that does not occur there gets start -1, so such a match
 * suits only tests that do not depend on its place. An empty original gives 0 to 0.
 */
function found(original: string, type: string): MaskedMatch {
  const start = TEXT.indexOf(original);
  const position = { start, end: start + original.length };
  return { type, original, masked: generateMaskedText(type, original), confidence: 0.9, position, meta: {} };
}

const FINDINGS = [
  found('张建国', 'name_cn'),
  found('李小明', 'name_cn'),
  found('人民币50万元', 'contract_amount'),
  found('13812345678', 'phone'),
];

/**
 * Defaults for the calls around an export. There is no entry for the apply call, so a test either
 * passes its own handler or waits for the request and answers it by hand.
 */
const BACK_END: BackEnd = {
  'auth:has-password': () => ({ hasPassword: true }) as never,
  'workspace:save-recovery': () => ({ success: true, data: {} }) as never,
  'desensitization:select-output-dir': () => ({ canceled: false, outputDir: '/out' }),
  'desensitization:select-save-path': ({ defaultFileName }) => ({
    canceled: false,
    filePath: `/out/${defaultFileName}`,
  }),
};

const written = (result: Partial<ApplyResult> = {}, outputPath = '/out/已脱敏/a.docx'): ApplySuccess => ({
  success: true,
  outputPath,
  result: {
    textLayerNotDeleted: false,
    _formatPreserved: true,
    _formatPreserveError: null,
    _formatPreserveErrorType: null,
    ...result,
  },
});

/**
 * The handlers passed in are spread last and so win over the defaults, even when the value is
 * undefined; that is how a test takes a default answer away and holds the call open.
 */
function start(paths: string[], backEnd: BackEnd = {}, findings = FINDINGS) {
  const page = startPage({ ...BACK_END, ...backEnd });
  // The callback is dropped rather than run, so work put off until the browser is idle does not
  // happen during a test.
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('cancelIdleCallback', () => {});
  const items = useDocuments().add(
    paths.map((path) => {
      // The last segment becomes the name while the path stays whole: 'a/x.docx' is named 'x.docx'
      // but keeps 'a/x.docx' as its relative path, which the folder test relies on.
      const name = path.split('/').at(-1) ?? '';
      const file = {
        name,
        path,
        relativePath: path,
        size: 1,
        type: '.docx',
        sourceRef: { id: path, fileName: name },
      };
      return Object.assign(createBatchItem(file, 'docx'), { documentText: TEXT, detectStatus: 'ready' });
    }),
  );
  for (const item of items) useActiveReview().takeFindings(item, findings, { isFinal: true });
  return { page, items, exporting: useExport(), batch: useBatchSettings() };
}

/**
 * Takes the steps of a user with one document: make it active, finish the review, confirm the
 * options. The dialog's opening selection follows the mode in the draft, and choice overrides
 * single fields of it. The promise settles with the export, so a test that leaves the apply
 * request unanswered must not await it.
 */
function exportSingle(item: BatchItem, choice = {}): Promise<void> {
  useDocuments().activeBatchDocId = item.id;
  useExport().onReviewComplete();
  const shownMode = exportModeFromDraft(item.reviewDraft);
  return useExport().confirmExportOptions({ ...openingSelection({ mode: 'docx', shownMode }), ...choice });
}

/**
 * Gives null while there is no result, which lets a test tell an export without an outcome from
 * one that failed.
 */
const headline = () => {
  const { result } = useExportResult();
  return result && headlineOf(result, useDocuments().isBatch);
};

test('who ends a review without saving it is asked once, by the result itself', async () => {
  const { items } = start(['a.docx'], {
    [APPLY]: () => written(),
    'workspace:discard-recovery': () => ({ success: true, data: null }),
  });
  useDocuments().reviewing = true;
  setItemExportMode(items[0], 'custom_pseudonym');
  // The pseudonyms have to exist before the export, because a first export without them stops at a
  // preview and writes nothing.
  materializeBatchPseudonyms(items);
  useWorkspaceStore().isTouched = true;
  await exportSingle(items[0], { exportMode: 'custom_pseudonym' });
  expect(useExportResult().reviewFileActionRequired).toBe(true);
  await useExportResult().skipReviewFile();
  // With its single document written, skipping the review file closes the result and empties the
  // list as well. Compare the batch with failures further down, which keeps its documents.
  expect([useExportResult().result, useDocuments().batchItems]).toEqual([null, []]);
});

test('the result tells of a file that kept its contents, though the user chose to replace it', async () => {
  // The save dialog returns the path it was offered, but the back end reports a copy with "(2)" in
  // its name. The notice has to name the file that was really written.
  const { items } = start(['a.docx'], { [APPLY]: () => written({}, '/out/a_已脱敏 (2).docx') });
  await exportSingle(items[0]);
  await expect
    .poll(() => useExportResult().result?.items[0].notices)
    .toMatchObject([{ tone: 'warning', title: '脱敏结果已另存为“a_已脱敏 (2).docx”' }]);
});

test('a single export asks before two people share a pseudonym', async () => {
  const { page, items } = start(['a.docx']);
  setItemExportMode(items[0], 'custom_pseudonym');
  materializeBatchPseudonyms(items);
  // Both names get the same locked value by hand, so one token would stand for two people.
  useActiveReview().editFindings(items[0], (draft) => ({
    ...draft,
    pseudonymEntries: draft.pseudonymEntries.map((entry) =>
      /张建国|李小明/.test(entry.key) ? { ...entry, currentValue: '【某甲】', locked: true } : entry,
    ),
  }));
  const refused = exportSingle(items[0], { exportMode: 'custom_pseudonym' });
  await expect.poll(() => useConfirmStore().active?.title).toBe('人名假名串对应多个原文');
  useConfirmStore().cancel();
  await refused;
  expect(useExport().running).toBe(false);

  // The refusal must not be remembered as an answer: the same question comes again, and only
  // confirming it lets the request go out. That request stays unanswered, hence the void.
  void exportSingle(items[0], { exportMode: 'custom_pseudonym' });
  await expect.poll(() => useConfirmStore().active?.title).toBe('人名假名串对应多个原文');
  useConfirmStore().confirm();
  await page.next(APPLY);
});

// In the first row one name occurs in the file name alone and is masked there, while the other was
// rejected in the review and stays readable, as does the organisation. In the second row the
// search throws, so a name known from the file name alone stays readable; the one among the
// document's findings is still masked, and a toast asks the user to check.
test.each([
  [
    '贺兰芝向建设银行借款，李小明担保.docx',
    () => ['贺兰芝', '李小明'].map((text) => ({ type: 'name_cn', text })),
    '贺＊＊向建设银行借款，李小明担保_已脱敏.docx',
    [],
  ],
  [
    '贺兰芝诉张建国.docx',
    () => {
      throw new Error('no model');
    },
    '贺兰芝诉张＊＊_已脱敏.docx',
    ['未能检查文件名和文件夹名中的姓名，导出后请核对名称'],
  ],
])(
  '%s leaves without whom only its name tells, but with whom the user leaves readable',
  async (name, find, masked, toasts) => {
    const { page, items } = start([name], {
      'desensitization:find-names-in-file-names': () => [...find(), { type: 'org_name', text: '建设银行' }],
    });
    useActiveReview().editFindings(items[0], (draft) => ({
      ...draft,
      entities: draft.entities.map((one) =>
        one.text === '李小明' ? { ...one, meta: { reviewState: { status: 'rejected' } } } : one,
      ),
    }));
    void exportSingle(items[0]);
    await page.next(APPLY);
    expect(page.calls('desensitization:select-save-path')).toEqual([{ defaultFileName: masked }]);
    expect(page.toasts()).toEqual(toasts);
  },
);

// Every match made here carries the same token unless told otherwise, so an empty list means that
// the originals were taken for one and the same party. The subject id says which originals belong
// together within a document.
test('neither may two numbers, nor a number and a name', () => {
  const match = (type: string, original: string, subjectId: string, masked = '【甲】'): MaskedMatch => ({
    ...found(original, type),
    masked,
    meta: { pseudonym: true, subjectId },
  });
  const collisionsOf = (...matches: MaskedMatch[]) =>
    tokenCollisionsOf(matches).map(({ token, originals }) => [token, ...originals]);
  const phones = ['13800138000', '13912345678'] as const;
  expect(collisionsOf(match('phone', phones[0], 'a'), match('phone', phones[1], 'b'))).toEqual([
    ['【甲】', ...phones],
  ]);
  expect(collisionsOf(match('phone', phones[0], 'a'), match('name_cn', '张建国', 'b'))).toHaveLength(1);
  // The same digits with a space and a line break in them are one number, although the subject ids
  // differ.
  const otherwiseWritten = match('phone', '138 0013\n8000', 'of another document');
  expect(collisionsOf(match('phone', phones[0], 'a'), otherwiseWritten)).toEqual([]);
  const fullName = match('org_name', '北京晨曦科技有限公司', 'a');
  expect(collisionsOf(fullName, match('org_name', '晨曦公司', 'a'))).toEqual([]);
  // Another document that names both, and one that knows the short name alone.
  const elsewhere = [match('org_name', '北京晨曦科技有限公司', 'b'), match('org_name', '晨曦科技公司', 'b')];
  // Five matches under three subjects, and no collision: the long name stands under both a and b,
  // and the short name under both a and c, so they are connected through a.
  const shortName = match('org_name', '晨曦公司', 'a');
  const alone = match('org_name', '晨曦公司', 'c');
  expect(collisionsOf(fullName, shortName, ...elsewhere, alone)).toEqual([]);
  // Here the short name stands under a and under d, whose long names differ. It could mean either
  // company, so the shared token is reported.
  const namesake = [match('org_name', '上海晨曦贸易有限公司', 'd'), match('org_name', '晨曦公司', 'd')];
  expect(collisionsOf(fullName, shortName, ...namesake)).toHaveLength(1);
  expect(collisionsOf(match('name_cn', '宋知礼', 'a'), match('name_cn', '知礼', 'a'))).toEqual([]);
  // A nickname goes with a full name under the same subject id. Under different ids the same pair
  // counts as two people, even though the surname agrees.
  const called = match('name_cn', '老顾', 'a');
  expect(collisionsOf(match('name_cn', '顾明远', 'a'), called)).toEqual([]);
  expect(collisionsOf(match('name_cn', '顾明远', 'b'), called)).toHaveLength(1);
  // By a merge of the user's.
  expect(collisionsOf(match('name_cn', '李小明', 'a'), called)).toEqual([]);
  for (const names of [
    ['沈佳怡', '小沈', '沈会计'],
    ['John Smith', 'Smith', '约翰·史密斯', '史密斯'],
  ])
    expect(collisionsOf(...names.map((name) => match('name_cn', name, 'a')))).toEqual([]);
});

// The line break inside a name is ignored when distinct names are counted, so three findings make
// two names and three occurrences. Pictures have no text to compare: two empty originals remain
// two, instead of merging into one.
test('the result counts as the preview does: a name once, though a line ends in it, and each picture', () => {
  const names = ['欧阳建国', '欧阳\n建国', '李小明'].map((name) => found(name, 'name_cn'));
  const pictures = [found('', 'image'), found('', 'image')];
  expect(entityStatsOf([...names, ...pictures])).toMatchObject([
    { uniqueCount: 2, occurrenceCount: 3 },
    { uniqueCount: 2, occurrenceCount: 2 },
  ]);
});

test('the button says that it works while one document is searched for readable texts', async () => {
  // Without a handler the search stays open until the test answers it, so the flag can be seen
  // while it is true. An empty answer then lets the confirmation of the attached view run, exactly
  // once.
  const { page, items, exporting } = start(['a.docx'], { 'desensitization:find-known-names': undefined });
  useDocuments().activeBatchDocId = items[0].id;
  const view = { getReviewDraft: () => items[0].reviewDraft, triggerConfirm: vi.fn() };
  useActiveReview().attachView(items[0], view as never);
  const asked = exporting.requestExport();
  await expect.poll(() => exporting.searching).toBe(true);
  (await page.next('desensitization:find-known-names')).answer([[]]);
  await asked;
  expect([exporting.searching, view.triggerConfirm.mock.calls.length]).toEqual([false, 1]);
});

// These tests look at the request itself, since that decides what ends up masked in the file.
describe('what is sent', () => {
  test.each([
    ['default_star', ['张**', '138****5678'], 0],
    ['full_star', ['***', '***********'], 0],
    ['custom_pseudonym', [expect.stringMatching(/^【.+】$/), '【联系001】'], 3],
  ] as const)('%s, for a document that was never opened', async (mode, [name, phone], tokenCount) => {
    const { page, items, exporting, batch } = start(['a.docx', 'b.docx']);
    // One name is deleted and rejected in the first document but still masked in the second. That
    // difference raises the question about readable texts, and the empty answer leaves the name
    // readable, so three matches are sent instead of four.
    useActiveReview().editFindings(items[0], (draft) => ({
      ...draft,
      entities: draft.entities.map((entity) =>
        entity.text === '李小明'
          ? { ...entity, deleted: true, meta: { reviewState: { status: 'rejected' } } }
          : entity,
      ),
    }));
    await exporting.requestExport();
    batch.setExportModeFromDialog({ id: items[0].id, mode });
    void exporting.runBatchExport();
    // The other document masks it.
    await expect.poll(() => useReadableTexts().question).toMatchObject([{ text: '李小明' }]);
    useReadableTexts().answer([]);
    const { request } = await page.next(APPLY);

    expect(request.matches.map(({ original, masked }) => [original, masked])).toEqual([
      ['张建国', name],
      ['人民币50万元', expect.not.stringContaining('50')],
      ['13812345678', phone],
    ]);
    expect(request.pseudonymExportMode).toBe(mode);
    // Only tokens can be restored: the star modes send none, while the pseudonym mode sends one
    // each for the name, the amount and the phone number. The name of the table is set only when
    // there is something to put into it.
    expect(Object.keys(request.reviewedPseudonymPlan?.restores ?? {})).toHaveLength(tokenCount);
    expect(request.pseudonymTableName).toBe(tokenCount > 0 ? 'a_假名表' : undefined);
    // Serialising drops undefined fields and copies the rest, so the main process's own check runs
    // on plain data rather than on the objects of the store.
    const arrived = JSON.parse(JSON.stringify(request));
    assertReviewedPseudonymPlan(arrived.reviewedPseudonymPlan, arrived.matches, tokenCount > 0);
  });

  test('in the mixed mode only tokens go into the table, and shared names are asked about', async () => {
    const { page, items, exporting, batch } = start(['a.docx', 'b.docx']);
    const pseudonymTypeActions = { phone: 'full_star', contract_amount: 'amount_fuzz' } as const;
    useActiveReview().editFindings(items[0], (draft) => ({ ...draft, pseudonymTypeActions }));
    await exporting.requestExport();
    batch.setExportModeFromDialog({ id: items[0].id, mode: 'selective_pseudonym' });
    // Done after the mode is set, because mapping over a draft without entries would change
    // nothing. The two names then share one token, which leads to the question and leaves a single
    // key in the table, while the starred number and the blurred amount have none.
    useActiveReview().editFindings(items[0], (draft) => ({
      ...draft,
      pseudonymEntries: draft.pseudonymEntries.map((entry) =>
        entry.entityType === 'name_cn' ? { ...entry, currentValue: '【某人】', locked: true } : entry,
      ),
    }));
    void exporting.runBatchExport();
    await expect
      .poll(() => useConfirmStore().active?.description)
      .toContain('「【某人】」同时对应 “张建国” 与 “李小明”');
    useConfirmStore().confirm();
    const { request } = await page.next(APPLY);

    expect(request.matches.map(({ masked }) => masked)).toEqual([
      '【某人】',
      '【某人】',
      expect.stringMatching(/约.*50万/),
      '***********',
    ]);
    expect(Object.keys(request.reviewedPseudonymPlan?.restores ?? {})).toEqual(['【某人】']);
  });

  test('a person has one token in a Word file, whether or not the role or the surname stands before it', async () => {
    const { page, items, exporting, batch } = start(['a.docx', 'b.docx'], {}, []);
    const documentText = '原告：张建国，男。\n被告：李小明，男。\n张建国诉称借款未还，建国已签字。';
    Object.assign(items[0], { documentText, selectedRouteKey: 'pleading' });
    items[1].documentText = '';
    const name = { ...FINDINGS[0], position: { start: 3, end: 6 } };
    // Searching with the comma in front skips the given name inside the full names; adding 1 steps
    // over the comma. It is found at 29, so the given name runs from 30 to 32.
    const at = documentText.indexOf('，建国') + 1;
    const given = { ...name, original: '建国', position: { start: at, end: at + 2 } };
    useActiveReview().takeFindings(items[0], [name, given], { isFinal: true });
    await exporting.requestExport();
    batch.setExportModeFromDialog({ id: items[0].id, mode: 'custom_pseudonym' });
    void exporting.runBatchExport();
    const { request } = await page.next(APPLY);
    // The entry in the preview carries the role, but the tokens sent do not. Two findings went in
    // and three matches come out, because the full name also occurs in the third line of the text,
    // and all three share one token.
    expect(items[0].reviewDraft?.pseudonymEntries[0].currentValue).toBe('【原告张某】');
    expect(request.matches.map(({ masked }) => masked)).toEqual(['【张某】', '【张某】', '【张某】']);
  });

  test('a given name shows nothing of itself where another document has the whole one', async () => {
    const { page, items, exporting } = start(['a.docx', 'b.docx'], {}, []);
    const name = { ...FINDINGS[0], position: { start: 0, end: 3 } };
    useActiveReview().takeFindings(items[1], [name], { isFinal: true });
    items[0].documentText = '建国已签字，小张在场。';
    // As an earlier version has stored it.
    const given = { ...name, original: '建国', masked: '建*', position: { start: 0, end: 2 } };
    // The contrast to the given name: its mask keeps a first character that is no part of the
    // whole name's given name, so it is sent as it was stored. The stored mask of the given name
    // would show one of its characters and becomes two stars.
    const nickname = { ...name, original: '小张', masked: '小*', position: { start: 6, end: 8 } };
    useActiveReview().takeFindings(items[0], [given, nickname], { isFinal: true });
    await exporting.requestExport();
    void exporting.runBatchExport();
    const { request } = await page.next(APPLY);
    expect(request.matches.map(({ masked }) => masked)).toEqual(['**', '小*']);
  });

  test('nor does its pseudonym, even if that was made before the whole one was known', async () => {
    const { page, items, exporting } = start(['a.docx', 'b.docx'], {}, []);
    items[0].documentText = '建国已签字。';
    const given = { ...FINDINGS[0], original: '建国', position: { start: 0, end: 2 } };
    useActiveReview().takeFindings(items[0], [given], { isFinal: true });
    // The order matters: the pseudonym is made while the second document still has no findings, so
    // its first character passes for a surname. Once the whole name is known there, the export
    // must replace that character, and the number 1 stays.
    setItemExportMode(items[0], 'custom_pseudonym');
    materializeBatchPseudonyms([items[0]]);
    expect(items[0].reviewDraft?.pseudonymEntries[0].currentValue).toBe('【建某1】');
    const name = { ...FINDINGS[0], position: { start: 0, end: 3 } };
    useActiveReview().takeFindings(items[1], [name], { isFinal: true });
    await exporting.requestExport();
    void exporting.runBatchExport();
    const { request } = await page.next(APPLY);
    expect(request.matches.map(({ masked }) => masked)).toEqual(['【某某1】']);
  });

  test('a seal in a picture, which has no place in the text, is masked', async () => {
    const meta = {
      region: 'image_ocr',
      imagePath: 'word/media/1.png',
      imageBbox: { x: 1, y: 1, width: 9, height: 9 },
      no_text_replace: true,
    };
    // The range is empty and the original does not occur in the text, so a filter by text position
    // would drop it. It has to arrive as the fifth match with its picture path and box intact,
    // since these are what locate it.
    const seal = {
      type: 'seal',
      original: '印章',
      masked: '█',
      confidence: 1,
      position: { start: 0, end: 0 },
      meta,
    };
    const { page, items } = start(['a.docx'], {}, [...FINDINGS, seal]);
    void exportSingle(items[0]);
    const { request } = await page.next(APPLY);
    expect(request.matches).toHaveLength(5);
    expect(request.matches.find(({ type }) => type === 'seal')?.meta).toMatchObject(meta);
  });
});

describe('one document', () => {
  test('is written once, and what stayed readable is no success, also in the report', async () => {
    const { page, items } = start(['合同.docx']);
    // Two confirmations at the same moment must lead to one write. The expected array of calls has
    // one element, so a second call would fail the test.
    const done = Promise.all([exportSingle(items[0]), exportSingle(items[0])]);
    // The back end reports success, yet two occurrences of a name stayed readable. The headline
    // turns into an error, and the report receives the same findings.
    const unmaskedFindings = [{ type: 'name_cn', text: '张建国', place: 'drawing' as const, count: 2 }];
    const apply = await page.next(APPLY);
    apply.answer(written({ unmaskedFindings }, '/out/合同_已脱敏.docx'));
    await done;

    expect(page.calls(APPLY)).toMatchObject([{ outputPath: '/out/合同_已脱敏.docx' }]);
    expect(headline()).toEqual({ tone: 'error', title: '文件已生成，但仍有内容未脱敏' });
    void useExportResult().writeReport();
    const { request } = await page.next('desensitization:generate-reports');
    expect(request).toMatchObject({ outputDir: '/out', results: [{ unmaskedFindings }] });
    expect(request.enabledRules).toEqual(expect.arrayContaining(['姓名', '印章']));
  });

  // Each row changes one field of an otherwise good result and expects exactly one notice. The
  // notice alone does not decide the tone: removed linked pictures warn, whereas removed
  // properties and linked sites leave the export a success. An error text about the format is
  // enough for a warning even with the preserved flag still true.
  test.each<[Partial<ApplyResult>, string]>([
    [{ uncheckedImages: 1 }, 'warning'],
    [{ keptComments: 1 }, 'warning'],
    [{ unexaminedContent: { embeddedFiles: 0, chartsWithNumbers: 1 } }, 'warning'],
    [{ unexaminedContent: { embeddedFiles: 1, chartsWithNumbers: 0 } }, 'warning'],
    [{ emptiedFiles: 1 }, 'warning'],
    [{ _formatPreserveError: 'spawn failed' }, 'warning'],
    [{ removedHiddenData: ['linked-pictures'] }, 'warning'],
    [{ removedHiddenData: ['properties'] }, 'success'],
    [{ linkedSites: ['law.cn'] }, 'success'],
  ])('%o is shown, as %s', async (result, tone) => {
    const { items } = start(['a.docx'], { [APPLY]: () => written(result) });
    await exportSingle(items[0]);
    expect(headline()?.tone).toBe(tone);
    expect(useExportResult().result?.items[0].notices).toHaveLength(1);
  });

  // Nothing was materialised beforehand, so the first confirmation only creates the pseudonyms and
  // asks the user to look at them.
  test('pseudonyms that were never previewed are not exported', async () => {
    const { page, items } = start(['a.docx']);
    await exportSingle(items[0], { exportMode: 'custom_pseudonym' });
    expect(page.toasts()).toEqual(['已生成假名预览，请核对后再次导出']);
    expect(page.calls(APPLY)).toEqual([]);
  });

  test('a lost answer is fetched, not written again; without a receipt exports stay blocked after a restart', async () => {
    // Only setTimeout is faked. The interval below therefore runs in real time and pushes the
    // faked clock on by 500 ms every 5 ms, so the waits between two enquiries pass quickly.
    vi.useFakeTimers({ toFake: ['setTimeout'], shouldAdvanceTime: true, advanceTimeDelta: 5 });
    onTestFinished(() => void vi.useRealTimers());
    const receipts = [{ state: 'running' }, { state: 'completed', receipt: written() }] as const;
    let asked = 0;
    const { page, items } = start(['a.docx'], {
      [APPLY]: () => {
        throw codedError('BRIDGE_CLOSED', '与后台的连接已断开');
      },
      'desensitization:get-apply-result': () => receipts[asked++] ?? { state: 'unknown' },
    });
    const exportHurried = async () => {
      const hurry = setInterval(() => vi.advanceTimersByTime(500), 5);
      await exportSingle(items[0]).finally(() => clearInterval(hurry));
    };
    await exportHurried();
    expect([headline()?.title, page.calls(APPLY).length]).toEqual(['导出成功', 1]);

    await useExportResult().returnToReview();
    await exportHurried();
    expect(headline()).toBeNull();
    // The unconfirmed write has to outlast the reload, or a new export could write the same file
    // twice.
    page.reload();
    await useExport().requestExport();
    expect(page.toasts()).toEqual(['上一笔文件写入结果尚未确认，请先核对，勿重复导出']);

    // Sets the counter back to the completed receipt. The second reload then shows that the
    // cleared state was stored too, not just changed in memory.
    asked = 1;
    await useUnconfirmedWrite().recheckUnconfirmedApply();
    page.reload();
    expect(useUnconfirmedWrite().unconfirmedApply).toBeNull();
  });
});

const UNREAD_TABLE: Partial<BatchItem> = {
  fileKind: 'excel',
  reviewDraft: { ...createExcelReviewDraft(), automaticDetectionIncomplete: true },
};

const TURNED_PAGE: Partial<BatchItem> = {
  fileKind: 'pdf',
  reviewDraft: {
    ...emptyPageDraft('pdf', { profile: null, mode: 'default_star' }),
    manualOnlyRotationPages: [1],
  },
};

describe('a batch', () => {
  // Each row leaves a different kind of unfinished detection on the first document only, which is
  // enough to raise the question for the batch.
  test.each<[string, Partial<BatchItem>, string]>([
    [
      'seals that nobody has searched for',
      { pages: { ...NOTHING_READ, sealProgress: { status: 'deferred', completedPageNumbers: [] } } },
      '有 1 份文档的印章自动检查未完成',
    ],
    [
      'a seal that nobody has searched for in a picture',
      { fileKind: 'image', pages: { ...NOTHING_READ, uncheckedVisualTypes: ['seal'] } },
      '有 1 份文档的印章自动检查未完成',
    ],
    [
      'pages that nothing has read',
      { fileKind: 'pdf', pages: { ...NOTHING_READ, targetPages: [1] } },
      '仅应用已有遮盖',
    ],
    ['rules that could not be read', { missingRulePacks: ['金融'] }, '仅应用已有遮盖'],
    ['names that the model has not looked for', { hasOnlyRules: true }, '仅应用已有遮盖'],
    ['cells that nothing has read', UNREAD_TABLE, '仅应用已有遮盖'],
    ['a page that has lost its marks when it was turned', TURNED_PAGE, '仅应用已有遮盖'],
  ])('opens its dialog only when the user has confirmed %s', async (_, changes, description) => {
    const { items, exporting, batch } = start(['a.docx', 'b.docx']);
    Object.assign(items[0], changes);
    // Cancelling comes first on purpose: the dialog must stay closed, and the next request must
    // ask again instead of reusing the earlier answer.
    for (const answer of ['cancel', 'confirm'] as const) {
      const asked = exporting.requestExport();
      await expect.poll(() => useConfirmStore().active?.description).toContain(description);
      useConfirmStore()[answer]();
      await asked;
      expect(batch.open).toBe(answer === 'confirm');
    }
  });

  test('goes on after a failure and after a changed document, and keeps the review', async () => {
    const { page, items, exporting } = start(['a.docx', 'b.docx', 'c.docx']);
    // A detection session makes this document count as freshly imported, while those without one
    // go out as restored.
    items[2].detectSessionId = 'session';
    await exporting.requestExport();
    const done = Promise.all([exporting.runBatchExport(), exporting.runBatchExport()]);
    const first = await page.next(APPLY);
    // Arrives while the first document is still being written, so the second no longer matches
    // what was confirmed and is passed over. The next apply request is therefore the third
    // document's.
    useActiveReview().takeFindings(items[1], [found('借款', 'other')]);
    first.answer({ success: false, error: '写入失败', errorCode: 'ENOSPC', targetFolder: '/out' });
    (await page.next(APPLY)).answer(written());
    await done;

    expect(page.calls(APPLY)).toMatchObject([
      { fileName: 'a.docx', emptyIntersectionContext: { route: 'batch', session: 'restored' } },
      { fileName: 'c.docx', emptyIntersectionContext: { route: 'batch', session: 'fresh_import' } },
    ]);
    expect(headline()?.title).toBe('批量导出结束，2 项未完成');
    const { result } = useExportResult();
    expect(result?.failedItems.map((failure) => failureTextOf(result, failure))).toEqual([
      '输出磁盘空间不足，请释放空间或改存其他磁盘。（保存位置：/out，ENOSPC）',
      '确认后审查内容或识别状态发生变化，本次未导出；请重新核对导出范围',
    ]);
    await useExportResult().skipReviewFile();
    // Two of three documents were not exported, so skipping the review file must not discard the
    // list.
    expect(useDocuments().batchItems).toHaveLength(3);
  });

  test('is previewed as its dialog says, also where the mode that was chosen was there already', async () => {
    const { items, exporting, batch } = start(['a.docx', 'b.docx']);
    // Gives the documents different modes, so that the choice changes one of them and finds the
    // other already set. Both must end up marked as previewed.
    setItemExportMode(items[1], 'full_star');
    await exporting.requestExport();
    const chosen = batch.applyExportModeToScope({ scope: 'docx', mode: 'default_star' });
    await expect.poll(() => useConfirmStore().active?.title).toBe('确认批量修改脱敏方式');
    useConfirmStore().confirm();
    await chosen;
    for (const { reviewDraft } of items)
      expect(reviewDraft).toMatchObject({ exportMaskingMode: 'partial', hasVisitedPreview: true });
  });

  test('that changed behind its dialog is confirmed anew; a document left out keeps the review open', async () => {
    const { page, items, exporting, batch } = start(['a.docx', 'b.docx'], { [APPLY]: () => written() });
    await exporting.requestExport();
    batch.removeFromExport(items[1].id);
    expect(batch.summary).toBe('本次将导出 1/2 份文档。另有 1 份未选择，不包含在本次导出中。');
    // Changes the one document still selected after the dialog opened. The first run stops with a
    // toast and writes nothing; the second counts as the new confirmation and sends five matches,
    // the four original ones and the added one.
    useActiveReview().takeFindings(items[0], [found('借款', 'other')]);
    await exporting.runBatchExport();
    expect([page.toasts(), page.calls(APPLY)]).toEqual([
      ['审查内容已更新，请核对新的导出范围后再次确认'],
      [],
    ]);

    await exporting.runBatchExport();
    expect(page.calls(APPLY)[0].matches).toHaveLength(5);
    await useExportResult().close();
    expect([useExportResult().result, useDocuments().batchItems.length]).toEqual([null, 2]);
  });

  test('offers to read the pictures of its Word files, and what is found there is looked at first', async () => {
    const { page, items, exporting } = start(['a.docx', 'b.docx'], { [APPLY]: () => written() });
    // Only this document has a picture, so only this one is read. What is found there changes its
    // review, so the run ends before the first write and the user has to confirm the new scope.
    items[1].docxImageScan = { ...items[1].docxImageScan, count: 1 };
    await exporting.requestExport();
    const asked = exporting.runBatchExport();
    await expect.poll(() => useConfirmStore().active?.confirmText).toBe('尝试识别');
    useConfirmStore().confirm();
    const reading = await page.next('desensitization:recognize-docx-images');
    expect(reading.request.fileName).toBe('b.docx');
    reading.answer({ success: true, matches: [found('借款', 'other')], ocrImageInfos: [] } as never);
    await asked;
    expect(page.toasts()).toContain('审查内容已更新，请核对新的导出范围后再次确认');
    expect([page.calls(APPLY), getItemEntities(items[1]).length]).toEqual([[], 5]);
  });

  test('that outlives its review shows no result over the next one', async () => {
    const { page, exporting, batch, items } = start(['a.docx', 'b.docx']);
    await exporting.requestExport();
    batch.removeFromExport(items[1].id);
    const done = exporting.runBatchExport();
    const write = await page.next(APPLY);
    // The review is left while the write is pending. Its answer still arrives and has to be
    // accepted, but must not open a result over the start page; a toast points to the files
    // instead.
    await useSession().resetToHome();
    write.answer(written());
    await done;
    expect(useExportResult().result).toBeNull();
    expect(page.toasts()).toEqual(['上一项审查的导出已中止，请核对输出目录中已生成的文件']);
  });

  test('keeps its review while the folder is chosen, and writes nothing once its preparation was ended', async () => {
    const { page, exporting } = start(['a.docx', 'b.docx'], {
      'desensitization:select-output-dir': undefined,
    });
    await exporting.requestExport();
    const done = exporting.runBatchExport();
    const dialog = await page.next('desensitization:select-output-dir');
    // While the folder dialog is open the review cannot be left. After the preparation is stopped,
    // a folder chosen late must not start a write.
    expect(await useLeaving().exitReview()).toBe(false);
    exporting.stopPreparation();
    dialog.answer({ canceled: false, outputDir: '/out' });
    await done;
    expect([page.calls(APPLY), exporting.running]).toEqual([[], false]);
  });

  test('of a folder lists every file without the names of parties, also when it is cancelled', async () => {
    // The first two names differ only in case, which many file systems treat as the same file.
    // Laid out flat, they would meet in one folder, so the second gets a number.
    const { page, items, exporting, batch } = start(['a/x.docx', 'b/X.docx', '诉张建国.docx', 'z.docx'], {
      'desensitization:create-folder-output': () => ({
        success: true,
        exportSessionId: 's',
        outputRoot: '/r',
      }),
      'desensitization:resolve-folder-output-path': ({ relativePath }) => ({
        success: true,
        outputPath: `/r/${relativePath}`,
      }),
      'desensitization:write-folder-manifest': () => ({ success: true, manifestPath: '', outputRoot: '/r' }),
    });
    const skippedItems = [
      { relativePath: '李小明/空', extension: '', reasonCode: 'empty_directory', reasonText: '空文件夹' },
    ];
    useDocuments().folderBatch = {
      scanSessionId: 'scan',
      sourceRootName: '张建国案卷',
      scannedAt: '',
      skippedItems,
    };
    items[3].detectStatus = 'error';
    await exporting.requestExport();
    batch.folderOrganization = 'flat';
    const done = exporting.runBatchExport();
    const first = await page.next(APPLY);
    first.answer(written({}, first.request.outputPath));
    const second = await page.next(APPLY);
    expect(second.request.outputPath).toBe('/r/X_已脱敏 (2).docx');

    const { requestId } = second.request;
    page.send('desensitization:progress', { requestId, type: 'page', message: '正在保存…', sequence: 2 });
    // Progress is ordered by sequence, not by arrival: the message numbered 1 comes after number 2
    // and is ignored.
    page.send('desensitization:progress', { requestId, type: 'page', message: '迟到的', sequence: 1 });
    expect(useExportProgress().exportOverlayText).toBe('正在保存…');
    useExportProgress().cancelExport();
    expect(page.calls('desensitization:cancel')).toEqual([{ requestId }]);
    second.answer({ success: false, canceled: true, error: '已取消当前任务' });
    await done;

    expect(page.calls('desensitization:create-folder-output')[0].sourceRootName).toBe('张＊＊案卷');
    const [manifest] = page.calls('desensitization:write-folder-manifest');
    // Neither name may appear anywhere in the manifest, which covers the skipped folder and the
    // file that was never started as well as the written ones.
    expect(JSON.stringify(manifest)).not.toMatch(/张建国|李小明/);
    expect(manifest.entries).toMatchObject([
      { status: 'skipped', entryType: 'empty_directory', sourceRelativePath: '李＊＊/空' },
      { status: 'success', outputRelativePath: 'x_已脱敏.docx', sensitiveCount: 4 },
      { status: 'canceled' },
      { status: 'canceled' },
      { status: 'skipped', reasonCode: 'recognition_failed' },
    ]);
    // Cancelling counts both the running file and the one not yet begun, hence two. The empty
    // folder and the file with failed recognition are skipped and appear in none of the three
    // numbers.
    expect(page.toasts()).toEqual(['已停止后续导出：完成 1 份、失败 0 份、取消 2 份；已完成文件保留']);
  });
});
