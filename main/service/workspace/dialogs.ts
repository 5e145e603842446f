// Every dialog answers null when the user cancels it.

import { basename, dirname, extname, join } from 'node:path';
import { pathExists } from '#main/base/path-exists.ts';
import { hasQavExtension } from '#main/storage/workspace/qav-format.ts';
import { showMessageBox, showOpenDialog, showSaveDialog } from '#platform/dialogs.ts';
import type { AppPage, FileFilter } from '#platform/types.ts';
import { textOf } from '#shared/unknown-values.ts';

const REVIEW_FILES: FileFilter = { name: '脱敏审查文件', extensions: ['qav'] };
export const TRANSFER_COPIES: FileFilter = { name: 'QAV 传输副本', extensions: ['qav'] };

const FORBIDDEN_IN_NAMES = /[<>:"/\\|?*\u0000-\u001f]/g;

function cleanName(name: unknown): string {
  return (
    textOf(name)
      .replace(FORBIDDEN_IN_NAMES, '_')
      .replace(/\.qav$/i, '') || '脱敏审查'
  );
}

function stemOf(path: string): string {
  return basename(path, extname(path));
}

export async function chooseFile(
  page: AppPage,
  title: string,
  filter = REVIEW_FILES,
): Promise<string | null> {
  const { filePaths } = await showOpenDialog({ title, filters: [filter], parent: page.window });
  return filePaths[0] ?? null;
}

export function chooseSavePath(page: AppPage, suggestedName: unknown): Promise<string | null> {
  return chooseTarget(page, '另存一份审查进度', `${cleanName(suggestedName)}.qav`);
}

export function chooseMigrationTarget(page: AppPage, source: string): Promise<string | null> {
  return chooseTarget(
    page,
    '另存为 QAV V2（保留原文件）',
    join(dirname(source), `${cleanName(stemOf(source))}_V2.qav`),
  );
}

export function chooseTransferTarget(page: AppPage, source: string): Promise<string | null> {
  return chooseTarget(
    page,
    '创建 QAV 传输副本',
    join(dirname(source), `${stemOf(source)}_传输副本.qav`),
    TRANSFER_COPIES,
  );
}

async function chooseTarget(
  page: AppPage,
  title: string,
  defaultPath: string,
  filter = REVIEW_FILES,
): Promise<string | null> {
  const { filePath } = await showSaveDialog({ title, defaultPath, filters: [filter], parent: page.window });
  if (!filePath) return null;
  if (hasQavExtension(filePath)) return filePath;
  // The system's dialog has asked about the name without the ending, not about the file that would be lost.
  const completed = `${filePath}.qav`;
  return !(await pathExists(completed)) || (await confirmReplace(page, title, completed)) ? completed : null;
}

async function confirmReplace(page: AppPage, title: string, path: string): Promise<boolean> {
  const choice = await showMessageBox({
    type: 'warning',
    title,
    message: `“${basename(path)}”已存在，要替换它吗？`,
    buttons: ['替换', '取消'],
    defaultId: 1,
    cancelId: 1,
    parent: page.window,
  });
  return choice === 0;
}

export async function confirmMigration(page: AppPage): Promise<boolean> {
  const choice = await showMessageBox({
    type: 'warning',
    title: '旧版审查文件容量过大',
    message: '这份文件超过 QAV V1 的安全打开上限，可以保留原文件并另存为 QAV V2。',
    detail: '转换完成后将自动打开新文件。原文件不会被覆盖。',
    buttons: ['另存为 QAV V2 并打开', '取消'],
    defaultId: 0,
    cancelId: 1,
    parent: page.window,
  });
  return choice === 0;
}
