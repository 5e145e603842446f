// What the updater remembers from one start to the next.
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { valid } from 'semver';
import type { SoftwareUpdatePreferences, SoftwareUpdateRelease } from '#bridge/contract/software-update.ts';
import { replaceFileAtomicallySync } from '#main/base/atomic-file.ts';
import { toRelease } from './release.ts';

export interface SoftwareUpdatePersistedState {
  schemaVersion: 1;
  preferences: SoftwareUpdatePreferences;
  /** Downloaded, and not yet seen installed. */
  pendingUpdate?: SoftwareUpdateRelease;
  /** To be introduced to the user. */
  whatsNew?: SoftwareUpdateRelease;
  /** What the user has acknowledged last. */
  lastIntroducedVersion?: string;
}

export function normalizePreferences(input: unknown): SoftwareUpdatePreferences {
  const given = Object(input) as Record<string, unknown>;
  return {
    setupCompleted: given.setupCompleted === true,
    checkAutomatically: given.checkAutomatically === true,
    downloadAutomatically: given.downloadAutomatically === true,
    installAutomatically: given.installAutomatically === true,
  };
}

/** Answers nothing when there is no state that can be read. */
export function readUpdateState(path: string): SoftwareUpdatePersistedState | undefined {
  let stored: Record<string, unknown>;
  try {
    stored = Object(JSON.parse(readFileSync(path, 'utf8')));
  } catch {
    return undefined;
  }
  const { lastIntroducedVersion: version } = stored;
  return {
    schemaVersion: 1,
    preferences: normalizePreferences(stored.preferences),
    pendingUpdate: toRelease(stored.pendingUpdate),
    whatsNew: toRelease(stored.whatsNew),
    lastIntroducedVersion: typeof version === 'string' && valid(version) ? version : undefined,
  };
}

export function writeUpdateState(path: string, state: SoftwareUpdatePersistedState): void {
  mkdirSync(dirname(path), { recursive: true });
  replaceFileAtomicallySync(path, JSON.stringify(state, null, 2));
}
