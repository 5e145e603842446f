// A disk that is soon full. Only an administrator can make one.
import { execFileSync } from 'node:child_process';
import { appendFileSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';

/** Of one megabyte; false where the system doesn't let us make it. */
export function mountSmallDisk(path: string): boolean {
  mkdirSync(path, { recursive: true });
  try {
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=1m', 'tmpfs', path], { stdio: 'ignore' });
    return true;
  } catch {
    return false;
  }
}

export function fillDisk(path: string): void {
  const page = Buffer.alloc(4096);
  try {
    for (;;) appendFileSync(join(path, 'others'), page);
  } catch {
    // Now it is full.
  }
}

export function unmountDisk(path: string): void {
  execFileSync('umount', ['--lazy', path]);
}
