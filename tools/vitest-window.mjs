// @ts-check
// What tests of the real window need besides the back end: the built page, the resources, and on Linux a display of their own,
// so that no window appears on the developer's. Elsewhere, and without Xvfb, the browser draws into the void.
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { buildPage } from './build.mjs';
import { buildResources } from './resources.mjs';

const START_LIMIT_MS = 10_000;

export default async function setup() {
  const build = process.env.MORVEK_DIST;
  if (!build) throw new Error('The back end has to be built first (tools/vitest-build.mjs).');
  buildResources(build);
  const [display] = await Promise.all([
    startDisplay(),
    existsSync(join(build, 'page')) ? undefined : buildPage(build),
  ]);
  process.env.MORVEK_TEST_DISPLAY = display?.name ?? '';
  return () => display?.stop();
}

/** @returns {Promise<{ name: string, stop(): void } | undefined>} */
function startDisplay() {
  if (process.platform !== 'linux') return Promise.resolve(undefined);
  return new Promise((resolve) => {
    // It picks a free number and writes it to the descriptor that we name.
    const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1400x900x24', '-nolisten', 'tcp'], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    });
    const limit = setTimeout(() => resolve(undefined), START_LIMIT_MS);
    server.on('error', () => resolve(undefined));
    server.stdio[3]?.once('data', (number) => {
      clearTimeout(limit);
      resolve({ name: `:${String(number).trim()}`, stop: () => void server.kill() });
    });
  });
}
