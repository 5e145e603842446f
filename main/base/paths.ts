// Where things are on this machine. Worker threads and helper processes load this file too, each with a user-data
// setting of its own.
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { environment } from '#platform/environment.ts';
import { getPath, resourcesPath } from '#platform/settings.ts';

let userDataPath: string | undefined;

export function setUserDataPath(folder: string): void {
  userDataPath = folder;
}

export function getUserDataPath(): string {
  userDataPath ??= join(homedir(), '.morvek-tavrin-app');
  return userDataPath;
}

export function getWorkspacePath(): string {
  return join(getUserDataPath(), 'workspaces');
}

export function getSnapshotPath(): string {
  return join(getUserDataPath(), 'learning_snapshots');
}

export function getFeedbackPath(): string {
  return join(getUserDataPath(), 'feedback');
}

/** The folder that an installed copy keeps its packaged files in; a run from the sources has none. */
export function getResourcesPath(): string | undefined {
  return resourcesPath();
}

function getConfigBasePath(): string {
  const resources = getResourcesPath();
  if (!resources) return join(process.cwd(), 'config');
  const candidates = [join(resources, 'app', 'config'), join(resources, 'config')];
  return candidates.find((folder) => existsSync(folder)) ?? candidates[0];
}

export function getConfigPath(fileName: string): string {
  return join(getConfigBasePath(), fileName);
}

/** Some start menus launch programs inside the system folder, where nothing may be written. */
export function getSafeTempDir(): string {
  const candidates = [getPath('temp'), environment.TEMP || environment.TMP];
  const safe = candidates.find((folder) => folder && !folder.toLowerCase().includes('system32'));
  return safe ?? join(homedir(), '.morvek-tmp');
}

export function getAppRoot(): string {
  const override = environment.MORVEK_APP_ROOT?.trim();
  if (override && existsSync(override)) return override;
  return getResourcesPath() ?? process.cwd();
}
