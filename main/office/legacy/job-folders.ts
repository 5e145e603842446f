// A word processor works on files, so a job has a folder in which the document lies in the clear. It ends with the
// job; that of a back end which was killed ends at the next start.
import { readdirSync, rmdirSync, rmSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { isProtectedPath, isRunning, removeFolder } from '#main/base/leftovers.ts';
import { getSafeTempDir } from '#main/base/paths.ts';

const MAX_AGE_MS = 24 * 60 * 60 * 1000;
/** "job-4711-aB3xYz": the process that made it. */
const JOB_OWNER = /^job-(\d+)-/;
/** Word and WPS outlive us; this file lets the next start end them. It holds nothing of the document. */
const OUTLIVING_PROCESS = /^office-process-(?:word|wps)\.json$/;

export const legacyOfficeTempRoot = (): string => join(getSafeTempDir(), 'morvek-legacy-office');
export const pseudonymRestoreTempRoot = (): string => join(getSafeTempDir(), 'morvek-pseudonym-restore');

/** Runs `work` in a fresh folder that only the user can read, and removes it however the work ends. */
export async function withJobFolder<Result>(
  tempRoot: string,
  work: (folder: string) => Promise<Result>,
): Promise<Result> {
  await mkdir(tempRoot, { recursive: true });
  const folder = await mkdtemp(join(resolve(tempRoot), `job-${process.pid}-`));
  const atExit = () => removeAtExit(folder);
  process.once('exit', atExit);
  try {
    return await work(folder);
  } finally {
    await removeFolder(folder);
    process.off('exit', atExit);
  }
}

function removeAtExit(folder: string): void {
  try {
    for (const name of readdirSync(folder).filter((item) => !OUTLIVING_PROCESS.test(item))) {
      rmSync(join(folder, name), { recursive: true, force: true });
    }
    rmdirSync(folder);
  } catch {
    // The next start sweeps the rest.
  }
}

export interface PruneOptions {
  tempRoot: string;
  now?: number;
  maxAgeMs?: number;
  /** Ends what still works in a folder, which would hold it or fill it again. */
  beforeRemoval?(folder: string): Promise<void>;
}

/** Removes the job folders that are too old or whose process has ended, and answers how many. */
export async function pruneStaleOfficeJobDirs(options: PruneOptions): Promise<number> {
  const { now = Date.now(), maxAgeMs = MAX_AGE_MS } = options;
  const root = resolve(options.tempRoot);
  if (isProtectedPath(root)) return 0;
  const entries = await readdir(root, { withFileTypes: true }).catch(() => []);
  const jobs = entries.filter((entry) => entry.isDirectory() && entry.name.startsWith('job-'));
  const removed = await Promise.all(
    jobs.map(async ({ name }) => {
      const folder = join(root, name);
      const status = await stat(folder).catch(() => undefined);
      if (!status) return false;
      const owner = JOB_OWNER.exec(name)?.[1];
      const isAbandoned = owner !== undefined && !isRunning(Number(owner));
      if (!isAbandoned && status.mtimeMs >= now - maxAgeMs) return false;
      await options.beforeRemoval?.(folder);
      return removeFolder(folder);
    }),
  );
  return removed.filter(Boolean).length;
}
