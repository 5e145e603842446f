// Files and folders as somebody outside the application named them.
import { constants } from 'node:fs';
import { lstat, open, realpath } from 'node:fs/promises';
import { basename, dirname, extname, isAbsolute, join, normalize, resolve } from 'node:path';
import { codeOf } from '#shared/errors.ts';
import type { AiCollabErrorCode } from '../jobs/error-codes.ts';
import { AiCollabError } from '../jobs/job-error.ts';

/** \\\\server\\share: looking there signs on to the other computer. */
export const NETWORK_PATH = /^[\\/]{2}/;

/** Where a folder really is, or will be. A link on the way to it would show the user one place and lead to another. */
export async function realFolder(path: string): Promise<string> {
  const parent = dirname(path);
  if (parent === path || NETWORK_PATH.test(path)) return path;
  return realpath(path).catch(async () => join(await realFolder(parent), basename(path)));
}

/** The file itself may be no link: whoever reads it finds out. */
export async function realFile(path: string): Promise<string> {
  const absolute = resolve(path);
  return join(await realFolder(dirname(absolute)), basename(absolute));
}

export interface RegularFile {
  path: string;
  bytes: Buffer;
}

/** Never through a link, never of another kind than expected. */
export async function readRegularFile(
  path: string,
  { extension, maxBytes, label }: { extension: string; maxBytes: number; label: string },
): Promise<RegularFile> {
  const absolute = resolve(path);
  const refuse = (code: AiCollabErrorCode, text: string) => new AiCollabError(code, label + text);
  const status = await lstat(absolute).catch((error: unknown) => {
    if (codeOf(error) === 'ENOENT' || codeOf(error) === 'ENOTDIR') throw refuse('SOURCE_NOT_FOUND', '不存在');
    throw error;
  });
  if (status.isSymbolicLink()) throw refuse('SYMLINK_NOT_ALLOWED', '不支持符号链接');
  if (!status.isFile()) throw refuse('SOURCE_NOT_FOUND', '不是普通文件');
  if (extname(absolute).toLowerCase() !== extension) throw refuse('UNSUPPORTED_FORMAT', '格式无效');
  const tooLarge = () => {
    const limit = Math.floor(maxBytes / 1024 ** 2);
    return refuse('FILE_TOO_LARGE', `超过 ${limit} MiB 限制，请分批处理，或使用普通导出与本机假名回填。`);
  };
  if (status.size > maxBytes) throw tooLarge();
  // What was looked at is what is read: a link put in its place meanwhile isn't followed, and growth is measured.
  const file = await open(absolute, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  let bytes: Buffer;
  try {
    if ((await file.stat()).size > maxBytes) throw tooLarge();
    bytes = await file.readFile();
  } finally {
    await file.close();
  }
  if (bytes.length === 0) throw refuse('EMPTY_FILE', '为空文件');
  return { path: absolute, bytes };
}

export function normalizeOutputDirectory(path: string | undefined, label: string): string | undefined {
  if (!path) return undefined;
  if (!isAbsolute(path)) throw new AiCollabError('INVALID_OUTPUT_DIRECTORY', `${label}必须是本机绝对路径`);
  return normalize(path);
}
