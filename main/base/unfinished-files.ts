// A restored document is written beside masked ones, and holds the real names from its first byte on. Should the
// application be killed meanwhile, somebody has to find what it left: hidden, it would go out with the folder.
import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rm, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { mayHoldTemporaryFiles, removeAbandonedFiles, writeNewFile } from './atomic-file.ts';
import { getUserDataPath } from './paths.ts';

/** A stick that was pulled out comes back, but not for ever. */
const KEPT_NOTE_MS = 30 * 24 * 60 * 60_000;

const notesFolder = () => join(getUserDataPath(), 'unfinished');

/** Notes the folder until the files with originals that `write` puts into it are whole or gone. */
export async function writingOriginalsInto<Result>(
  folder: string,
  write: () => Promise<Result>,
): Promise<Result> {
  const note = join(notesFolder(), randomUUID());
  try {
    await mkdir(notesFolder(), { recursive: true, mode: 0o700 });
    await writeNewFile(note, resolve(folder), 0o600);
  } catch {
    // A full data disk is no reason to refuse the file, which mostly gets whole.
  }
  try {
    return await write();
  } finally {
    // A stick that is pulled out meanwhile takes the unfinished file with it, and brings it back.
    if (!(await mayHoldTemporaryFiles(folder))) await rm(note, { force: true }).catch(() => undefined);
  }
}

/** Removes what runs that have ended left in the noted folders. */
export async function removeUnfinishedFiles(startedAt = performance.timeOrigin): Promise<void> {
  for (const name of await readdir(notesFolder()).catch(() => [])) {
    const note = join(notesFolder(), name);
    // Those of this run come and go.
    const notedAt = (await stat(note).catch(() => undefined))?.mtimeMs ?? startedAt;
    if (notedAt >= startedAt) continue;
    const folder = await readFile(note, 'utf8');
    await removeAbandonedFiles(folder, startedAt);
    // A program that outlived the run may still be writing one, or the drive be away.
    const isLeft = await mayHoldTemporaryFiles(folder);
    if (!isLeft || startedAt - notedAt > KEPT_NOTE_MS) await rm(note, { force: true });
  }
}
