// @ts-check
// Runs every benchmark (or those whose names are given) one after another, each in a process of its own.
import { spawnSync } from 'node:child_process';
import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { backEndEntries, buildBackEnd, buildPage } from './build.mjs';
import { makeBuildFolder } from './build-folder.mjs';

const wanted = process.argv.slice(2);
const names = readdirSync('bench')
  .filter((file) => file.endsWith('.bench.ts'))
  .filter((file) => wanted.length === 0 || wanted.some((word) => file.includes(word)));

const folder = makeBuildFolder('bench');
await buildBackEnd(folder, [...backEndEntries(), ...names.map((name) => `bench/${name}`)]);
await buildPage(folder);
let failed = 0;
for (const name of names) {
  const run = spawnSync(
    process.execPath,
    ['--expose-gc', join(folder, 'bench', name.replace(/\.ts$/, '.js'))],
    {
      stdio: 'inherit',
      env: { ...process.env, MORVEK_DIST: folder },
    },
  );
  if (run.status !== 0) failed += 1;
}
rmSync(folder, { recursive: true, force: true });
process.exitCode = failed > 0 ? 1 : 0;
