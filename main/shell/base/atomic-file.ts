// Replaces a stored file in one step: readers see the old content or the new one, never a part of it, also when
// the power fails in between.
import { randomUUID } from 'node:crypto';
import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { open, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';

/** Virus scanners and backup programs hold a fresh file for a moment. */
const BUSY_CODES = new Set(['EACCES', 'EPERM', 'EBUSY']);
const RETRY_DELAYS_MS = [20, 50, 100, 200, 400];

function temporaryBeside(path: string): string {
  // Without the name of the file, which may have the full length that a name can have.
  return join(dirname(path), `.${randomUUID()}.tmp`);
}

function isBusy(error: unknown): boolean {
  return BUSY_CODES.has((error as NodeJS.ErrnoException).code ?? '');
}

export async function replaceFileAtomically(path: string, data: string | Uint8Array): Promise<void> {
  const temporary = temporaryBeside(path);
  try {
    const file = await open(temporary, 'wx');
    try {
      await file.writeFile(data);
      await file.sync();
    } finally {
      await file.close();
    }
    for (let attempt = 0; ; attempt += 1) {
      try {
        await rename(temporary, path);
        return;
      } catch (error) {
        const delay = RETRY_DELAYS_MS[attempt];
        if (delay === undefined || !isBusy(error)) throw error;
        await new Promise((resolve) => setTimeout(resolve, delay));
      }
    }
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
}

/** The same for code that runs while the process ends. */
export function replaceFileAtomicallySync(path: string, data: string | Uint8Array): void {
  const temporary = temporaryBeside(path);
  try {
    const file = openSync(temporary, 'wx');
    try {
      writeFileSync(file, data);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    for (let attempt = 0; ; attempt += 1) {
      try {
        renameSync(temporary, path);
        return;
      } catch (error) {
        const delay = RETRY_DELAYS_MS[attempt];
        if (delay === undefined || !isBusy(error)) throw error;
        Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, delay);
      }
    }
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
