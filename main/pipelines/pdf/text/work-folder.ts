import { mkdtemp } from 'node:fs/promises';
import { join } from 'node:path';
import { removeFolder } from '#main/base/leftovers.ts';
import { getSafeTempDir } from '#main/base/paths.ts';

/** For pictures of pages, which must not outlive the work. */
export async function inWorkFolder<T>(prefix: string, work: (folder: string) => Promise<T>): Promise<T> {
  const folder = await mkdtemp(join(getSafeTempDir(), prefix));
  try {
    return await work(folder);
  } finally {
    await removeFolder(folder);
  }
}
