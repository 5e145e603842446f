import { expect, test, vi } from 'vitest';
import type { TableExportResult } from '#bridge/contract/excel.ts';
import { openingSelection } from '#renderer/review/components/export-options.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { createExcelReviewDraft } from '#renderer/views/sheet-review/draft/review-draft.ts';
import type { ExcelReviewDraft } from '#renderer/views/sheet-review/sheet-review-contract.ts';
import { doAtOnce } from '#shared/long-work.ts';
import type { ExcelRecognitionProgress } from '#shared/tables/recognition-progress.ts';
import { RecognitionPublisher } from '#shared/tables/recognition-updates.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import { emptySheet } from '#shared/tables/workbook.ts';
import { validateDocumentV2 } from '#shared/workspace/validate-document-v2.ts';
import { type BackEnd, startPage } from '#tests/helpers/workbench-page.ts';
import { useEntityScope } from '../detection/entity-scope.ts';
import { useDetectionQueue } from '../detection/queue.ts';
import { createBatchItem, sheetDraftOf } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useSession } from '../documents/session.ts';
import { useExport } from '../export/export.ts';
import { type BatchExportFailure, headlineOf } from '../export/result/export-result.ts';
import { useExportResult } from '../export/result/result-step.ts';
import { useBatchSettings } from '../export/settings/batch-settings.ts';
import { useTableRecovery } from '../export/tables/table-recovery.ts';
import { exportedTableRowOf } from '../export/tables/table-rows.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { batchItemStatusText, countSensitiveEntities } from '../kinds/item-facts.ts';
import { restoreExcelDocument, storeExcelDocument } from '../kinds/stored/excel.ts';
import { tablePlanWork } from '../kinds/tables/table-plan.ts';
import { useSnapshot } from '../review-file/snapshot.ts';
import { useTableHosting } from './table-hosting.ts';

const sourceRef = { id: 'source', fileName: '名单.csv' };
const book = { sourceFingerprint: '', sheets: [emptySheet('1', '名单', '')], warnings: [], cellCount: 2 };
const IMPORTED = {
  success: true as const,
  documents: [{ sessionId: 's', fileName: '名单.csv', sourceRef, book }],
  failures: [],
};
const WRITTEN: TableExportResult = {
  outputPath: '/out/名单.csv',
  mappingPath: '/t',
  mappingCount: 1,
  replaced: 1,
  leftovers: [],
};
const NAME: TableEntity = {
  id: 'a',
  sheetId: '1',
  cellRef: 'A1',
  type: 'name_cn',
  text: '王建国',
  start: 0,
  end: 3,
  target: 'value',
  replacement: '',
  action: 'pseudonym',
  deleted: false,
  selected: true,
  manual: false,
};

function start(backEnd: BackEnd = { 'excel:import': () => IMPORTED }) {
  const page = startPage({
    'auth:has-password': () => ({ hasPassword: true }) as never,
    'desensitization:select-output-dir': () => ({ canceled: false, outputDir: '/out' }),
    'excel:release': () => ({ success: true }),
    ...backEnd,
  });
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('cancelIdleCallback', () => {});
  const [item] = useDocuments().add([
    createBatchItem({ name: '名单.csv', size: 1, type: '.csv', sourceRef }, 'excel'),
  ]);
  return { page, item, done: useDetectionQueue().enqueue([item]) };
}

/** A list in which the name was found. */
async function startFound(entities = [NAME]) {
  const { page, item, done } = start();
  (await page.next('excel:detect')).answer({ success: true, entities, automaticDetectionIncomplete: false });
  await done;
  return { page, item };
}

async function exportBoth() {
  const { page, item } = await startFound();
  useExport().onReviewComplete();
  const exported = useExport().confirmExportOptions(
    openingSelection({ mode: 'excel', shownMode: 'custom_pseudonym', initialTableOutput: 'both' }),
  );
  return { page, item, exported, step: useExportResult() };
}

