// The user's own folders. Their names follow his language ("文档"), and he or his firm may have moved them.
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, join, resolve } from 'node:path';
import { environment } from './environment.ts';
import { powerShell, runBlocking } from './host/system-command.ts';

const FOLDERS = {
  documents: { usual: 'Documents', xdg: 'XDG_DOCUMENTS_DIR', windows: 'shell:Personal' },
  desktop: { usual: 'Desktop', xdg: 'XDG_DESKTOP_DIR', windows: 'shell:Desktop' },
  downloads: { usual: 'Downloads', xdg: 'XDG_DOWNLOAD_DIR', windows: 'shell:Downloads' },
};
type UserFolder = keyof typeof FOLDERS;

/** XDG_DOCUMENTS_DIR="$HOME/文档" */
const XDG_LINE = /^\s*(XDG_\w+)\s*=\s*"(\$HOME(?=[/"]))?((?:[^"\\]|\\.)*)"/gm;
const KNOWN_FOLDER = '(New-Object -ComObject Shell.Application).NameSpace($request.name).Self.Path';

/** Asking Windows holds the process for a moment, so each answer is kept. */
const knownFolders = new Map<UserFolder, string | undefined>();

export function userFolder(name: UserFolder): string {
  const usual = join(homedir(), FOLDERS[name].usual);
  // macOS translates only what the Finder shows, and keeps the place.
  if (process.platform === 'darwin') return usual;
  const named = process.platform === 'win32' ? knownFolder(name) : xdgFolder(name);
  return named && isAbsolute(named) ? resolve(named) : usual;
}

export function xdgConfigFolder(): string {
  return environment.XDG_CONFIG_HOME || join(homedir(), '.config');
}

function xdgFolder(name: UserFolder): string | undefined {
  try {
    const lines = [...readFileSync(join(xdgConfigFolder(), 'user-dirs.dirs'), 'utf8').matchAll(XDG_LINE)];
    const [, , home, path = ''] = lines.findLast(([, key]) => key === FOLDERS[name].xdg) ?? [];
    return (home ? homedir() : '') + path.replace(/\\(.)/g, '$1');
  } catch {
    // A desktop that names no folders has the usual ones.
    return undefined;
  }
}

function knownFolder(name: UserFolder): string | undefined {
  if (!knownFolders.has(name)) knownFolders.set(name, askWindows(name));
  return knownFolders.get(name);
}

function askWindows(name: UserFolder): string | undefined {
  try {
    const { output, exitCode } = runBlocking(powerShell(KNOWN_FOLDER, { name: FOLDERS[name].windows }));
    return exitCode === 0 ? output.trim() : undefined;
  } catch {
    // Some firms forbid PowerShell.
    return undefined;
  }
}
