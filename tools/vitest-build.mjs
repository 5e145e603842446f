// @ts-check
// Tests that start workers or child processes need them built.
import { rmSync } from 'node:fs';
import { buildBackEnd } from './build.mjs';
import { makeBuildFolder } from './build-folder.mjs';

export default async function setup() {
  if (process.env.MORVEK_DIST) return undefined;
  const folder = makeBuildFolder('test');
  process.env.MORVEK_DIST = folder;
  await buildBackEnd(folder);
  return () => rmSync(folder, { recursive: true, force: true });
}
