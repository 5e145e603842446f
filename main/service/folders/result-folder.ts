// A folder batch writes into a new folder of its own. Nothing that the source folder
// is called or holds can make it write anywhere else.

import { lstatSync } from 'node:fs';
import { mkdir, realpath, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { isInsideFolder } from '#main/base/inside-folder.ts';
import { codeOf } from '#shared/errors.ts';
import { fittingName } from '#shared/fitting-name.ts';

const RESULT_SUFFIX = '_已脱敏';
const UNNAMED_FOLDER = '文件夹';
const MAX_NAME_LENGTH = 100;
const MAX_ATTEMPTS = 999;

const NOT_IN_FILE_NAMES = /[\u0000-\u001f<>:"/\\|?*]/g;
const TRAILING_DOTS_AND_SPACES = /[. ]+$/;

// con, CON.txt, lpt1.docx: Windows opens a device, whatever folder the name stands in.
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9]) *(?:\..*)?$/i;
// "..", and ". ." or ".. ", which Windows shortens to it
const ONLY_DOTS_AND_SPACES = /^[. ]*$/;
const UNSAFE_CHARACTERS = /[<>:"|?*]/;

/** 20250102T030405 */
export function compactUtcTime(date = new Date()): string {
  return date.toISOString().slice(0, 19).replace(/[-:]/g, '');
}

/** Short enough for every system, with the time of a second one. */
function resultFolderName(sourceName: string, time = ''): string {
  const name = (sourceName || UNNAMED_FOLDER)
    .replace(NOT_IN_FILE_NAMES, '_')
    .replace(TRAILING_DOTS_AND_SPACES, '')
    .slice(0, MAX_NAME_LENGTH);
  return fittingName(name || UNNAMED_FOLDER, RESULT_SUFFIX + time);
}

/** Makes a new folder, named after the source folder, and answers its path. */
export async function createResultFolder(
  parent: string,
  sourceName: string,
  sourcePath?: string,
): Promise<string> {
  const parentPath = resolve(parent);
  if (!(await stat(parentPath)).isDirectory()) throw new Error('请选择有效的输出文件夹');
  // The location may have been chosen through a link that leads into the source folder.
  const realParent = await realpath(parentPath);
  const realSource = sourcePath && (await realpath(sourcePath).catch(() => sourcePath));

  const timedName = resultFolderName(sourceName, `_${compactUtcTime().replace('T', '_')}`);
  let candidate = resultFolderName(sourceName);
  for (let collisions = 0; ; ) {
    const realPath = join(realParent, candidate);
    if (realSource && (isInsideFolder(realPath, realSource) || isInsideFolder(realSource, realPath))) {
      throw new Error('输出位置不能位于源文件夹内，源文件夹也不能位于输出位置内');
    }
    const path = join(parentPath, candidate);
    try {
      await mkdir(path);
      return path;
    } catch (error) {
      if (codeOf(error) !== 'EEXIST') throw error;
    }
    collisions += 1;
    if (collisions > MAX_ATTEMPTS) throw new Error('无法创建新的结果文件夹，请选择其他位置');
    candidate = collisions === 1 ? timedName : `${timedName}_${collisions}`;
  }
}

/** The place of a file of the batch, certain to lie inside the result folder. */
export function resolveInsideResultFolder(resultFolder: string, relativePath: string): string {
  const path = typeof relativePath === 'string' ? relativePath.trim().replaceAll('\\', '/') : '';
  if (!path || path.includes('\0') || path.startsWith('/') || /^[A-Za-z]:/.test(path)) {
    throw new Error('输出相对路径无效');
  }
  const names = path.split('/');
  if (
    names.some(
      (name) => ONLY_DOTS_AND_SPACES.test(name) || DEVICE_NAME.test(name) || UNSAFE_CHARACTERS.test(name),
    )
  ) {
    throw new Error('输出相对路径包含不安全的目录或文件名');
  }
  // The folder is new and ours, so a link in it was put there to lead somewhere else.
  let place = resolve(resultFolder);
  for (const name of names) {
    place = join(place, name);
    if (lstatSync(place, { throwIfNoEntry: false })?.isSymbolicLink()) {
      throw new Error('输出路径不能离开结果目录');
    }
  }
  return place;
}
