// Documents under review pass through temporary folders. A run that ended abnormally leaves them behind; the next
// start removes them in the background.
import { lstat, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { getResourcesPath, getSafeTempDir, getUserDataPath } from '#main/base/paths.ts';
import { removeWorkFolder } from '#main/base/work-folders.ts';
import { taskMetrics } from '#main/engine/diagnostic-counters.ts';
import type { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';

const DAY_MS = 24 * 60 * 60 * 1000;
/** Where earlier versions put documents, and development runs what they keep to look at. It needs no new names. */
const FORMER_FOLDERS = /^(?:morvek-|tavrix-|ocr-tools-|\.morvek-cache$)/;

/** A developer runs several at once, and keeps for a day what they left. */
async function removeFormerFolders(): Promise<void> {
  await rm(join(getUserDataPath(), 'docx-cache'), { recursive: true, force: true }).catch(() => undefined);
  const root = getSafeTempDir();
  const oldest = getResourcesPath() ? performance.timeOrigin : Date.now() - DAY_MS;
  for (const name of await readdir(root).catch(() => [])) {
    const status = FORMER_FOLDERS.test(name) && (await lstat(join(root, name)).catch(() => undefined));
    if (status && status.mtimeMs < oldest) await removeWorkFolder(join(root, name));
  }
}

export async function runHousekeeping(
  legacyOffice: Pick<LegacyOfficeService, 'removeWorkOfEndedRuns'>,
): Promise<void> {
  taskMetrics.recordT47StartupScan({ staleDirsRemoved: await legacyOffice.removeWorkOfEndedRuns() });
  await removeFormerFolders();
}
