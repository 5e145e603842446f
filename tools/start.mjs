// @ts-check
// npm start: makes sure that everything is there and built, then becomes the application.
// npm run dev: the same with --development, which the application itself reads.
import { existsSync, readdirSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { AI_COMPONENT_SOURCES, offerAdapterToDevelopment } from './ai-components.mjs';
import { buildResources, RESOURCES } from './resources.mjs';
import { setUp } from './setup.mjs';

const BUILD = 'dist';
const STAMP = join(BUILD, 'built');
const SOURCES = ['main', 'platform', 'bridge', 'renderer', 'src', 'scripts'];
const BUILD_FILES = ['package-lock.json', 'vite.config.ts', 'tools/build.mjs'];

/** @param {string} path @returns {number} */
function lastChange(path) {
  const info = statSync(path, { throwIfNoEntry: false });
  if (!info?.isDirectory()) return info?.mtimeMs ?? 0;
  // A folder's own time tells of files that were removed.
  return Math.max(info.mtimeMs, ...readdirSync(path).map((name) => lastChange(join(path, name))));
}

function isBuilt() {
  if (!existsSync(STAMP)) return false;
  const builtAt = statSync(STAMP).mtimeMs;
  return [...SOURCES, ...RESOURCES, ...AI_COMPONENT_SOURCES, ...BUILD_FILES].every(
    (path) => lastChange(path) <= builtAt,
  );
}

// Paths of files that the user names are relative to where he stands.
const options = process.argv.slice(2).map((text) => (existsSync(text) ? resolve(text) : text));
process.chdir(join(dirname(fileURLToPath(import.meta.url)), '..'));
setUp();
if (!isBuilt()) {
  console.log('Building ...');
  const startedAt = new Date();
  const { buildBackEnd, buildPage } = await import('./build.mjs');
  rmSync(BUILD, { recursive: true, force: true });
  await Promise.all([buildBackEnd(BUILD), buildPage(BUILD), buildResources(BUILD)]);
  writeFileSync(STAMP, '');
  // What changed while we built counts as changed since.
  utimesSync(STAMP, startedAt, startedAt);
}
if (options.includes('--development')) offerAdapterToDevelopment(BUILD);
const entry = resolve(BUILD, 'main', 'shell', 'entry.js');
process.argv = [process.argv[0], entry, ...options];
await import(pathToFileURL(entry).href);
