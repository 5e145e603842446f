// Replaces a stored file in one step: readers see the old content or the new one, never a part of it, also when
// the power fails in between.
import { randomUUID } from 'node:crypto';
import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { link, lstat, open, readdir, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { codeOf } from '#shared/errors.ts';
import { sleep } from '#shared/sleep.ts';

/** Virus scanners and backup programs hold a fresh file for a moment. */
const BUSY_CODES = new Set(['EACCES', 'EPERM', 'EBUSY']);
const RETRY_DELAYS_MS = [20, 50, 100, 200, 400];

export function temporaryBeside(path: string): string {
  // Without the name of the file, which may have the full length that a name can have.
  return join(dirname(path), `.tavrin-${randomUUID()}.tmp`);
}

/** ".tavrin-…", ".markdown-…" and ".markdown-probe-…", each with a UUID: never a file of somebody else's. */
const TEMPORARY_NAME =
  /^\.(?:tavrin|markdown|markdown-probe)-[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/;
/** Far longer than a file that is being written stays untouched. */
const ABANDONED_MS = 2 * 60_000;

/** Removes what a run that was killed while it wrote into a folder has left there. */
export async function removeAbandonedFiles(
  folder: string,
  untouchedSince = Date.now() - ABANDONED_MS,
): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    if (!TEMPORARY_NAME.test(name)) continue;
    const path = join(folder, name);
    const status = await lstat(path).catch(() => undefined);
    if (!status?.isFile() || status.mtimeMs > untouchedSince) continue;
    await rm(path, { force: true }).catch(() => undefined);
  }
}

/** False only for a folder that can be read and has none. */
export async function mayHoldTemporaryFiles(folder: string): Promise<boolean> {
  const names = await readdir(folder).catch(() => undefined);
  return names?.some((name) => TEMPORARY_NAME.test(name)) ?? true;
}

function isBusy(error: unknown): boolean {
  return BUSY_CODES.has(codeOf(error) ?? '');
}

export async function moveOver(temporary: string, path: string): Promise<void> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      await rename(temporary, path);
      return;
    } catch (error) {
      const delay = RETRY_DELAYS_MS[attempt];
      if (delay === undefined || !isBusy(error)) throw error;
      await sleep(delay);
    }
  }
}

/** Until its folder is on the disk too, a power failure can undo a move. Windows and some drives can't be asked. */
export async function syncFolder(path: string): Promise<void> {
  const folder = await open(path, 'r').catch(() => undefined);
  await folder?.sync().catch(() => undefined);
  await folder?.close().catch(() => undefined);
}

export async function replaceFileAtomically(
  path: string,
  data: string | Uint8Array,
  { mode }: { mode?: number } = {},
): Promise<void> {
  const temporary = temporaryBeside(path);
  try {
    await writeNewFile(temporary, data, mode);
    await moveOver(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
}

/** Leaves nothing behind when it fails. */
export async function writeNewFile(path: string, data: string | Uint8Array, mode?: number): Promise<void> {
  const file = await open(path, 'wx', mode);
  try {
    try {
      await file.writeFile(data);
      await file.sync();
    } finally {
      await file.close();
    }
  } catch (error) {
    await rm(path, { force: true }).catch(() => undefined);
    throw error;
  }
}

/** The file appears whole or not at all, and never in place of another: then it fails with "EEXIST". */
export async function createFileAtomically(
  path: string,
  data: string | Uint8Array,
  temporary = temporaryBeside(path),
): Promise<void> {
  await writeNewFile(temporary, data);
  try {
    await placeNewFile(temporary, path);
  } finally {
    await rm(temporary, { force: true }).catch(() => undefined);
  }
}

/** Fails with "EEXIST" when the name is taken. The temporary file may stay, for the caller to remove. */
export async function placeNewFile(temporary: string, path: string): Promise<void> {
  // Memory sticks and some network drives have no links.
  await link(temporary, path).catch(() => moveToNewName(temporary, path));
}

/** Takes the name with an empty file first, so that no other file is in the way of the move. */
async function moveToNewName(temporary: string, path: string): Promise<void> {
  await writeNewFile(path, '');
  try {
    await rename(temporary, path);
  } catch (error) {
    await rm(path, { force: true }).catch(() => undefined);
    throw error;
  }
}

/** Replaces a file as above, for code that runs while the process ends. */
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
