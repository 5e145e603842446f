// @ts-check
// The resources folder of a build. The user's run reads its packaged files there, a development run where they
// stand in the sources.
import { constants, cpSync, existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { buildAiComponents } from './ai-components.mjs';

/** The other scripts are compiled with the back end. */
const POWERSHELL_SCRIPTS = readdirSync(new URL('../scripts/docx', import.meta.url))
  .filter((name) => name.endsWith('.ps1'))
  .map((name) => `scripts/docx/${name}`);

/** These run in a Python that the user installs. */
const PYTHON_SCRIPTS = readdirSync(new URL('../scripts/ocr', import.meta.url))
  .filter((name) => name.endsWith('.py'))
  .map((name) => `scripts/ocr/${name}`);

export const RESOURCES = [
  'config',
  'support',
  'templates',
  'logo02.png',
  ...POWERSHELL_SCRIPTS,
  ...PYTHON_SCRIPTS,
];

/** @param {string} outDir */
export async function buildResources(outDir) {
  for (const name of RESOURCES.filter((item) => existsSync(item))) {
    cpSync(name, join(outDir, 'resources', name), { recursive: true, mode: constants.COPYFILE_FICLONE });
  }
  await buildAiComponents(join(outDir, 'resources'));
}
