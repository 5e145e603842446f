// The copies of Word documents between their detection and their export.
import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inDataFolder } from '#main/base/data-folder.ts';
import { getUserDataPath } from '#main/base/paths.ts';

/** With the id before it, a longer name would be too long for the disk. */
const SHOWN_NAME_LENGTH = 60;

export interface TempDocx {
  path: string;
  buffer: Uint8Array;
  reused: boolean;
  /** An earlier copy that no longer holds the document. */
  stalePath?: string;
}

export function resolveTempDir(): string {
  return join(getUserDataPath(), 'docx-cache');
}

export async function getTempDirPath(): Promise<string> {
  const folder = resolveTempDir();
  await inDataFolder(() => mkdir(folder, { recursive: true }));
  return folder;
}

export async function saveTempDocx(bytes: Uint8Array, displayName: string): Promise<string> {
  const safeName = displayName.replace(/[^A-Za-z0-9\u4e00-\u9fff._-]/g, '_').slice(-SHOWN_NAME_LENGTH);
  const path = join(await getTempDirPath(), `${randomUUID()}_${safeName}`);
  try {
    await inDataFolder(() => writeFile(path, bytes, { mode: 0o600 }));
  } catch (error) {
    await cleanupTempFile(path);
    throw error;
  }
  return path;
}

/** The earlier copy when it still holds exactly these bytes, else a new one. */
export async function ensureTempDocx(
  bytes: Uint8Array,
  displayName: string,
  earlierPath?: string,
): Promise<TempDocx> {
  const known = earlierPath?.trim();
  const buffer = known ? await readFile(known).catch(() => undefined) : undefined;
  if (known && buffer?.equals(bytes)) return { path: known, buffer, reused: true };
  const path = await saveTempDocx(bytes, displayName);
  return { path, buffer: bytes, reused: false, ...(known && { stalePath: known }) };
}

export async function cleanupTempFile(path: string): Promise<void> {
  await rm(path, { force: true }).catch(() => {});
}

/** For the end of the process. */
export function removeTempFilesSync(): void {
  try {
    rmSync(resolveTempDir(), { recursive: true, force: true });
  } catch {
    // The next start sweeps it.
  }
}

/** Only one run uses a user folder at a time, so what is older than this one belongs to nobody. */
export async function cleanupExpiredTempFiles(): Promise<void> {
  const folder = await getTempDirPath();
  const oldest = performance.timeOrigin;
  for (const name of await readdir(folder)) {
    const path = join(folder, name);
    const entry = await stat(path).catch(() => undefined);
    if (entry && entry.mtimeMs < oldest) await rm(path, { force: true, recursive: true }).catch(() => {});
  }
}
