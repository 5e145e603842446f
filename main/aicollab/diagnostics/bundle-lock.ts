import { lstat, open, rm } from 'node:fs/promises';
import { codeOf } from '#shared/errors.ts';
import { sleep } from '#shared/sleep.ts';
import { PRIVATE_MODE } from './journal-folder.ts';

const ATTEMPTS = 20;
const PAUSE_MS = 25;
/** Far longer than a bundle takes: whoever held the lock has ended. */
const ABANDONED_MS = 60_000;

/** The application and the adapter write bundles of the same name. Who can't get the lock soon goes without. */
export async function withBundleLock(bundle: string, write: () => Promise<void>): Promise<void> {
  const path = `${bundle}.lock`;
  const lock = await takeLock(path);
  if (!lock) return;
  try {
    await write();
  } finally {
    await lock.close();
    await rm(path, { force: true });
  }
}

async function takeLock(path: string) {
  for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
    try {
      return await open(path, 'wx', PRIVATE_MODE);
    } catch (error) {
      if (codeOf(error) !== 'EEXIST') throw error;
    }
    const status = await lstat(path).catch(() => undefined);
    if (status && !status.isFile()) return undefined;
    if (status && Date.now() - status.mtimeMs > ABANDONED_MS) await rm(path, { force: true });
    await sleep(PAUSE_MS);
  }
  return undefined;
}
