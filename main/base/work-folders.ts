// What a task puts on the disk while it works lies in a folder that only the user can open, and goes with the task.
// The name says which process made it, so that a start can tell what a killed run has left from what others still use.
import { readdirSync, rmdirSync, rmSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { join, resolve, sep } from 'node:path';
import type { Environment } from '#platform/environment.ts';
import { codeOf } from '#shared/errors.ts';
import { getSafeTempDir, getUserDataPath } from './paths.ts';

const PREFIX = 'tavrin-work-';
const OWNER = /^tavrin-work-(\d+)-/;
/** Word and WPS outlive us; by this file the next start ends them. It holds nothing of a document. */
const OUTLIVING_PROCESS = /^office-process-(?:word|wps)\.json$/;
/** Case material that somebody keeps below a temporary folder is never ours to delete. */
const PROTECTED_FOLDER = '案例';

/** For work that has no one end; `removeWorkFolder` belongs to it. */
export async function makeWorkFolder(parent = getSafeTempDir()): Promise<string> {
  await mkdir(parent, { recursive: true });
  return mkdtemp(join(resolve(parent), `${PREFIX}${process.pid}-`));
}

export async function inWorkFolder<Result>(
  work: (folder: string) => Promise<Result>,
  parent?: string,
): Promise<Result> {
  const folder = await makeWorkFolder(parent);
  try {
    return await work(folder);
  } finally {
    await removeWorkFolder(folder);
  }
}

/** Tries three times: a virus scanner or a program that is ending may still hold a file. */
export function removeWorkFolder(folder: string): Promise<boolean> {
  return rm(folder, { recursive: true, force: true, maxRetries: 2, retryDelay: 150 }).then(
    () => true,
    () => false,
  );
}

/** For a program that writes files of its own: they go with the folder, even when the program is killed. */
export function temporaryFilesIn(folder: string): Environment {
  return { TMPDIR: folder, TEMP: folder, TMP: folder };
}

/** For the end of the process, which also ends its threads. */
export function removeOwnWorkFolders(parent = getSafeTempDir()): void {
  for (const name of namesIn(parent)) {
    const folder = join(parent, name);
    if (ownerOf(name) !== process.pid) continue;
    try {
      const documents = readdirSync(folder).filter((file) => !OUTLIVING_PROCESS.test(file));
      for (const file of documents) rmSync(join(folder, file), { recursive: true, force: true });
      rmdirSync(folder);
    } catch {
      // The next start removes the rest.
    }
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** Ends what still works in a folder, and would hold it or fill it again. */
export type EndPrograms = (folder: string) => Promise<void>;

/** Once for each start. */
export async function removeWorkOfEndedRuns(
  endPrograms: EndPrograms,
  parent = getSafeTempDir(),
): Promise<number> {
  const lastRun = await takeOverFromLastRun();
  const isLeft = (owner: number, folder: string) =>
    owner === process.pid ? isOlderThanWe(folder) : owner === lastRun || !isRunning(owner);
  return removeWork(isLeft, endPrograms, parent);
}

/** For whoever saw that run end. */
export function removeWorkOf(
  endedRun: number,
  endPrograms: EndPrograms,
  parent = getSafeTempDir(),
): Promise<number> {
  return removeWork((owner) => owner === endedRun, endPrograms, parent);
}

export function isCaseMaterial(path: string): boolean {
  return resolve(path).split(sep).includes(PROTECTED_FOLDER);
}

async function removeWork(
  isLeft: (owner: number, folder: string) => boolean | Promise<boolean>,
  endPrograms: EndPrograms,
  parent: string,
): Promise<number> {
  if (isCaseMaterial(parent)) return 0;
  const removed = await Promise.all(
    (await readdir(parent).catch(() => [])).map(async (name) => {
      const folder = join(resolve(parent), name);
      const owner = ownerOf(name);
      if (owner === undefined || !(await isLeft(owner, folder))) return false;
      await endPrograms(folder);
      return removeWorkFolder(folder);
    }),
  );
  return removed.filter(Boolean).length;
}

/**
 * Only one run uses a user-data folder at a time, so the last one has ended, even if another program has its number:
 * Windows gives them out again at once.
 */
async function takeOverFromLastRun(): Promise<number> {
  const note = join(getUserDataPath(), 'last-process');
  const lastRun = Number(await readFile(note, 'utf8').catch(() => ''));
  await writeFile(note, String(process.pid)).catch(() => undefined);
  return lastRun;
}

function ownerOf(name: string): number | undefined {
  const owner = OWNER.exec(name)?.[1];
  return owner === undefined ? undefined : Number(owner);
}

/** An earlier run may have had our number. */
async function isOlderThanWe(folder: string): Promise<boolean> {
  const { mtimeMs } = await stat(folder).catch(() => ({ mtimeMs: Number.POSITIVE_INFINITY }));
  return mtimeMs < performance.timeOrigin;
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
