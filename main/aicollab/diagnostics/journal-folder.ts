// The files that both programs write side by side. Whatever stands in the place of one of them, a link above all, is
// somebody else's and is never written to.
import { constants } from 'node:fs';
import { lstat, mkdir, open, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { removeAbandonedFiles, replaceFileAtomically } from '#main/base/atomic-file.ts';
import { codeOf } from '#shared/errors.ts';

/** Only for the user who runs the programs. */
export const PRIVATE_MODE = 0o600;
const LONGEST_JOURNAL_BYTES = 512 * 1024;
const KEPT_LINES = 128;

/** 2026-07-31_0123456789abcdef.jsonl */
const JOURNAL_NAME = /^\d{4}-\d{2}-\d{2}_[0-9a-f]{16}\.jsonl$/;
/** A bundle, or what a run that was killed left of one. */
const BUNDLE_NAME = /^AI协作失败_\d{8}_[0-9a-f]{12}\.zip(?:\.[0-9a-f]{16}\.tmp)?$/;

export interface JournalFolders {
  bundles: string;
  journals: string;
}

export interface JournalLimits {
  retentionMs: number;
  maxBytes: number;
}

export function journalFolders(userData: string): JournalFolders {
  const bundles = join(userData, 'diagnostics', 'ai-collab');
  return { bundles, journals: join(bundles, '_events') };
}

/** False when something else stands there. */
export async function prepareFolders({ bundles, journals }: JournalFolders): Promise<boolean> {
  await mkdir(bundles, { recursive: true });
  if (!(await isRealFolder(bundles))) return false;
  await mkdir(journals, { recursive: true });
  return isRealFolder(journals);
}

async function isRealFolder(path: string): Promise<boolean> {
  const status = await lstat(path).catch(() => undefined);
  return status?.isDirectory() ?? false;
}

/** The size of a regular file, "free" where there is none, "taken" where something else stands. */
export async function lookAt(path: string): Promise<{ size: number } | 'free' | 'taken'> {
  try {
    const status = await lstat(path);
    return status.isFile() ? status : 'taken';
  } catch (error) {
    return codeOf(error) === 'ENOENT' ? 'free' : 'taken';
  }
}

/** False when the line could not be written. A journal that has grown too long keeps its end. */
export async function appendToJournal(path: string, line: string): Promise<boolean> {
  const present = await lookAt(path);
  if (present === 'taken') return false;
  if (present !== 'free' && present.size > LONGEST_JOURNAL_BYTES) {
    const lines = (await readFile(path, 'utf8')).split('\n').filter((written) => written.trim() !== '');
    await replaceFileAtomically(path, `${lines.slice(-KEPT_LINES).join('\n')}\n`, { mode: PRIVATE_MODE });
  }
  // A link could have taken the place meanwhile. Windows has no such flag.
  const unlinked = constants.O_NOFOLLOW ?? 0;
  const file = await open(
    path,
    constants.O_APPEND | constants.O_CREAT | constants.O_WRONLY | unlinked,
    0o600,
  );
  try {
    await file.writeFile(`${line}\n`);
  } finally {
    await file.close();
  }
  return true;
}

/** The youngest day first. */
export async function journalNames({ journals }: JournalFolders): Promise<string[]> {
  const names = await readdir(journals);
  return names
    .filter((name) => JOURNAL_NAME.test(name))
    .sort()
    .reverse();
}

/** Deletes what is too old, and the oldest files beyond the limit of all together. */
export async function pruneFolders(
  { bundles, journals }: JournalFolders,
  { retentionMs, maxBytes }: JournalLimits,
): Promise<void> {
  const files = (await Promise.all([bundles, journals].map(ownFiles))).flat();
  files.sort((a, b) => a.mtimeMs - b.mtimeMs);
  let total = files.reduce((sum, { size }) => sum + size, 0);
  for (const { path, size, mtimeMs } of files) {
    if (total <= maxBytes && Date.now() - mtimeMs <= retentionMs) continue;
    const isGone = await rm(path).then(
      () => true,
      () => false,
    );
    if (isGone) total -= size;
  }
}

async function ownFiles(folder: string) {
  if (!(await isRealFolder(folder))) return [];
  await removeAbandonedFiles(folder);
  const names = (await readdir(folder)).filter((name) => JOURNAL_NAME.test(name) || BUNDLE_NAME.test(name));
  const files = await Promise.all(
    names.map(async (name) => {
      const path = join(folder, name);
      const status = await lstat(path).catch(() => undefined);
      return status?.isFile() ? [{ path, size: status.size, mtimeMs: status.mtimeMs }] : [];
    }),
  );
  return files.flat();
}
