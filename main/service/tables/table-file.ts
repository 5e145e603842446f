// Where a written table goes. It is made beside its target and gets its name only when it is whole.

import { mkdir, rm } from 'node:fs/promises';
import { dirname, join, parse } from 'node:path';
import { moveOver, placeNewFile, removeAbandonedFiles, temporaryBeside } from '#main/base/atomic-file.ts';
import { isInsideFolder } from '#main/base/inside-folder.ts';
import { getUserDataPath } from '#main/base/paths.ts';
import type { AppPage } from '#platform/types.ts';
import { codeOf } from '#shared/errors.ts';
import { isSameFile } from '../export/output/output-file.ts';
import { inTargetFolder } from '../failures/file-failure.ts';
import { askSavePath } from '../save-path.ts';

const FILTER_NAMES = { xlsx: 'Excel 工作簿', csv: 'CSV 表格', md: 'Markdown' };

export type TableExtension = keyof typeof FILTER_NAMES;

export interface TableTarget {
  path: string;
  /** false: a file of that name stays, and the new one gets a number. */
  replaces: boolean;
}

export function withExtension(path: string, extension: string): string {
  return path.toLowerCase().endsWith(`.${extension}`) ? path : `${path}.${extension}`;
}

export async function askTablePath(
  page: AppPage,
  title: string,
  defaultPath: string,
  extension: TableExtension,
): Promise<string | undefined> {
  const filters = [{ name: FILTER_NAMES[extension], extensions: [extension] }];
  return askSavePath({ title, defaultPath, filters, parent: page.window }, [extension]);
}

export async function tableTarget(
  wanted: TableTarget,
  extension: TableExtension,
  sourcePath: string | undefined,
): Promise<TableTarget> {
  const path = withExtension(wanted.path, extension);
  if (sourcePath && (await isSameFile(path, sourcePath)))
    throw new Error('请选择新的输出文件，不能覆盖输入原件');
  if (isInsideFolder(path, getUserDataPath()))
    throw new Error('不能保存到软件的数据文件夹，请另选保存位置。');
  return { ...wanted, path };
}

/** Leaves nothing behind when `write` fails. */
export function writeTableFile<Result extends object>(
  target: TableTarget,
  write: (temporary: string) => Promise<Result>,
): Promise<Result & { outputPath: string }> {
  return inTargetFolder(dirname(target.path), () => writeBeside(target, write));
}

async function writeBeside<Result extends object>(
  target: TableTarget,
  write: (temporary: string) => Promise<Result>,
): Promise<Result & { outputPath: string }> {
  await mkdir(dirname(target.path), { recursive: true });
  // What a restore that was killed has left there holds originals.
  await removeAbandonedFiles(dirname(target.path));
  const temporary = temporaryBeside(target.path);
  try {
    const result = await write(temporary);
    return { ...result, outputPath: await place(temporary, target) };
  } finally {
    await rm(temporary, { force: true }).catch(() => undefined);
  }
}

async function place(temporary: string, { path, replaces }: TableTarget): Promise<string> {
  if (replaces) {
    await moveOver(temporary, path);
    return path;
  }
  const { dir, name, ext } = parse(path);
  for (let number = 0; ; number += 1) {
    const candidate = number === 0 ? path : join(dir, `${name}_${number}${ext}`);
    try {
      await placeNewFile(temporary, candidate);
      return candidate;
    } catch (error) {
      if (codeOf(error) !== 'EEXIST') throw error;
    }
  }
}
