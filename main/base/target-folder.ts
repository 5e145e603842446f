import { randomUUID } from 'node:crypto';
import { mkdir, rm, stat, statfs } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { codedError, codeOf } from '#shared/errors.ts';
import { writeNewFile } from './atomic-file.ts';

const DEFAULT_FREE_BYTES = 65_536;
/** From file systems that don't know their free space. */
const UNSUPPORTED = new Set(['ENOSYS', 'ENOTSUP', 'EOPNOTSUPP']);

/** Proves that a folder takes a new file before any work is spent on it. A missing one is left to whoever writes. */
export async function assertTakesFile(folder: string, minimumBytes = DEFAULT_FREE_BYTES): Promise<void> {
  const existing = await nearestFolder(folder);
  if ((await freeBytes(existing)) < minimumBytes) throw codedError('ENOSPC', '目标目录可用空间不足');
  const probe = join(existing, `.markdown-probe-${randomUUID()}.tmp`);
  // Some take folders but no files, such as the root of a Windows drive.
  await (existing === folder ? writeNewFile(probe, '') : mkdir(probe));
  // Where nothing may be deleted, files can be written all the same.
  await rm(probe, { recursive: true }).catch(() => undefined);
}

/** In which the missing ones would be made. */
async function nearestFolder(path: string): Promise<string> {
  try {
    await stat(path);
    return path;
  } catch (error) {
    const parent = dirname(path);
    if (codeOf(error) !== 'ENOENT' || parent === path) throw error;
    return nearestFolder(parent);
  }
}

async function freeBytes(folder: string): Promise<number> {
  try {
    const { bavail, bsize } = await statfs(folder);
    return bavail * bsize;
  } catch (error) {
    if (UNSUPPORTED.has(codeOf(error) ?? '')) return Number.POSITIVE_INFINITY;
    throw error;
  }
}
