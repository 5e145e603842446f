// @ts-check
// Tests and benchmarks build a copy of their own, so that runs beside each other never see half-written files.
import { mkdirSync, mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';

const CACHE = resolve(import.meta.dirname, '..', '.cache');
const MADE_HERE = /^(?:test|bench|why)-build-/;
const MAX_AGE_MS = 24 * 60 * 60 * 1000;

/** Makes a new folder; whoever asked for it deletes it.
 * @param {'test' | 'bench' | 'why'} purpose */
export function makeBuildFolder(purpose) {
  mkdirSync(CACHE, { recursive: true });
  sweepLeftFolders();
  return mkdtempSync(join(CACHE, `${purpose}-build-`));
}

/** A killed run leaves its folder behind. No run lasts for a day. */
function sweepLeftFolders() {
  for (const name of readdirSync(CACHE).filter((item) => MADE_HERE.test(item))) {
    const folder = join(CACHE, name);
    const made = statSync(folder, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
    if (Date.now() - made > MAX_AGE_MS) rmSync(folder, { recursive: true, force: true });
  }
}
