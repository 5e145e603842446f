// @ts-check
// Tests that start workers or child processes need them built. Each test run builds its own copy, so that
// runs beside each other never see each other's half-written files.
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { buildBackEnd } from './build.mjs';

export default async function setup() {
  if (process.env.MORVEK_DIST) return undefined;
  const cache = join(process.cwd(), '.cache');
  mkdirSync(cache, { recursive: true });
  const folder = mkdtempSync(join(cache, 'test-build-'));
  process.env.MORVEK_DIST = folder;
  await buildBackEnd(folder);
  return () => rmSync(folder, { recursive: true, force: true });
}