/** What the back end publishes of a run over two cells. */
function startRun(page: ReturnType<typeof startPage>, requestId = '') {
  const progress: ExcelRecognitionProgress = {
    schemaVersion: 1,
    status: 'running',
    processedCells: 0,
    totalCells: 2,
    ranges: [0, 1].map((row) => ({
      sheetId: '1',
      range: { r1: row, r2: row, c1: 0, c2: 0 },
      cellCount: 1,
      status: 'running',
    })),
    checkpoint: { fingerprint: 'a'.repeat(64), chunks: [] },
  };
  const publisher = new RecognitionPublisher<TableEntity>(progress, {
    storage: 'memory',
    incrementalProgress: true,
    onProgress: (update, entities) =>
      page.send('excel:recognition-progress', {
        sessionId: 's',
        requestId,
        progress: update,
        entities,
      }),
  });
  return { progress, publisher };
}

test('a stopped recognition keeps its marks, and the next goes on from its checkpoint', async () => {
  const { page, item, done } = start();
  const first = await page.next('excel:detect');
  expect(first.request.enabledTypes).toEqual(expect.arrayContaining(['name_cn', 'other']));
  expect(first.request.enabledTypes).not.toContain('contract_amount');
  const { progress, publisher } = startRun(page, first.request.requestId);
  publisher.publishRecognitionProgress();
  progress.ranges[0].status = 'complete';
  progress.processedCells = 1;
  progress.checkpoint?.chunks.push({ index: 0, matches: [] });
  publisher.markRangeChanged(0);
  publisher.publishRecognitionProgress([NAME]);
  first.answer({ success: false, error: '已取消', errorCode: 'TASK_CANCELLED' });
  await done;
  expect([item.detectStatus, batchItemStatusText(item), page.toasts()]).toEqual([
    'ready',
    '识别已停止 · 1/2 格，可先人工审查',
    [],
  ]);
  expect(sheetDraftOf(item)?.entities).toMatchObject([{ replacement: '【姓名001】' }]);

  useDocuments().reviewing = true;
  expect(await useSnapshot().buildActiveWorkspaceSnapshot()).toBe(true);
  void useDetectionQueue().enqueue([item]);
  const { request } = await page.next('excel:detect');
  // Under other rules the back end would start over.
  expect(request.workspaceCorrections).toEqual(first.request.workspaceCorrections);
  expect(request.resumeProgress).toMatchObject({
    status: 'canceled',
    ranges: [{ status: 'complete' }, { status: 'pending' }],
    checkpoint: { chunks: [{ index: 0 }] },
  });
  expect(page.calls('excel:import')).toHaveLength(1);
});

test('the answer only names the marks that stand, and what the user decides meanwhile holds', async () => {
  const { page, item, done } = start();
  const { request, answer } = await page.next('excel:detect');
  const { progress, publisher } = startRun(page, request.requestId);
  const marks = ['王建国', '王建', '李秀英'].map((text, at) => ({
    ...NAME,
    id: text,
    cellRef: `A${at + 1}`,
    text,
  }));
  publisher.publishRecognitionProgress();
  publisher.publishRecognitionProgress(marks);
  await expect.poll(() => sheetDraftOf(item)?.entities).toHaveLength(3);
  progress.status = 'complete';
  progress.processedCells = 2;
  for (const index of [0, 1]) {
    progress.ranges[index].status = 'complete';
    progress.checkpoint?.chunks.push({ index, matches: [] });
    publisher.markRangeChanged(index);
  }
  publisher.publishRecognitionProgress();
  answer({ success: true, entities: [], places: [0, 2], automaticDetectionIncomplete: false });
  useActiveReview().editSheet(item, (draft) => ({
    ...draft,
    entities: draft.entities.map((mark) => (mark.id === '李秀英' ? { ...mark, deleted: true } : mark)),
  }));
  await done;
  expect(sheetDraftOf(item)).toMatchObject({
    entities: [{ text: '王建国' }, { text: '李秀英', deleted: true }],
    recognitionProgress: { status: 'complete' },
  });
});

test('what a formula holds and shows counts once, beside the document as in the result', async () => {
  const { item } = await startFound([NAME, { ...NAME, id: 'b', target: 'formula' }]);
  const plan = doAtOnce(tablePlanWork(item, () => false));
  expect(plan.tableRequest.entities).toHaveLength(2);
  const { sensitiveCount, entityStats } = exportedTableRowOf(item, plan, [{ ...WRITTEN, replaced: 2 }]);
  expect([countSensitiveEntities(item), sensitiveCount, entityStats[0].occurrenceCount]).toEqual([1, 1, 1]);
});

