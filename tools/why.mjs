#!/usr/bin/env node
// @ts-check
// Says why a text is masked in a document, or why it isn't: node tools/why.mjs FILE TEXT
// Of a workbook it says what has spoken for the column of a cell: node tools/why.mjs FILE.xlsx CELL [SHEET]
// For each place of TEXT: which step of detection found it, which changed it, and which dropped it. Word, Markdown and plain text, and PDF
// files with text.
import { spawnSync } from 'node:child_process';
import { rmSync } from 'node:fs';
import { resolve } from 'node:path';
import { backEndEntries, buildBackEnd } from './build.mjs';
import { makeBuildFolder } from './build-folder.mjs';
import { whyColumn } from './why-column.mjs';

const [path, text, sheet] = process.argv.slice(2);
if (!path || !text) {
  console.error(
    'usage: node tools/why.mjs FILE TEXT, or for a workbook: node tools/why.mjs FILE.xlsx CELL [SHEET]',
  );
  process.exit(2);
}
const file = resolve(path);
process.chdir(resolve(import.meta.dirname, '..'));
if (/\.(?:xlsx|csv)$/i.test(file)) {
  console.log(await whyColumn(file, text, sheet));
  process.exit();
}
const folder = makeBuildFolder('why');
try {
  await buildBackEnd(folder, [...backEndEntries(), 'tools/why-masked.ts']);
  const program = resolve(folder, 'tools/why-masked.js');
  const env = { ...process.env, NODE_ENV: 'production', MORVEK_DIST: folder };
  process.exitCode =
    spawnSync(process.execPath, [program, file, text], { stdio: 'inherit', env }).status ?? 1;
} finally {
  rmSync(folder, { recursive: true, force: true });
}
