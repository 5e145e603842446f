// @ts-check
// npm test: types, lint, imports, then unit, component and window tests, stopping at the first that fails.
import { spawn } from 'node:child_process';
import { rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { makeBuildFolder } from './build-folder.mjs';
import { setUp } from './setup.mjs';

const CHECKS = [
  { name: 'Types of the back end', command: ['node_modules/typescript/bin/tsc', '-p', 'tsconfig.back.json'] },
  { name: 'Types of the tests', command: ['node_modules/typescript/bin/tsc', '-p', 'tsconfig.test.json'] },
  { name: 'Types of the page', command: ['node_modules/vue-tsc/bin/vue-tsc.js', '-p', 'tsconfig.page.json'] },
  { name: 'Format and lint', command: ['node_modules/@biomejs/biome/bin/biome', 'check', '.'] },
  { name: 'Imports', command: ['tools/check-imports.mjs'] },
];
const TESTS = [
  { name: 'Unit tests', command: ['node_modules/vitest/vitest.mjs', 'run', '--project', 'unit'] },
  { name: 'Component tests', command: ['node_modules/vitest/vitest.mjs', 'run', '--project', 'components'] },
  { name: 'Window tests', command: ['node_modules/vitest/vitest.mjs', 'run', '--project', 'window'] },
];

/** Runs a Node.js program; its output is kept until it is wanted, or shown as it comes.
 * @param {string[]} command
 * @param {{ isShown: boolean }} options
 * @returns {Promise<{ isFine: boolean, output: string }>} */
function run(command, { isShown }) {
  return new Promise((resolve) => {
    const child = spawn(process.execPath, command, {
      stdio: isShown ? ['ignore', 'inherit', 'inherit'] : ['ignore', 'pipe', 'pipe'],
    });
    let output = '';
    for (const stream of [child.stdout, child.stderr]) {
      stream?.on('data', (data) => {
        output += data;
      });
    }
    child.on('close', (code) => resolve({ isFine: code === 0, output }));
  });
}

/** @param {string} name @param {{ isFine: boolean, output: string }} result */
function report(name, { isFine, output }) {
  console.log(isFine ? `${name}: ok` : `${output}\n${name}: FAILED`);
  return isFine;
}

async function runAll() {
  // The checks don't wait for each other, nor the build for them; they are reported in order.
  const checks = CHECKS.map(({ name, command }) => ({ name, result: run(command, { isShown: false }) }));
  const { buildBackEnd, buildPage } = await import('./build.mjs');
  const build = Promise.all([buildBackEnd(folder), buildPage(folder)]).then(
    () => ({ isFine: true, output: '' }),
    (error) => ({ isFine: false, output: String(error.message) }),
  );
  for (const { name, result } of [...checks, { name: 'Build', result: build }]) {
    if (!report(name, await result)) return false;
  }
  for (const { name, command } of TESTS) {
    if (!report(name, await run(command, { isShown: true }))) return false;
  }
  return true;
}

process.chdir(join(dirname(fileURLToPath(import.meta.url)), '..'));
setUp({ forTests: true });
const folder = makeBuildFolder('test');
process.env.MORVEK_DIST = folder;
// Ctrl+C ends the programs that run; we clean up after them.
process.on('SIGINT', () => {});
let isFine = false;
try {
  isFine = await runAll();
} finally {
  rmSync(folder, { recursive: true, force: true });
}
process.exit(isFine ? 0 : 1);