test('the Markdown copy of a table is listed with its files, so that a cancelled export takes it back too', async () => {
  const { item } = await startFound();
  const copy = { ...WRITTEN, outputPath: '/外发/名单.md' };
  const row = exportedTableRowOf(item, doAtOnce(tablePlanWork(item, () => false)), [WRITTEN, copy]);
  expect(row.copyPaths).toEqual(['/外发/名单.md']);
});

test('a new pseudonym is a change to save, and the same records anew are none', async () => {
  const { item } = await startFound();
  useDocuments().reviewing = true;
  const revisionAfter = async (change: (draft: ExcelReviewDraft) => Partial<ExcelReviewDraft>) => {
    useActiveReview().editSheet(item, (draft) => ({ ...draft, ...change(draft) }));
    await useSnapshot().buildActiveWorkspaceSnapshot();
    return useWorkspaceStore().snapshot?.contentRevision;
  };
  const first = (await revisionAfter(() => ({})))!;
  const copied = await revisionAfter(({ entities, pseudonymEntries }) => ({
    entities: entities.map((mark) => ({ ...mark })),
    pseudonymEntries: pseudonymEntries.map((entry) => ({ ...entry })),
  }));
  const renamed = await revisionAfter(({ pseudonymEntries }) => ({
    pseudonymEntries: pseudonymEntries.map((entry) => ({ ...entry, currentValue: '甲方' })),
  }));
  expect([copied, renamed]).toEqual([first, first + 1]);
});

test('a type whose recognition never began is still owed after saving, and the review stays open', async () => {
  const { page, item, done } = start();
  const range = { r1: 0, r2: 1, c1: 0, c2: 0 };
  (await page.next('excel:detect')).answer({
    success: true,
    entities: [NAME],
    automaticDetectionIncomplete: false,
    progress: {
      schemaVersion: 1,
      status: 'complete',
      processedCells: 2,
      totalCells: 2,
      ranges: [{ sheetId: '1', range, cellCount: 2, status: 'complete' }],
    },
  });
  await done;
  useTableHosting().viewListeners(item)['add-entity-types'](['contract_amount']);
  const failing = useDetectionQueue().enqueue([]);
  (await page.next('excel:detect')).answer({ success: false, error: '中断', errorCode: 'TABLE_WORKER_EXIT' });
  await failing;
  expect([item.detectStatus, batchItemStatusText(item)]).toEqual([
    'ready',
    '识别已停止 · 0/2 格，可先人工审查',
  ]);
  const stored = storeExcelDocument(item, sheetDraftOf(item)!, {
    schemaVersion: 1,
    status: 'complete',
    processedPages: 0,
    totalPages: null,
    updatedAt: '',
  });
  validateDocumentV2(stored, new Set());
  expect(stored.review).toMatchObject({ automaticDetectionIncomplete: true, entities: [{ deleted: false }] });
});

test('a table that is removed while it is being opened is let go', async () => {
  const { page } = start({});
  const opening = await page.next('excel:import');
  const removed = useSession().resetRunState();
  opening.answer(IMPORTED);
  await removed;
  expect([page.calls('excel:release'), page.calls('excel:detect')]).toEqual([[{ sessionId: 's' }], []]);
});

test('with spreadsheets alone, the box for amounts is theirs and leaves that of other documents alone', () => {
  start();
  const scope = useEntityScope();
  scope.select(['name']);
  scope.setTypeEnabled('contract_amount', true);
  expect([scope.selectedTypeIds, scope.tableTypeIds]).toEqual([['name'], ['name', 'contract_amount']]);
});

