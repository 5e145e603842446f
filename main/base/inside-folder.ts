/*
 * Tells from the resolved text of two paths whether one lies within the other, without asking the
 * disk.
 */
import { resolve, sep } from 'node:path';

function comparable(path: string): string {
  const plain = resolve(path).replace(/[\\/]+$/, '');
  return process.platform === 'win32' ? plain.toLowerCase() : plain;
}

/** Also true for the folder itself. */
export function isInsideFolder(path: string, folder: string): boolean {
  const [inner, outer] = [comparable(path), comparable(folder)];
  // The separator keeps "/data/ab" from counting as inside "/data/a".
  return inner === outer || inner.startsWith(outer + sep);
}
