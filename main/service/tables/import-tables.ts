import { basename, extname } from 'node:path';
import type {
  OrCanceled,
  SessionOperation,
  TableImportRequest,
  TableImportResult,
  TableOpenFailure,
  TableSessionInfo,
} from '#bridge/contract/excel.ts';
import { TABLE_CANCELLED_TEXT } from '#main/tables/table-limits.ts';
import { showOpenDialog } from '#platform/dialogs.ts';
import type { AppPage } from '#platform/types.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { codedError } from '#shared/errors.ts';
import { excelSourceFormat } from '#shared/tables/table-format.ts';
import { logTableFailure, tableFailureOf } from './table-failures.ts';
import type { TableTask } from './table-operations.ts';
import { sessionInfoOf, type TableSession, type TableSessions } from './table-sessions.ts';

/** A call that fails or is cancelled tells the page of no session, so none of those that it has opened may stay. */
export async function openAllOrNone(
  sessions: TableSessions,
  task: TableTask,
  open: (opened: TableSession[]) => Promise<void>,
): Promise<TableSession[]> {
  const opened: TableSession[] = [];
  try {
    await open(opened);
    throwIfAborted(task.signal, TABLE_CANCELLED_TEXT);
    task.committed = true;
    return opened;
  } catch (error) {
    await Promise.all(opened.map((session) => sessions.close(session)));
    throw error;
  }
}

async function chooseTables(page: AppPage): Promise<string[]> {
  const filters = [{ name: '表格（XLSX / CSV）', extensions: ['xlsx', 'csv'] }];
  return (await showOpenDialog({ title: '导入表格', filters, multiple: true, parent: page.window }))
    .filePaths;
}

/** A file that fails doesn't stop the others. */
export async function importTables(
  page: AppPage,
  { sourceRefs, csvDelimiter }: TableImportRequest,
  task: TableTask,
  sessions: TableSessions,
): Promise<OrCanceled<TableImportResult>> {
  if (sourceRefs?.length === 0) throw new Error('请选择至少一份 XLSX 或 CSV 表格');
  const files = sourceRefs
    ? sourceRefs.map((sourceRef) => ({
        fileName: sourceRef?.fileName || '所选表格',
        open: () => sessions.open(page, sourceRef, { csvDelimiter, task }),
      }))
    : (await chooseTables(page)).map((filePath) => ({
        fileName: basename(filePath),
        open: () => sessions.openFile(page, { filePath }, { task }),
      }));
  if (files.length === 0) return { canceled: true };

  const failures: TableOpenFailure[] = [];
  const documents = await openAllOrNone(sessions, task, async (opened) => {
    for (const { fileName, open } of files) {
      throwIfAborted(task.signal, TABLE_CANCELLED_TEXT);
      try {
        opened.push(await open());
      } catch (cause) {
        const { error, errorCode: code } = tableFailureOf(cause, '无法导入');
        failures.push({ fileName, error, code });
        logTableFailure('ExcelImport', 'import-failed', cause, extname(fileName).slice(1).toLowerCase());
      }
    }
  });
  return { documents: documents.map(sessionInfoOf), failures };
}

/** Gives a session a fresh worker or, with `rebind`, its source anew from the user's file. Its id stays. */
export async function recoverTable(
  page: AppPage,
  { sessionId, rebind }: SessionOperation & { rebind?: boolean },
  task: TableTask,
  sessions: TableSessions,
): Promise<OrCanceled<TableSessionInfo>> {
  const session = sessions.require(page, sessionId);
  sessions.abortRecognition(page);
  if (rebind !== true) {
    await session.table.restart();
    return sessionInfoOf(session);
  }
  const { filePaths } = await showOpenDialog({
    title: '重新选择导入时使用的原件',
    filters: [{ name: '表格', extensions: [excelSourceFormat(session.fileName)] }],
    parent: page.window,
  });
  if (filePaths.length === 0) return { canceled: true };
  const { csvDelimiter, sourceFingerprint } = session.table.book;
  const spare = await sessions.openFile(page, { filePath: filePaths[0] }, { csvDelimiter });
  try {
    if (spare.table.book.sourceFingerprint !== sourceFingerprint) {
      throw codedError('TABLE_SOURCE_CHANGED', '所选文件与导入原件不同，请作为新文件审查。当前进度已保留。');
    }
    // It may have been released while the dialog stood.
    sessions.require(page, sessionId);
    [session.table, spare.table] = [spare.table, session.table];
    [session.sourceRef, spare.sourceRef] = [spare.sourceRef, session.sourceRef];
    task.committed = true;
    return sessionInfoOf(session);
  } finally {
    await sessions.close(spare);
  }
}
