// @ts-check
// Holds every import, of types too, to the table of allowed imports, and refuses cycles.
// Tests and benchmarks may import any folder: nothing imports them, so they tie nothing together.
import { posix } from 'node:path';
import { cruise } from 'dependency-cruiser';
import { ALLOWED_IMPORTS } from './allowed-imports.mjs';

/** @import { IDependency, IModule } from 'dependency-cruiser' */

const ROOTS = ['main', 'platform', 'bridge', 'src', 'scripts', 'apps', 'renderer', 'tests', 'bench'];
const FOLDERS = Object.keys(ALLOWED_IMPORTS);
/** main/base/zip.test.ts, tests/helpers/mount.ts */
const TEST_CODE = /^(?:tests|bench)\/|\.test\.ts$/;
/** "./stream.ts" and "#main/base/paths.ts", but not "vue" */
const OWN_FILE = /^[.#]/;
/** Packaged data and package.json stand on no floor. */
const DATA = /^(?:config\/|support\/|templates\/|package\.json$)/;
/** The application adds them when it prepares the plug-in for a user. */
const ADDED_LATER = './runtime/tools.js';

/** @param {string} file */
function folderOf(file) {
  return FOLDERS.find((folder) => file.startsWith(`${folder}/`) || folder === `${posix.dirname(file)}/*`);
}

/** The floors of the workbench are one area. @param {string | undefined} folder */
const areaOf = (folder) => folder?.split('/', 2).join('/');

/** @param {string} file @param {IDependency} dependency @returns {string | undefined} */
function faultOfImport(file, { module, resolved, couldNotResolve }) {
  if (module === ADDED_LATER) return undefined;
  if (couldNotResolve) return 'there is no such file';
  if (DATA.test(resolved)) return undefined;
  const from = folderOf(file);
  const to = folderOf(resolved);
  if (!TEST_CODE.test(file)) {
    if (TEST_CODE.test(resolved)) return 'sources do not import test code';
    if (from && from !== to && !ALLOWED_IMPORTS[from].includes(to ?? '')) {
      return `${from} may not import ${to ?? posix.dirname(resolved)}`;
    }
  }
  const leavesFolder = module.startsWith('../') && areaOf(from) !== areaOf(to);
  if (leavesFolder || module.startsWith('../../')) return 'use an alias (see "imports" in package.json)';
  return undefined;
}

/** @param {IModule} module */
function faultsOfFile({ source, dependencies }) {
  const faults = dependencies
    .filter(({ module }) => OWN_FILE.test(module))
    .flatMap((dependency) => {
      const fault = faultOfImport(source, dependency);
      return fault ? [`${source} imports ${dependency.module}: ${fault}`] : [];
    });
  const hasPlace = TEST_CODE.test(source) || folderOf(source);
  return hasPlace ? faults : [`${source}: its folder is not in tools/allowed-imports.mjs`, ...faults];
}

process.chdir(`${import.meta.dirname}/..`);
const { output } = await cruise(ROOTS, {
  tsPreCompilationDeps: true,
  exclude: { path: '^node_modules/|/dist/' },
  validate: true,
  ruleSet: { forbidden: [{ name: 'cycle', severity: 'error', from: {}, to: { circular: true } }] },
});
if (typeof output === 'string') throw new Error(output);

const files = output.modules.filter(
  ({ source, couldNotResolve }) => !couldNotResolve && ROOTS.some((root) => source.startsWith(`${root}/`)),
);
const cycles = output.summary.violations.map(
  ({ from, cycle = [] }) => `Cycle: ${[from, ...cycle.map(({ name }) => name)].join(' → ')}`,
);
const faults = [...files.flatMap(faultsOfFile), ...cycles];
console.log(faults.length > 0 ? faults.join('\n') : `The imports of ${files.length} files are in order.`);
process.exitCode = faults.length > 0 ? 1 : 0;
