// @ts-check
// Runs every benchmark (or those whose names are given) one after another, each in a process of its own.
import { spawnSync } from 'node:child_process';
import { readdirSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { build } from 'vite';
import { backEndEntries, buildBackEnd, buildPage } from './build.mjs';
import { makeBuildFolder } from './build-folder.mjs';
import { buildResources } from './resources.mjs';

const wanted = process.argv.slice(2);
/**
 * A word matches anywhere in the file name; without words all are taken.
 */
const names = readdirSync('bench')
  .filter((file) => file.endsWith('.bench.ts'))
  .filter((file) => wanted.length === 0 || wanted.some((word) => file.includes(word)));

/** They run the page's stores without a window. */
const ofPage = (/** @type {string} */ name) => name.endsWith('.page.bench.ts');

const folder = makeBuildFolder('bench');
const ofBackEnd = names.filter((name) => !ofPage(name)).map((name) => `bench/${name}`);
await buildBackEnd(folder, [...backEndEntries(), ...ofBackEnd]);
await buildPage(folder);
await buildResources(folder);
for (const name of names.filter(ofPage)) {
  // Goes into the folder that already holds the back end's benchmarks, hence emptyOutDir: false,
  // which keeps them from being deleted.
  await build({
    configFile: 'vite.config.ts',
    logLevel: 'warn',
    build: {
      ssr: resolve('bench', name),
      outDir: join(folder, 'bench'),
      emptyOutDir: false,
      copyPublicDir: false,
    },
  });
}
let failed = 0;
for (const name of names) {
  // spawnSync waits for the end, so no two benchmarks compete for the processor. "a.bench.ts" is
  // started as "a.bench.js", with gc() within its reach.
  const run = spawnSync(
    process.execPath,
    ['--expose-gc', join(folder, 'bench', name.replace(/\.ts$/, '.js'))],
    {
      stdio: 'inherit',
      env: { ...process.env, NODE_ENV: 'production', MORVEK_DIST: folder },
    },
  );
  // A run that a signal ended has the status null and counts as failed too; the others still get
  // their turn.
  if (run.status !== 0) failed += 1;
}
rmSync(folder, { recursive: true, force: true });
process.exitCode = failed > 0 ? 1 : 0;
