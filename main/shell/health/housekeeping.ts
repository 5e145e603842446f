// Documents under review pass through temporary folders. A run that ended abnormally leaves them behind; the next
// start removes them in the background.
import { lstat, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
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
  /^(?:morvek-(?:docx-img|markdown|markdown-worker|table)|tavrix-(?:mineru-refine|pdf-ocr|pdf-sources|region|seal-batch|text-pdf-image-ocr))-(?:(?:\d+-)?[A-Za-z0-9]{6}|\d{13})$/;

/** A developer runs several at once, and keeps for a day what they left. */
async function removeFormerFolders(): Promise<void> {
  await rm(join(getUserDataPath(), 'docx-cache'), { recursive: true, force: true }).catch(() => undefined);
  const root = getSafeTempDir();
  const oldest = getResourcesPath() ? performance.timeOrigin : Date.now() - DAY_MS;
  for (const name of await readdir(root).catch(() => [])) {
    if (!FORMER_FOLDERS.has(name) && !FORMER_TASK_FOLDER.test(name)) continue;
    const folder = join(root, name);
    const status = await lstat(folder).catch(() => undefined);
    if (!status?.isDirectory() || status.mtimeMs >= oldest || (await holdsCaseMaterial(folder))) continue;
    await removeWorkFolder(folder);
  }
}

/** What can't be looked through may hold some. */
async function holdsCaseMaterial(folder: string): Promise<boolean> {
  const paths = await readdir(folder, { recursive: true }).catch(() => undefined);
  return !paths || [folder, ...paths.map((path) => join(folder, path))].some(isCaseMaterial);
}

export async function runHousekeeping(
  legacyOffice: Pick<LegacyOfficeService, 'removeWorkOfEndedRuns'>,
): Promise<void> {
  taskMetrics.recordT47StartupScan({ staleDirsRemoved: await legacyOffice.removeWorkOfEndedRuns() });
  await removeFormerFolders();
}
