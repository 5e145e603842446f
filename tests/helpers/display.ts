// On Linux every application under test has a display of its own: no window appears on the developer's, and none of
// another test comes or goes under the pointer, which breaks a drag off. Elsewhere, and without Xvfb, the browser
// draws into the void.
import { spawn } from 'node:child_process';
import type { Readable } from 'node:stream';

const START_LIMIT_MS = 60_000;
const ARGUMENTS = ['-displayfd', '3', '-screen', '0', '1400x900x24', '-nolisten', 'tcp'];

export interface Display {
  /** ":12"; empty for none. */
  name: string;
  close(): void;
}

const NONE: Display = { name: '', close: () => undefined };

export function openDisplay(): Promise<Display> {
  if (process.platform !== 'linux') return Promise.resolve(NONE);
  return new Promise((resolve) => {
    // It picks a free number and writes it to the descriptor that we name.
    const server = spawn('Xvfb', ARGUMENTS, { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] });
    const close = () => void server.kill();
    const giveUp = () => {
      close();
      resolve(NONE);
    };
    const limit = setTimeout(giveUp, START_LIMIT_MS);
    server.on('error', giveUp);
    (server.stdio[3] as Readable).once('data', (number) => {
      clearTimeout(limit);
      resolve({ name: `:${String(number).trim()}`, close });
    });
    process.once('exit', close);
    server.once('exit', () => process.off('exit', close));
  });
}
