// Documents under review pass through temporary folders. A run that ended abnormally leaves them behind; the next
// start sweeps them in the background.

import type { Dirent } from 'node:fs';
import { lstat, readdir, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { isProtectedPath, isRunning, removeFolder } from '#main/base/leftovers.ts';
import { getResourcesPath, getSafeTempDir } from '#main/base/paths.ts';
import { taskMetrics } from '#main/engine/diagnostic-counters.ts';
import { MARKDOWN_FOLDER_PREFIX } from '#main/markdown/copy/worker/markdown-export-worker-client.ts';
import { pruneStaleOfficeJobDirs, pseudonymRestoreTempRoot } from '#main/office/legacy/job-folders.ts';
import type { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';
import { cleanupExpiredTempFiles } from '#main/office/masking/temp-files.ts';
import { SOURCE_REGISTRY_FOLDER } from '#main/service/sources/source-registry.ts';
import { TABLE_FOLDER_PREFIX } from '#main/tables/worker/table-worker-client.ts';
import { SEAL_FOLDER_PREFIX } from '#main/visual/seals/seal-detector.ts';

const MAX_AGE_MS = 24 * 60 * 60 * 1000;
const IMAGE_TEMP_FOLDER = 'tavrix-tmp';
const CACHE_FOLDER = '.morvek-cache';
/** Where tasks put pages and pictures that are being recognised. */
const TASK_PREFIXES = [
  SEAL_FOLDER_PREFIX,
  'tavrix-pdf-ocr-',
  'tavrix-text-pdf-image-ocr-',
  'tavrix-mineru-refine-',
  'tavrix-region-',
  'morvek-docx-img-',
  'morvek-docx-image-',
  'ocr-tools-',
];

/** A running back end's folder: its process id and a UUID, "4711-0b6f…". */
const SOURCE_REGISTRY_DIR_PATTERN = /^(\d+)-[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/;

async function list(folder: string): Promise<Dirent[]> {
  return readdir(folder, { withFileTypes: true }).catch(() => []);
}

export interface SweepOptions {
  root?: string;
  now?: () => number;
  maxAgeMs?: number;
}

/**
 * Removes what ended runs of the back end left, whatever its age, and what is older than a day. A second copy of
 * the application with a user folder of its own may run beside this one; it keeps its documents.
 */
export async function sweepStaleSourceRegistryDirs(
  options: SweepOptions & { pid?: number } = {},
): Promise<{ familyRoot: string; staleDirsRemoved: number }> {
  const familyRoot = resolve(options.root ?? join(getSafeTempDir(), SOURCE_REGISTRY_FOLDER));
  const { now = Date.now, maxAgeMs = MAX_AGE_MS, pid = process.pid } = options;
  const entries = isProtectedPath(familyRoot) ? [] : await list(familyRoot);
  const removed = await Promise.all(
    entries.map(async (entry) => {
      const owner = SOURCE_REGISTRY_DIR_PATTERN.exec(entry.name)?.[1];
      if (!owner || !entry.isDirectory()) return false;
      const path = join(familyRoot, entry.name);
      const status = await stat(path).catch(() => undefined);
      if (!status) return false;
      const isAbandoned = Number(owner) !== pid && !isRunning(Number(owner));
      const isStale = isAbandoned || now() - status.mtimeMs > maxAgeMs;
      return isStale && removeFolder(path);
    }),
  );
  return { familyRoot, staleDirsRemoved: removed.filter(Boolean).length };
}

/** Removes old work files of the image pipeline; folders and links in it aren't its own. */
export async function sweepStaleImageTempFiles(options: SweepOptions = {}): Promise<number> {
  const root = resolve(options.root ?? join(getSafeTempDir(), IMAGE_TEMP_FOLDER));
  if (isProtectedPath(root)) return 0;
  const cutOff = (options.now ?? Date.now)() - (options.maxAgeMs ?? MAX_AGE_MS);
  let removed = 0;
  for (const entry of await list(root)) {
    if (!entry.isFile()) continue;
    const path = join(root, entry.name);
    const status = await lstat(path).catch(() => undefined);
    if (!status?.isFile() || status.mtimeMs >= cutOff) continue;
    const isGone = await rm(path, { force: true }).then(
      () => true,
      () => false,
    );
    if (isGone) removed += 1;
  }
  return removed;
}

/** Removes what earlier runs left in a folder. A developer runs several at once, and keeps it for a day to look at. */
async function sweepEarlierRuns(folder: string, isOurs = (_name: string) => true): Promise<void> {
  const root = resolve(folder);
  if (isProtectedPath(root)) return;
  const cutOff = getResourcesPath() ? performance.timeOrigin : Date.now() - MAX_AGE_MS;
  for (const { name } of await list(root)) {
    const status = isOurs(name) && (await lstat(join(root, name)).catch(() => undefined));
    if (status && status.mtimeMs < cutOff) await removeFolder(join(root, name));
  }
}

/** Removes the folders of runs that have ended: documents on their way, and spreadsheets that may take gigabytes. */
export async function sweepFoldersOfEndedRuns(root = resolve(getSafeTempDir())): Promise<void> {
  if (isProtectedPath(root)) return;
  const pattern = new RegExp(String.raw`^(?:${TABLE_FOLDER_PREFIX}|${MARKDOWN_FOLDER_PREFIX})(\d+)-`);
  for (const { name } of await list(root)) {
    const owner = pattern.exec(name)?.[1];
    if (owner && !isRunning(Number(owner))) await removeFolder(join(root, name));
  }
}

export async function runHousekeeping(
  legacyOffice: Pick<LegacyOfficeService, 'sweepStaleJobs'>,
): Promise<void> {
  const { staleDirsRemoved } = await sweepStaleSourceRegistryDirs();
  await legacyOffice.sweepStaleJobs();
  await pruneStaleOfficeJobDirs({ tempRoot: pseudonymRestoreTempRoot() });
  await cleanupExpiredTempFiles();
  taskMetrics.recordT47StartupScan({ staleDirsRemoved });
  await sweepStaleImageTempFiles();
  await sweepEarlierRuns(join(getSafeTempDir(), CACHE_FOLDER));
  // Programs of their own use the folder that the system names.
  for (const folder of new Set([getSafeTempDir(), tmpdir()]))
    await sweepEarlierRuns(folder, (name) => TASK_PREFIXES.some((prefix) => name.startsWith(prefix)));
  await sweepFoldersOfEndedRuns();
}
