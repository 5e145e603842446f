// Puts a finished file where the user wants it. Readers see the old file or the new one, never a part of it, and a
// document that is open in another program costs the wanted name, not the export.
import { mkdir, open, stat } from 'node:fs/promises';
import { dirname, extname, resolve } from 'node:path';
import { replaceFileAtomically } from '#main/base/atomic-file.ts';
import { codeOf } from '#shared/errors.ts';

const LOCKED_CODES = new Set(['EPERM', 'EACCES', 'EBUSY']);
const NUMBERED_NAMES = 5;

export interface WrittenFile {
  finalPath: string;
  /** A file of this name was there before. */
  replacedExisting: boolean;
}

export interface OutputFileOptions {
  encoding?: BufferEncoding;
  /** A file that must stay as it is, whatever name was asked for. */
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

/** Writes the file under its name or, where that one is locked, under one close to it. */
export async function writeFileWithFallbackName(
  path: string,
  content: string | Uint8Array,
  options: BufferEncoding | OutputFileOptions = {},
): Promise<WrittenFile> {
  const { encoding = 'utf8', keep } = typeof options === 'string' ? { encoding: options } : options;
  const bytes = typeof content === 'string' ? Buffer.from(content, encoding) : content;
  const write = async (finalPath: string): Promise<WrittenFile> => {
    const replacedExisting = await isReplaceable(finalPath);
    await replaceFileAtomically(finalPath, bytes);
    return { finalPath, replacedExisting };
  };

  await mkdir(dirname(path), { recursive: true });
  const extension = extname(path);
  const base = path.slice(0, path.length - extension.length);
  const names = Array.from({ length: NUMBERED_NAMES }, (_, index) => `${base} (${index + 1})${extension}`);
  for (const candidate of [path, ...names]) {
    if (keep && (await isSameFile(candidate, keep))) continue;
    try {
      return await write(candidate);
    } catch (error) {
      if (!LOCKED_CODES.has(codeOf(error)?.toUpperCase() ?? '')) throw error;
    }
  }
  return write(`${base}-${new Date().toISOString().replace(/[:.]/g, '-')}${extension}`);
}
