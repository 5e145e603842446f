// From the paths that an assistant names to the documents that a job takes in.

import type { Dirent, Stats } from 'node:fs';
import { lstat, opendir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { type AiCollabJob, MAX_DOCUMENTS } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { isInsideFolder } from '#main/base/inside-folder.ts';
import type { AiScope } from '#shared/aicollab/job-view.ts';
import { fileKindOf } from '#shared/file-kinds.ts';
import type { JobDesk } from '../job-desk.ts';
import { NETWORK_PATH, realFile, realFolder } from '../named-paths.ts';

const MAX_DEPTH = 32;
const MAX_ENTRIES = 10_000;
const byName = new Intl.Collator('zh-CN', { numeric: true }).compare;
const SUPPORTED = '支持 DOCX、DOC、WPS、XLSX、CSV、Markdown、PDF、JPG、JPEG 和 PNG';

export function assertSupportedDocument(path: string): void {
  if (!isSupported(path))
    throw new AiCollabError('UNSUPPORTED_FORMAT', `不支持该格式：${path}；${SUPPORTED}`);
}

function isSupported(path: string): boolean {
  return fileKindOf(path) !== 'unsupported';
}

function tooManyFiles(): AiCollabError {
  return new AiCollabError('TOO_MANY_FILES', '每个批次最多处理 100 份文档');
}

/** What the application itself has written is never taken for an input. */
async function excludedFolders({ desk, extra }: InputSearch): Promise<string[]> {
  const { sanitizedOutputDir, restoredOutputDir } = await desk.defaultOutputDirectories();
  const own = ['exchange', 'private-review', 'private-restore-input'].map((name) => join(desk.root, name));
  return Promise.all([sanitizedOutputDir, restoredOutputDir, ...own, ...extra].map(realFolder));
}

interface InputSearch {
  desk: JobDesk;
  /** Folders beside the application's own whose files are no inputs. */
  extra: readonly string[];
}

/** The documents behind one path: the file itself, or those in the folder and below it. */
async function resolveRequestedDocx(path: string, search: InputSearch): Promise<string[]> {
  const absolute = resolve(path);
  const status: Stats | undefined = await lstat(absolute).catch(() => undefined);
  if (!status) throw new AiCollabError('SOURCE_NOT_FOUND', `Tavrin未找到指定的本机路径：${absolute}`);
  // The paths of a request are real ones, and what the user was shown is what is read.
  if (status.isSymbolicLink() || (await realFile(absolute)) !== absolute) {
    throw new AiCollabError('SYMLINK_NOT_ALLOWED', '为避免路径越界，不支持通过符号链接导入');
  }
  if (status.isFile()) {
    assertSupportedDocument(absolute);
    return [absolute];
  }
  if (!status.isDirectory()) throw new AiCollabError('SOURCE_NOT_FOUND', '指定路径不是普通文件或文件夹');
  const files = await filesBelow(absolute, await excludedFolders(search));
  if (files.length === 0) {
    throw new AiCollabError(
      'SOURCE_NOT_FOUND',
      '指定文件夹中没有可处理的文档；软件输出和私有目录不作为批量输入',
    );
  }
  return files;
}

async function filesBelow(root: string, excluded: readonly string[]): Promise<string[]> {
  const files: string[] = [];
  let entryCount = 0;
  const isExcluded = (path: string) => excluded.some((folder) => isInsideFolder(path, folder));

  /** By name, so that a batch stands in the order in which the user sees the folder. */
  const entriesOf = async (folder: string): Promise<Dirent[]> => {
    const entries: Dirent[] = [];
    // One at a time: a folder may hold millions.
    for await (const entry of await opendir(folder)) {
      entryCount += 1;
      if (entryCount > MAX_ENTRIES) {
        throw new AiCollabError('DIRECTORY_TOO_LARGE', '文件夹条目过多，请缩小导入范围');
      }
      entries.push(entry);
    }
    return entries.sort((one, other) => byName(one.name, other.name));
  };

  const walk = async (folder: string, depth: number): Promise<void> => {
    if (isExcluded(folder)) return;
    if (depth > MAX_DEPTH) throw new AiCollabError('DIRECTORY_TOO_DEEP', '导入文件夹层级过深，请缩小范围');
    for (const entry of await entriesOf(folder)) {
      const path = join(folder, entry.name);
      const isDocument = entry.isFile() && !entry.name.startsWith('~$') && isSupported(entry.name);
      if (entry.isDirectory()) await walk(path, depth + 1);
      else if (isDocument && !isExcluded(path)) {
        if (files.length === MAX_DOCUMENTS) throw tooManyFiles();
        files.push(path);
      }
    }
  };

  await walk(root, 0);
  return files;
}

export async function resolveRequestedDocxInputs(
  paths: readonly string[],
  search: InputSearch,
): Promise<{ paths: string[]; scope: AiScope }> {
  const found = new Set<string>();
  for (const path of paths) {
    for (const file of await resolveRequestedDocx(path, search)) found.add(file);
  }
  if (found.size === 0) throw new AiCollabError('SOURCE_NOT_FOUND', '没有可处理的文档');
  if (found.size > MAX_DOCUMENTS) throw tooManyFiles();
  return { paths: [...found], scope: found.size === 1 ? 'single' : 'batch' };
}

const NO_INPUT = `无法按所给路径取得文档。每个路径须是本机已有的文件或文件夹，不能是符号链接；${SUPPORTED}；每批最多 100 份`;

/**
 * Before the user is asked: with a path that leads nowhere he could only refuse, and the assistant would never learn why.
 * It may be kept from other folders, so that the answer is the same whatever is wrong with whichever path. Other
 * computers aren't touched without his consent.
 */
export async function assertInputsExist(
  desk: JobDesk,
  {
    requestedSourcePath,
    requestedSourcePaths = requestedSourcePath ? [requestedSourcePath] : [],
    requestedOutputDirectories = {},
  }: Pick<AiCollabJob, 'requestedSourcePath' | 'requestedSourcePaths' | 'requestedOutputDirectories'>,
): Promise<void> {
  const local = requestedSourcePaths.filter((path) => !NETWORK_PATH.test(path));
  if (local.length === 0) return;
  const extra = Object.values(requestedOutputDirectories);
  await resolveRequestedDocxInputs(local, { desk, extra }).catch((cause) => {
    throw new AiCollabError('SOURCE_NOT_FOUND', NO_INPUT, { cause });
  });
}
