// What every sweep of temporary folders needs.
import { rm } from 'node:fs/promises';
import { sep } from 'node:path';
import { codeOf } from '#shared/errors.ts';
import { sleep } from '#shared/sleep.ts';

const REMOVAL_PAUSES_MS = [150, 300];
const PROTECTED_FOLDER = '案例';

/** Case material that somebody keeps below a temporary folder is never ours to delete. */
export function isProtectedPath(path: string): boolean {
  return path.split(sep).includes(PROTECTED_FOLDER);
}

/** Tries three times: a virus scanner or a program that is ending may still hold a file. */
export async function removeFolder(path: string): Promise<boolean> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      await rm(path, { recursive: true });
      return true;
    } catch {
      const pause = REMOVAL_PAUSES_MS[attempt];
      if (pause === undefined) return false;
      await sleep(pause);
    }
  }
}

export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    // It runs, but belongs to another user.
    return codeOf(error) === 'EPERM';
  }
}
