// Every dialog answers null when the user cancels it.

import { basename, dirname, extname, join } from 'node:path';
import { compactTimestamp } from '#main/base/compact-timestamp.ts';
import { showMessageBox, showOpenDialog } from '#platform/dialogs.ts';
import type { AppPage, FileFilter } from '#platform/types.ts';
import { textOf } from '#shared/unknown-values.ts';
import { askSavePath } from '../save-path.ts';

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

/** It is sent to others, and the review file is often named after a party. */
export function chooseTransferTarget(page: AppPage, source: string): Promise<string | null> {
  return chooseTarget(
    page,
    '创建 QAV 传输副本',
    join(dirname(source), `审查传输副本_${compactTimestamp()}.qav`),
    TRANSFER_COPIES,
  );
}

async function chooseTarget(
  page: AppPage,
  title: string,
  defaultPath: string,
  filter = REVIEW_FILES,
): Promise<string | null> {
  const plainName = `${filter.name}.qav`;
  const options = { title, defaultPath, plainName, filters: [filter], parent: page.window };
  return (await askSavePath(options, filter.extensions)) ?? null;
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
