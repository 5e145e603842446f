import { renameSync } from 'node:fs';
import { codeOf } from '#shared/errors.ts';

/**
 * Moves a stored file that can't be read out of the way of the next write, so that what the user had in it can
 * still be rescued. Throws when the file can't be moved: better no write than a lost file.
 */
export function setAsideDamagedFile(path: string): void {
  try {
    renameSync(path, `${path}.damaged-${Date.now()}`);
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') throw error;
  }
}