test('a format that fails leaves the other written, and can be exported again as UTF-8', async () => {
  const { page, item, exported, step } = await exportBoth();
  (await page.next('excel:export')).answer({
    success: false,
    error: '无法编码',
    errorCode: 'CSV_ENCODING_UNREPRESENTABLE',
  });
  const second = await page.next('excel:export');
  // No pseudonym table has been saved yet.
  expect(second.request).toMatchObject({ format: 'md', skipMapping: false, outputDir: '/out/已脱敏' });
  second.answer({ success: true, ...WRITTEN });
  await exported;
  const [failure] = step.result?.failedItems ?? [];
  expect(failure).toMatchObject({
    reason: 'CSV 未完成：无法编码；其他所选格式已导出。',
    tableFailure: { actions: ['utf8'] },
  });
  await useTableRecovery().handleTableRecoveryAction(failure, 'utf8');
  expect([step.result, useExport().optionsItem, item.excelOutputFormat, item.excelCsvUtf8]).toEqual([
    null,
    item,
    'csv',
    true,
  ]);
});

test('of a batch only the table that failed is exported again', async () => {
  const { item } = await startFound();
  const [other] = useDocuments().add([
    createBatchItem({ name: '客户.csv', size: 1, type: '.csv', sourceRef }, 'excel'),
  ]);
  Object.assign(other, { detectStatus: 'ready', reviewDraft: item.reviewDraft });
  const tableFailure = { code: 'EBUSY', message: '', actions: ['retry' as const], attempts: 1 };
  const row: BatchExportFailure = { id: item.id, fileName: '', code: '', reason: '', tableFailure };
  await useTableRecovery().handleTableRecoveryAction(row, 'retry');
  const batch = useBatchSettings();
  expect([batch.open, ...batch.selection.map(({ id }) => id)]).toEqual([true, item.id]);
});

test('a lost answer is checked without writing again, and what stays readable is still said', async () => {
  const { page, exported, step } = await exportBoth();
  const first = await page.next('excel:export');
  vi.spyOn(window.pelno!.excel, 'export').mockRejectedValue(new Error('closed'));
  first.answer({ success: true, ...WRITTEN });
  (await page.next('excel:operation-status')).answer({ success: true, state: 'running' });
  await exported;
  const check = async (
    status: Parameters<Awaited<ReturnType<typeof page.next<'excel:operation-status'>>>['answer']>[0],
  ) => {
    const checked = useTableRecovery().handleTableRecoveryAction(step.result!.failedItems[0], 'check-result');
    (await page.next('excel:operation-status')).answer(status);
    await checked;
  };
  await check({ success: true, state: 'running' });
  expect(step.result?.failedItems[0].tableHelp).toContain('后台仍在处理');
  const receipt = {
    success: true as const,
    ...WRITTEN,
    leftovers: [
      { place: '工作表名称', texts: ['王建国'] },
      { place: '批注', texts: [] },
    ],
    uncheckedImages: 2,
    removed: ['链接的图片', '加载项'],
  };
  await check({ success: true, state: 'completed', receipt });
  expect(headlineOf(step.result!, false).title).toBe('文件已生成，但仍有内容未脱敏');
  expect(step.result).toMatchObject({
    failedItems: [],
    items: [
      {
        notices: [
          { findings: [{ text: '王建国', place: '工作表名称' }] },
          { title: '2 张图片未经检查' },
          { title: '批注未经检查' },
          { tone: 'info', text: '链接的图片、加载项。' },
        ],
        report: { uncheckedImages: 2 },
      },
    ],
  });
  expect(window.pelno!.excel.export).toHaveBeenCalledTimes(1);
});

test('a saved review fits the numbers as they are read now', async () => {
  const sheet = { ...book.sheets[0], cells: [{ ref: 'A1', row: 1, col: 1, text: '1200' }] };
  const opened = { ...IMPORTED.documents[0], book: { ...book, sheets: [sheet] } };
  startPage({ 'excel:import': () => ({ ...IMPORTED, documents: [opened] }) as never });
  const item = createBatchItem({ name: '名单.xlsx', size: 1, type: '.xlsx', sourceRef }, 'excel');
  const earlier = { ...createExcelReviewDraft(), entities: [{ ...NAME, text: '1200.0', end: 6 }] };
  const progress = {
    schemaVersion: 1,
    status: 'complete',
    processedPages: 0,
    totalPages: null,
    updatedAt: '',
  } as const;
  const stored = storeExcelDocument(item, earlier, progress);
  const { reviewDraft } = await restoreExcelDocument(stored, item);
  expect((reviewDraft as ExcelReviewDraft).entities).toMatchObject([{ text: '1200', end: 4 }]);
});
