// Documents under review pass through temporary folders. A run that ended abnormally leaves them behind; the next
// start removes them in the background.
import { lstat, readdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { getResourcesPath, getSafeTempDir, getUserDataPath } from '#main/base/paths.ts';
import { isCaseMaterial, removeWorkFolder } from '#main/base/work-folders.ts';
import { taskMetrics } from '#main/engine/diagnostic-counters.ts';
import type { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';

const DAY_MS = 24 * 60 * 60 * 1000;
/** Where earlier versions put documents, and development runs what they keep to look at. It needs no new names. */
const FORMER_FOLDERS = new Set([
  '.morvek-cache',
  'morvek-docx-cache',
  'morvek-legacy-office',
  'morvek-pseudonym-restore',
  'morvek-source-registry',
  'tavrix-debug-overlays',
  'tavrix-tmp',
]);
/**
 * One for each task: tavrix-region-a1B2c3, morvek-table-4711-a1B2c3, morvek-docx-img-1767225600000. The beginning alone
 * would not do: the user's own files lie here too, attachments that he opened from a mail.
 */
const FORMER_TASK_FOLDER =
  /^(?:morvek-(?:docx-img|markdown|markdown-worker|table)|ocr-tools|tavrix-(?:mineru-refine|pdf-ocr|pdf-sources|region|seal-batch|text-pdf-image-ocr))-(?:(?:\d+-)?[A-Za-z0-9]{6}|\d{13})$/;
/** The names that a task masked, or a piece of its document: morvek-docx-entities-<uuid>.json */
const FORMER_TASK_FILE =
  /^morvek-(?:docx-(?:entities|image|replacements|revisions)|image-ocr-infos)-[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.(?:docx|jpg|json|png)$/;

/** A developer runs several at once, and keeps for a day what they left. */
async function removeFormerWork(): Promise<void> {
  await rm(join(getUserDataPath(), 'docx-cache'), { recursive: true, force: true }).catch(() => undefined);
  const root = getSafeTempDir();
  const oldest = getResourcesPath() ? performance.timeOrigin : Date.now() - DAY_MS;
  for (const name of await readdir(root).catch(() => [])) {
    const isFile = FORMER_TASK_FILE.test(name);
    if (!isFile && !FORMER_FOLDERS.has(name) && !FORMER_TASK_FOLDER.test(name)) continue;
    const path = join(root, name);
    const status = await lstat(path).catch(() => undefined);
    if (!status || status.mtimeMs >= oldest) continue;
    const isLeft = isFile
      ? status.isFile() && !isCaseMaterial(path)
      : status.isDirectory() && (await holdsOnlyOurs(path));
    if (isLeft) await removeWorkFolder(path);
  }
}

/** What can't be looked through may hold case material. */
async function holdsOnlyOurs(folder: string): Promise<boolean> {
  const paths = await readdir(folder, { recursive: true }).catch(() => undefined);
  if (!paths || [folder, ...paths.map((path) => join(folder, path))].some(isCaseMaterial)) return false;
  // Others may name a folder so, too: ocr-tools-backup. Ours holds the picture of a region.
  const isRegion = paths.includes('region.png') && paths.every((path) => path.startsWith('region.'));
  return isRegion || !basename(folder).startsWith('ocr-tools-');
}

export async function runHousekeeping(
  legacyOffice: Pick<LegacyOfficeService, 'removeWorkOfEndedRuns'>,
): Promise<void> {
  taskMetrics.recordT47StartupScan({ staleDirsRemoved: await legacyOffice.removeWorkOfEndedRuns() });
  await removeFormerWork();
}
