// @ts-check
// The resources folder of a build. The user's run reads its packaged files there, a development run where they
// stand in the sources.
import { constants, cpSync, existsSync } from 'node:fs';
import { join } from 'node:path';

export const RESOURCES = ['config', 'support', 'templates', 'logo02.png'];

/** @param {string} outDir */
export function buildResources(outDir) {
  for (const name of RESOURCES.filter((item) => existsSync(item))) {
    cpSync(name, join(outDir, 'resources', name), { recursive: true, mode: constants.COPYFILE_FICLONE });
  }
}
