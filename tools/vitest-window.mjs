// @ts-check
// What tests of the real window need besides the back end: the built page and the resources.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { offerAdapterToDevelopment } from './ai-components.mjs';
import { buildPage } from './build.mjs';
import { buildResources } from './resources.mjs';

export default async function setup() {
  const build = process.env.MORVEK_DIST;
  if (!build) throw new Error('The back end has to be built first (tools/vitest-build.mjs).');
  await buildResources(build);
  // The tests are development runs.
  offerAdapterToDevelopment(build);
  if (!existsSync(join(build, 'page'))) await buildPage(build);
}
