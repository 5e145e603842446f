// DeepSeek Harness takes no configuration but a plug-in, which is a folder that the user names to it.
import { mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { replaceFileAtomically } from '#main/base/atomic-file.ts';
import { loadYaml } from '#main/base/late-packages.ts';
import type { ComponentPaths, Installation } from './component-paths.ts';
import { isJpeg } from './setup-text.ts';

/**
 * Paths relative to the template folder, kept as they are in the plug-in, so the two locale files
 * stay in their subfolder.
 */
const TEMPLATE_FILES = [
  'package.json',
  'index.js',
  'bridge.js',
  'schema.js',
  'locale/en.json',
  'locale/zh.json',
  'README.md',
];
/**
 * These come from the adapter's own folder and go to `runtime`, apart from the template's files.
 */
const ADAPTER_FILES = [
  'gatewayClient.js',
  'tools.js',
  'batchDelivery.js',
  'aiDiagnostics.js',
  'buildInfo.js',
];

/** Answers the folder. It is left alone unless every part of it is at hand. */
export async function preparePluginFolder(
  installation: Installation,
  { icon, pluginTemplate, adapterFolder }: ComponentPaths,
  installedClientVersion: string,
): Promise<string> {
  const iconBytes = await readFile(icon);
  // The icon is stored as morvek.jpg whatever its source is called, so its bytes have to be those
  // of a JPEG.
  if (!isJpeg(iconBytes)) throw new Error('Tavrin品牌图标格式不匹配');
  const copyOf = async (name: string, from: string, to: string) =>
    [join(to, name), await readFile(join(from, name))] as const;
  // Everything is read into memory before the first write. A file that can't be read rejects here,
  // while the plug-in folder is still untouched.
  const files: (readonly [name: string, content: Buffer | string])[] = await Promise.all([
    ...TEMPLATE_FILES.map((name) => copyOf(name, pluginTemplate, '')),
    ...ADAPTER_FILES.map((name) => copyOf(name, adapterFolder, 'runtime')),
  ]);
  files.push(['assets/morvek.jpg', iconBytes]);
  files.push(['divuvi.patch.yml', patchText(installation, installedClientVersion)]);

  const folder = join(installation.userDataPath, 'ai-collab', 'plugins', 'morvek-zuv');
  // Files are replaced one by one and the folder is never emptied, so anything else in it stays.
  for (const [name, content] of files) {
    const path = join(folder, name);
    await mkdir(dirname(path), { recursive: true });
    await replaceFileAtomically(path, content);
  }
  return folder;
}

function patchText(
  { userDataPath, appPath, isInstalled }: Installation,
  installedClientVersion: string,
): string {
  const plugin = {
    id: 'morvek-secure-review',
    name: '@morvek/zuv-plugin',
    config: { userDataPath, appPath, devInstance: !isInstalled, installedClientVersion },
  };
  // A line width of 0 turns folding off, so a long path stays on one line.
  return loadYaml().stringify([{ insert: [plugin] }], { lineWidth: 0 });
}
