// A folder that was scanned takes the place of the list, once the user has seen what it holds.

import type { FolderScanAnswer } from '#bridge/contract/folders.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { showToast } from '#renderer/workbench/documents/notices.ts';
import type { IntakeTask } from '../activity.ts';
import { folderQuestion, importablePart } from './folder-question.ts';
import { useImporting } from './importing.ts';
import { replaceList } from './listing.ts';

export async function importScannedFolder(
  scan: Promise<FolderScanAnswer | { canceled: true }>,
  task: IntakeTask,
): Promise<void> {
  // A rejected scan becomes null and so shares the error toast with an answer that carries an
  // error.
  const answer = await scan.catch(() => null);
  task.report('');
  // This must come before the error check: a scan that was given up may end in null, and would
  // then be reported as failed.
  if (task.signal.aborted || answer?.canceled) return;
  if (!answer || 'error' in answer) return showToast('文件夹扫描失败，请检查目录权限后重试', 'error');
  const folder = importablePart(answer);
  // Left over documents are not named in the question as something the user is about to lose.
  const leaving = useDocuments().isLeftOver ? [] : useDocuments().batchItems.map(({ file }) => file.name);
  if ((await useConfirmStore().open(folderQuestion(folder, leaving))) !== true) return;
  const { sessionId: scanSessionId, scannedAt } = answer;
  const files = folder.files.map(({ ext, relativeDirectory: _, ...file }) => ({ ...file, type: ext }));
  const items = await useImporting().importFiles(files, task, scanSessionId);
  // Files are matched by relative path, since the same name can occur in several subfolders.
  const imported = new Set(items.map(({ file }) => file.relativePath));
  // The list of the export accounts for every file of the folder.
  const failed = files
    .filter(({ relativePath }) => !imported.has(relativePath))
    .map(({ relativePath, type }) => ({
      relativePath,
      extension: type,
      reasonCode: 'unreadable',
      reasonText: '导入失败',
    }));
  const skippedItems = [...folder.skipped, ...failed];
  // With no items replaceList returns early. After an abort or a run in which every file failed,
  // the former list and its folder batch therefore stay, and skippedItems is dropped.
  replaceList(items, { scanSessionId, scannedAt, sourceRootName: folder.sourceRootName, skippedItems });
}
