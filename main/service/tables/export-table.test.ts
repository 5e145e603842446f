/*
 * Runs an export of a real CSV file up to a registered check that refuses it, and expects the
 * reason of that check as the error and no new file in the folder.
 */
import { readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { exportPreflights } from '#main/base/export-hooks.ts';
import type { AppPage } from '#platform/types.ts';
import { createTestTables } from '#tests/helpers/documents/pseudonym-tables.ts';
import { serviceStateWith } from '#tests/helpers/service-state.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { exportTable } from './export-table.ts';
import type { TableTask } from './table-operations.ts';
import { TableSessions } from './table-sessions.ts';

const page = { id: 1, send: () => undefined, onGone: () => () => undefined } as unknown as AppPage;

test('a check that objects sees the table, and nothing of it leaves', async () => {
  const folder = await temporaryFolder();
  const filePath = join(folder, '付款.csv');
  await writeFile(filePath, '姓名\n张三\n');
  const state = serviceStateWith();
  const sessions = new TableSessions(state);
  const { signal } = new AbortController();
  const task: TableTask = { signal, onProgress: () => undefined, committed: false };
  // The export finds the table by this session id, and for the same page that opened it.
  const { id: sessionId } = await sessions.openFile(page, { filePath }, { task });
  // Blocks only if it is handed a book with one sheet, so the refusal also proves that the opened
  // table reached the check.
  exportPreflights.set('excel', (input) => {
    const { pkg } = input as { pkg: { book: { sheets: unknown[] } } };
    return { blocked: pkg.book.sheets.length === 1, reason: '请先核对表头' };
  });
  // The hooks are shared by the whole module; one left behind would stop later exports too.
  onTestFinished(() => exportPreflights.clear());
  const { tables } = await createTestTables();
  // Without marks no reviewed pseudonym plan is asked for, and the given folder spares the file
  // dialog.
  await expect(
    exportTable(page, { sessionId, entities: [], outputDir: folder }, task, { ...state, sessions, tables }),
  ).rejects.toMatchObject({ code: 'EXPORT_PREFLIGHT_BLOCKED', message: '请先核对表头' });
  expect(await readdir(folder)).toEqual(['付款.csv']);
});
