import { beforeEach, expect, test, vi } from 'vitest';
import type { TableSessionInfo } from '#bridge/contract/excel.ts';
import type { OpenedProject } from '#bridge/contract/workspace.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { createBatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useIntakeActivity } from './activity.ts';
import { enterSpreadsheets } from './spreadsheets.ts';

const sourceRef = { id: 'source', fileName: '乙.csv' };
const TABLE = { sessionId: 'table', fileName: '乙.csv', sourceRef, book: { sheets: [] } } as unknown;
const tables = { success: true as const, documents: [TABLE as TableSessionInfo], failures: [] };

beforeEach(() => {
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('cancelIdleCallback', () => {});
});

test('tables join what the user has listed for his next review, and he starts it', async () => {
  const page = startPage();
  const documents = useDocuments();
  documents.add([createBatchItem({ name: '甲.docx', path: '/甲.docx', size: 1, type: '.docx' }, 'docx')]);
  window.__morvekExcelImport = tables;
  await enterSpreadsheets(true);
  expect(documents.batchItems.map(({ file }) => file.name)).toEqual(['甲.docx', '乙.csv']);
  expect([documents.reviewing, window.__morvekExcelImport]).toEqual([false, undefined]);
  expect(page.calls('desensitization:select-files')).toEqual([]);
});

test('what comes during an import is let go', async () => {
  const page = startPage({ 'excel:release': () => ({ success: true }) });
  void useIntakeActivity().run(() => new Promise(() => {}));
  window.__morvekExcelImport = tables;
  await enterSpreadsheets(false);
  window.__morvekExcelWorkspace = { sourceRefs: { a: sourceRef } } as unknown as OpenedProject;
  await enterSpreadsheets(false);
  expect(page.calls('excel:release')).toEqual([{ sessionId: 'table' }]);
  expect(page.calls('desensitization:release-sources')).toEqual([{ sourceIds: ['source'] }]);
  expect(useDocuments().batchItems).toEqual([]);
  expect(page.toasts()).toContain('正在处理中，暂不能调整文件');
});
