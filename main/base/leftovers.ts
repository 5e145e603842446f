// What every sweep of temporary folders needs.
import { rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { sep } from 'node:path';
import { codeOf } from '#shared/errors.ts';
import { sleep } from '#shared/sleep.ts';

const REMOVAL_PAUSES_MS = [150, 300];
const PROTECTED_FOLDER = '案例';

/** They may hold pictures of pages, so they get a last try at the end. */
const unremoved = new Set<string>();

/** Case material that somebody keeps below a temporary folder is never ours to delete. */
export function isProtectedPath(path: string): boolean {
  return path.split(sep).includes(PROTECTED_FOLDER);
}

/** Tries three times: a virus scanner or a program that is ending may still hold a file. */
export async function removeFolder(path: string): Promise<boolean> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      await rm(path, { recursive: true });
      unremoved.delete(path);
      return true;
    } catch (error) {
      const pause = REMOVAL_PAUSES_MS[attempt];
      if (pause === undefined) {
        if (codeOf(error) !== 'ENOENT') unremoved.add(path);
        return false;
      }
      await sleep(pause);
    }
  }
}

/** For a folder that may still be in use when the user quits. */
export function removeFolderAtQuit(path: string): void {
  unremoved.add(path);
}

/** For the end of the process: those folders, and the ones that `removeFolder` had to give up. */
export function removeLeftoverFoldersSync(): void {
  for (const path of unremoved) {
    try {
      rmSync(path, { recursive: true, force: true });
      unremoved.delete(path);
    } catch {
      // Still held; the others may be free.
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
