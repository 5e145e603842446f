// The temporary file and the spool folder of one save, beside its target.

import { randomBytes, randomUUID } from 'node:crypto';
import { lstat, mkdir, readdir, rm } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { removeAbandonedFiles } from '#main/base/atomic-file.ts';
import { KEY_BYTES } from '#main/storage/container/sealing.ts';
import type { Spool } from './primitives/spool.ts';

/** .案卷.qav.0b9c6f0e-6c3e-4b53-9d1e-2f6a7c1d8e90.v3tmp, and the same with ".payloads" */
const TEMPORARY_NAME = /^\..+\.[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.v3tmp(?:\.payloads)?$/;
/** The target's name may have the full length that a name can have. */
const KEPT_NAME_CHARACTERS = 32;
/** A colleague's machine may be saving into the same folder. */
const ABANDONED_MS = 30 * 60_000;

const inUse = new Set<string>();

export async function withSavePlace<Result>(
  target: string,
  save: (temporary: string, spool: Spool) => Promise<Result>,
): Promise<Result> {
  const folder = dirname(resolve(target));
  // What a killed save has left may be the very space that this one needs.
  await removeAbandonedSaves(folder);
  const name = [...basename(target)].slice(0, KEPT_NAME_CHARACTERS).join('');
  const temporary = join(folder, `.${name}.${randomUUID()}.v3tmp`);
  const spool = { folder: `${temporary}.payloads`, key: randomBytes(KEY_BYTES) };
  inUse.add(temporary).add(spool.folder);
  try {
    await mkdir(spool.folder, { mode: 0o700 });
    return await save(temporary, spool);
  } finally {
    spool.key.fill(0);
    for (const path of [temporary, spool.folder]) {
      await remove(path);
      inUse.delete(path);
    }
  }
}

async function removeAbandonedSaves(folder: string): Promise<void> {
  await removeAbandonedFiles(folder);
  for (const name of await readdir(folder).catch(() => [])) {
    const path = join(folder, name);
    if (!TEMPORARY_NAME.test(name) || inUse.has(path)) continue;
    const status = await lstat(path).catch(() => undefined);
    if (status && Date.now() - status.mtimeMs > ABANDONED_MS) await remove(path);
  }
}

/** What stays is encrypted, and goes with a later save. */
function remove(path: string): Promise<void> {
  return rm(path, { recursive: true, force: true, maxRetries: 2 }).catch(() => undefined);
}
