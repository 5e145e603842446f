import { spawn } from 'node:child_process';

/** Starts a program that outlives us. Resolves once it runs; how it goes on is its own affair. */
export function startDetached(file: string, args: readonly string[] = [], cwd?: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const program = spawn(file, args, { cwd, detached: true, stdio: 'ignore' });
    program.once('error', reject);
    program.once('spawn', () => {
      program.unref();
      resolve();
    });
  });
}
