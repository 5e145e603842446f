// The browser's profile: it remembers nothing that the user types, and offers him nothing.
import { lstatSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

type Preferences = Record<string, unknown>;

const PREFERENCES: Preferences = {
  // What the user types are names from cases and passwords of documents.
  autofill: { profile_enabled: false, credit_card_enabled: false },
  credentials_enable_service: false,
  // The page is Chinese, whatever the system speaks.
  translate: { enabled: false },
  // On Linux the browser would draw a title bar of its own, with its menu in it.
  browser: { custom_chrome_frame: false },
};

/** The second hides its content under a key that every copy of the browser knows. */
const SESSION_FOLDERS = ['Sessions', 'Sessions_Encrypted'];

/**
 * The browser notes what the controls of a page hold, to bring its windows back after a crash, and no setting ends that.
 * Where a file stands in place of the folder it works on without.
 */
function keepNoSessions(profile: string): void {
  for (const folder of SESSION_FOLDERS.map((name) => join(profile, name))) {
    try {
      if (lstatSync(folder, { throwIfNoEntry: false })?.isFile()) continue;
      rmSync(folder, { recursive: true, force: true });
      writeFileSync(folder, '');
    } catch {
      // A browser of the last start may still have it open: then it goes with the next start.
    }
  }
}

/** Where the browser dumps a process that has crashed. */
export const crashFolder = (profile: string): string => join(profile, 'crashes');

/** The dump of a page holds sentences of the document, and nobody reads it. Without the folder, no other is written. */
export function removeCrashDumps(profile: string): void {
  try {
    rmSync(crashFolder(profile), { recursive: true, force: true });
  } catch {
    // What is still being written goes when the browser ends, or with the next start.
  }
}

/** At every start, so that a profile of an earlier version gets what has been added since. */
export function prepareProfile(folder: string): void {
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 });
  keepNoSessions(join(folder, 'Default'));
  removeCrashDumps(folder);
  const file = join(folder, 'Default', 'Preferences');
  const stored = readPreferences(file);
  const wanted = JSON.stringify(merge(stored, PREFERENCES));
  if (wanted === JSON.stringify(stored)) return;
  try {
    writeFileSync(`${file}.next`, wanted);
    renameSync(`${file}.next`, file);
  } catch (error) {
    // On a full disk those of an earlier version serve until the next start.
    if (stored === undefined) throw error;
  }
}

function readPreferences(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    // Missing or damaged: the browser would start afresh, too.
    return undefined;
  }
}

function merge(stored: unknown, wanted: Preferences): Preferences {
  const merged: Preferences = typeof stored === 'object' ? { ...stored } : {};
  for (const [name, value] of Object.entries(wanted)) {
    merged[name] = typeof value === 'object' ? merge(merged[name], value as Preferences) : value;
  }
  return merged;
}
