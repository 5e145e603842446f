// The browser's profile: it remembers nothing that the user types, and offers him nothing.
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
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

/** At every start, so that a profile of an earlier version gets what has been added since. */
export function prepareProfile(folder: string): void {
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 });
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
