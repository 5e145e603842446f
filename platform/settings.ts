// What the application decides before its first window opens. Kept apart from the life cycle, because the
// browser's host and the helper processes need it too.
import { lstatSync, mkdirSync, statSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { environment } from './environment.ts';
import { buildFolder } from './run-mode.ts';
import type { FolderName } from './types.ts';
import { userFolder, xdgConfigFolder } from './user-folders.ts';

const FOLDER = 'morvek-tavrin';

let userData: string | undefined;
const switches = new Map<string, string[]>();

/** Where the user's run has its packaged files (`settleRunMode`); a development run reads them from the sources. */
export function resourcesPath(): string | undefined {
  return environment.MORVEK_RESOURCES_PATH?.trim() || undefined;
}

function appDataPath(): string {
  if (process.platform === 'win32') return environment.APPDATA || join(homedir(), 'AppData', 'Roaming');
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  return xdgConfigFolder();
}

export function getPath(name: FolderName): string {
  switch (name) {
    case 'userData':
      userData ??= join(appDataPath(), FOLDER);
      mkdirSync(userData, { recursive: true, mode: 0o700 });
      return userData;
    case 'appData':
      return appDataPath();
    case 'temp':
      return tempPath();
    case 'home':
      return homedir();
    default:
      return userFolder(name);
  }
}

/**
 * Most Linux machines have one temporary folder for all their users. Whoever made a folder there first could exchange
 * what is put into it, so ours is made and checked here.
 */
function tempPath(): string {
  const folder = tmpdir();
  const user = process.getuid?.();
  const isShared = ((statSync(folder, { throwIfNoEntry: false })?.mode ?? 0) & 0o002) !== 0;
  if (user === undefined || !isShared) return folder;
  const own = join(folder, `${FOLDER}-${user}`);
  return isPrivateTo(user, own) ? own : join(homedir(), '.morvek-tmp');
}

function isPrivateTo(user: number, folder: string): boolean {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const info = lstatSync(folder);
    return info.isDirectory() && info.uid === user && (info.mode & 0o077) === 0;
  } catch {
    return false;
  }
}

export function setUserDataPath(folder: string): void {
  userData = folder;
}

/** The built page stands beside the program that runs. */
export function pageFolder(): string {
  return join(buildFolder(), 'page');
}

/** Switches that take a list (features, say) collect their values. */
export function addBrowserSwitch(name: string, value?: string): void {
  switches.set(name, [...(switches.get(name) ?? []), ...(value === undefined ? [] : [value])]);
}

export function browserSwitches(): string[] {
  return [...switches].map(([name, values]) =>
    values.length > 0 ? `--${name}=${values.join(',')}` : `--${name}`,
  );
}

export function hasDisplay(): boolean {
  const needsDisplay = process.platform !== 'win32' && process.platform !== 'darwin';
  return !needsDisplay || !!(environment.DISPLAY || environment.WAYLAND_DISPLAY);
}
