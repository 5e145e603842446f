import { access, lstat } from 'node:fs/promises';
import { codeOf } from '#shared/errors.ts';

export function pathExists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}

/** For whoever goes on to write there: a path that can't be looked at is a failure, not a free one. */
export async function isPathFree(path: string): Promise<boolean> {
  try {
    await lstat(path);
    return false;
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return true;
    throw error;
  }
}
