// @ts-check
// Builds the application into a folder: the back end with its workers and scripts, the page, and the resources.
// Everything that is started as a process or thread of its own is an entry; its place in the output
// mirrors its place in the source, so that code finds it by name.
import { existsSync, readdirSync } from 'node:fs';
import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { rolldown } from 'rolldown';
import { buildResources } from './resources.mjs';

/**
 * Packages of many small files that are read at every start: as part of our own files they load in half the time.
 * The others stay where npm has put them, with their native code and data.
 */
const BUNDLED = new Set([
  'entities/decode',
  'mdast-util-from-markdown',
  'mdast-util-frontmatter',
  'mdast-util-gfm',
  'micromark-extension-frontmatter',
  'micromark-extension-gfm',
  'parse5',
  'saxes',
  'semver',
  'ws',
]);

/** @param {string} id @param {string | undefined} importer */
function staysOutside(id, importer) {
  const isFile = /^(?:\.|#|\/|[A-Za-z]:[\\/])/.test(id);
  return !isFile && !BUNDLED.has(id) && !importer?.includes('node_modules');
}

/** Files directly in `folder` that are programs (tests and declarations are not).
 * @param {string} folder */
function programsIn(folder) {
  if (!existsSync(folder)) return [];
  return readdirSync(folder, { withFileTypes: true })
    .filter((item) => item.isFile() && item.name.endsWith('.ts') && !/\.(test|d)\.ts$/.test(item.name))
    .map((item) => `${folder}/${item.name}`);
}

/** @returns {string[]} */
export function backEndEntries() {
  const scripts = existsSync('scripts')
    ? readdirSync('scripts', { withFileTypes: true })
        .filter((item) => item.isDirectory())
        .flatMap((item) => programsIn(`scripts/${item.name}`))
    : [];
  return ['main/shell/entry.ts', ...programsIn('main/workers'), ...scripts].filter((file) =>
    existsSync(file),
  );
}

/**
 * @param {string} outDir
 * @param {string[]} files
 */
export async function buildBackEnd(outDir, files = backEndEntries()) {
  // Each is a process or thread of its own. Together they would be cut into dozens of files that all of them share, and
  // to open those takes longer than to read what one of them needs in one piece.
  await Promise.all(files.map((file) => buildProgram(outDir, file)));
}

/**
 * @param {string} outDir
 * @param {string} file
 */
async function buildProgram(outDir, file) {
  const bundle = await rolldown({
    input: { [file.replace(/\.ts$/, '')]: file },
    platform: 'node',
    external: staysOutside,
    logLevel: 'warn',
    // What the application loads with its first files anyway is loaded late for the helpers that share the importing file.
    checks: { ineffectiveDynamicImport: false },
  });
  await bundle.write({
    dir: outDir,
    format: 'esm',
    entryFileNames: '[name].js',
    chunkFileNames: 'chunks/[name]-[hash].js',
    sourcemap: true,
  });
  await bundle.close();
}

/** @param {string} outDir */
export async function buildPage(outDir) {
  const { build } = await import('vite');
  await build({
    configFile: 'vite.config.ts',
    logLevel: 'warn',
    // The page comes from this machine's disk: the size of its script costs no download.
    build: { outDir: resolve(outDir, 'page'), emptyOutDir: true, chunkSizeWarningLimit: 4000 },
  });
  // Support's signing page stands apart from what the user's window is served.
  await build({
    configFile: 'vite.config.ts',
    root: 'renderer/recovery-operator',
    logLevel: 'warn',
    build: { outDir: resolve(outDir, 'recovery-operator'), emptyOutDir: true },
  });
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  await buildBackEnd('dist');
  await buildPage('dist');
  await buildResources('dist');
}
