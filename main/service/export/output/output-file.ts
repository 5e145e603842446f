// Puts a finished file where the user wants it. Readers see the old file or the new one, never a part of it. What is
// there already stays, unless the user has agreed to lose it: nobody can know that an earlier copy isn't needed.
import { mkdir, open, rm, stat } from 'node:fs/promises';
import { dirname, join, parse, resolve } from 'node:path';
import {
  placeNewFile,
  replaceFileAtomically,
  temporaryBeside,
  writeNewFile,
} from '#main/base/atomic-file.ts';
import { pathExists } from '#main/base/path-exists.ts';
import { codedError, codeOf } from '#shared/errors.ts';

const LOCKED_CODES = new Set(['EPERM', 'EACCES', 'EBUSY']);

export interface WrittenFile {
  finalPath: string;
  /** A file of this name was there before. */
  replacedExisting: boolean;
}

export interface OutputFileOptions {
  /** The user has agreed to lose what is there. */
  replaces?: boolean;
  /** A file that must stay as it is even so. */
  keep?: string;
}

/** The same file may go by several paths: through links, and in other letters on most systems. */
export async function isSameFile(first: string, second: string): Promise<boolean> {
  if (resolve(first).toLowerCase() === resolve(second).toLowerCase()) return true;
  const [one, other] = await Promise.all(
    [first, second].map((path) => stat(path, { bigint: true }).catch(() => undefined)),
  );
  return !!one && !!other && one.ino !== 0n && one.ino === other.ino && one.dev === other.dev;
}

/** A drive that has gone may leave its empty mount point. What is written there is hidden once the drive is back. */
export async function assertFolderStays(folder: string | undefined): Promise<void> {
  if (!folder || (await pathExists(folder))) return;
  const text = '保存目录未能打开。请重新连接所在磁盘，或重新选择保存位置。';
  throw codedError('OUTPUT_DIRECTORY_UNAVAILABLE', text, { targetFolder: folder });
}

/** Whether a file is there; throws when it is there and refuses to be written. */
async function isReplaceable(path: string): Promise<boolean> {
  try {
    await (await open(path, 'r+')).close();
    return true;
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return false;
    throw error;
  }
}

/** Gives a finished file its name, or the next that is free: "合同 (2).docx". Looking and taking are one step. */
async function placeUnderFreeName(temporary: string, path: string): Promise<string> {
  const { dir, name, ext } = parse(path);
  for (let number = 1; ; number += 1) {
    const candidate = number === 1 ? path : join(dir, `${name} (${number})${ext}`);
    try {
      await placeNewFile(temporary, candidate);
      return candidate;
    } catch (error) {
      if (codeOf(error) !== 'EEXIST') throw error;
    }
  }
}

export async function writeFileWithFallbackName(
  path: string,
  content: string | Uint8Array,
  { replaces = false, keep }: OutputFileOptions = {},
): Promise<WrittenFile> {
  await mkdir(dirname(path), { recursive: true });
  if (replaces && !(keep && (await isSameFile(path, keep)))) {
    try {
      const replacedExisting = await isReplaceable(path);
      await replaceFileAtomically(path, content);
      return { finalPath: path, replacedExisting };
    } catch (error) {
      // A document that is open in another program costs the wanted name, not the export.
      if (!LOCKED_CODES.has(codeOf(error)?.toUpperCase() ?? '')) throw error;
    }
  }
  const temporary = temporaryBeside(path);
  try {
    await writeNewFile(temporary, content);
    return { finalPath: await placeUnderFreeName(temporary, path), replacedExisting: false };
  } finally {
    await rm(temporary, { force: true }).catch(() => undefined);
  }
}
