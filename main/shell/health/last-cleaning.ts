import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Socket } from 'node:net';
import { entryFile } from '#main/base/app-entry.ts';
import { getUserDataPath } from '#main/base/paths.ts';

/** The program that clears up behind us waits on a line that ends when we do, whatever ends us. */
export async function startLastCleaning(): Promise<void> {
  const program = entryFile('main/workers/last-cleaning');
  const helper = spawn(process.execPath, [program, String(process.pid), getUserDataPath()], {
    // Not standard input: that would end with this process, which only starts the one that stays.
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    windowsHide: true,
  });
  const line = helper.stdio[3] as Socket | undefined;
  line?.on('error', () => undefined).unref();
  helper.unref();
  await once(helper, 'exit');
}
