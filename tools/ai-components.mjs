// @ts-check
// What ships beside the application for outside AI assistants: the adapter that they start, with a runtime of its own,
// the plug-in template for the one that takes no adapter, and the records by which an installed copy checks them all.
import { createHash } from 'node:crypto';
import {
  constants,
  copyFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';

const ADAPTER = 'apps/morvek-mcp';
const PLUGIN = 'apps/morvek-zuv';
/** A JPEG under the name that the assistants' configurations have always had for it. */
const ICON = 'src/assets/logo02.png';
export const AI_COMPONENT_SOURCES = [`${ADAPTER}/src`, PLUGIN, ICON, 'tools/ai-components.mjs'];

/** These stand beside each other as files: the plug-in takes a copy of all but the first. */
const SCRIPTS = ['server', 'gatewayClient', 'tools', 'batchDelivery', 'aiDiagnostics'];
const BUILD_INFO = 'buildInfo';
/** "./tools.ts" */
const SIBLING = new RegExp(`^\\./(${[...SCRIPTS, BUILD_INFO].join('|')})\\.ts$`);

const RUNTIME = process.platform === 'win32' ? 'node.exe' : 'node';

/** Each script with all that it needs but its siblings, so that it runs with nothing but Node.js.
 * @param {string} name @param {Record<string, string>} [define] */
async function bundle(name, define) {
  // Not before it is needed: npm start reads this file when there may be no packages yet.
  const { rolldown } = await import('rolldown');
  const build = await rolldown({
    input: { [name]: `${ADAPTER}/src/${name}.ts` },
    platform: 'node',
    logLevel: 'warn',
    transform: { define },
    plugins: [
      {
        name: 'siblings',
        resolveId(source) {
          const sibling = SIBLING.exec(source)?.[1];
          return sibling && sibling !== name ? { id: `./${sibling}.js`, external: true } : undefined;
        },
      },
    ],
  });
  const { output } = await build.generate({ format: 'esm', codeSplitting: false });
  await build.close();
  return output[0].code;
}

/** @param {string} folder */
export async function buildAdapter(folder) {
  const { version } = JSON.parse(readFileSync('package.json', 'utf8'));
  const codes = await Promise.all(SCRIPTS.map((name) => bundle(name)));
  const buildId = createHash('sha256').update(codes.join('\n')).digest('hex');
  const buildInfo = await bundle(BUILD_INFO, { ADAPTER_BUILD_ID: JSON.stringify(buildId) });
  mkdirSync(folder, { recursive: true });
  for (const [index, name] of SCRIPTS.entries()) writeFileSync(join(folder, `${name}.js`), codes[index]);
  writeFileSync(join(folder, `${BUILD_INFO}.js`), buildInfo);
  writeJson(join(folder, 'package.json'), { name: '@morvek/mcp', version, private: true, type: 'module' });
}

/** A development run finds the adapter beside its sources. Several may go on at the same time.
 * @param {string} outDir */
export function offerAdapterToDevelopment(outDir) {
  const built = join(outDir, 'resources', 'morvek-mcp');
  const offered = `${ADAPTER}/dist`;
  mkdirSync(offered, { recursive: true });
  for (const name of readdirSync(built)) {
    const temporary = join(offered, `.${process.pid}.tmp`);
    copyFileSync(join(built, name), temporary);
    renameSync(temporary, join(offered, name));
  }
}

/** @param {string} resources */
export async function buildAiComponents(resources) {
  await buildAdapter(join(resources, 'morvek-mcp'));
  cpSync(PLUGIN, join(resources, 'morvek-zuv'), { recursive: true });
  mkdirSync(join(resources, 'branding'), { recursive: true });
  copyFileSync(ICON, join(resources, 'branding', 'logo02.png'));
  addRuntime(join(resources, 'mcp-runtime'));
  writeRecords(resources);
}

/**
 * The runtime is the one that builds. No link, though it has a hundred megabytes: whoever changed the owner or the
 * rights of the build's files would change the system's own.
 * @param {string} folder
 */
function addRuntime(folder) {
  const runtime = join(folder, RUNTIME);
  mkdirSync(folder, { recursive: true });
  // An assistant may still run the one of the last build, which can be replaced but not written to.
  rmSync(runtime, { force: true });
  copyFileSync(process.execPath, runtime, constants.COPYFILE_FICLONE);
  writeFileSync(join(folder, 'LICENSE'), licenceOfRuntime());
}

/** The installation's own text where it brings one; some systems leave it out. */
function licenceOfRuntime() {
  const { version, execPath } = process;
  const installed = [join(dirname(execPath), 'LICENSE'), join(dirname(execPath), '..', 'LICENSE')]
    .filter((path) => existsSync(path))
    .map((path) => readFileSync(path, 'utf8'))
    .find((text) => text.startsWith('Node.js is licensed'));
  return (
    installed ??
    `This folder holds the executable of Node.js ${version}, unchanged.\n` +
      'Node.js is free software under the MIT licence; parts of it have licences of their own.\n' +
      `The full text of all of them: https://github.com/nodejs/node/blob/${version}/LICENSE\n`
  );
}

/** @param {string} resources */
function writeRecords(resources) {
  const { version: appVersion } = JSON.parse(readFileSync('package.json', 'utf8'));
  const machine = {
    platform: process.platform,
    arch: process.arch,
    protocolVersion: 1,
    nodeVersion: process.versions.node,
  };
  const serviceFiles = ['package.json', ...SCRIPTS.map((name) => `${name}.js`)];
  const pluginFiles = ['package.json', 'index.js', 'bridge.js', 'schema.js'];
  pluginFiles.push('locale/en.json', 'locale/zh.json', 'README.md');
  const paths = [
    ...[...serviceFiles, `${BUILD_INFO}.js`].map((name) => `morvek-mcp/${name}`),
    ...pluginFiles.map((name) => `morvek-zuv/${name}`),
    'branding/logo02.png',
    `mcp-runtime/${RUNTIME}`,
    'mcp-runtime/LICENSE',
  ];
  const files = Object.fromEntries(paths.map((path) => [path, recordOf(join(resources, path))]));
  const nodeSha256 = files[`mcp-runtime/${RUNTIME}`].sha256;
  writeJson(join(resources, 'mcp-package-contract.json'), {
    ...machine,
    nodeSha256,
    serviceFiles,
    pluginFiles,
  });
  writeJson(join(resources, 'mcp-manifest.json'), { schemaVersion: 1, appVersion, ...machine, files });
}

/** @param {string} path */
function recordOf(path) {
  const bytes = readFileSync(path);
  return { size: bytes.length, sha256: createHash('sha256').update(bytes).digest('hex') };
}

/** @param {string} path @param {unknown} value */
function writeJson(path, value) {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `${JSON.stringify(value, null, 2)}\n`);
}
