// Against the components as the build lays them out.
import { mkdtempSync, rmSync } from 'node:fs';
import { chmod, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { sha256 } from '#main/base/sha256.ts';
import { buildAiComponents } from '#tools/ai-components.mjs';
import { version } from '../../../package.json';
import { checkComponents } from './component-check.ts';

const resourcesPath = mkdtempSync(join(tmpdir(), 'tavrin-components-'));
afterAll(() => rmSync(resourcesPath, { recursive: true, force: true }));
await buildAiComponents(resourcesPath);

const MANIFEST = 'mcp-manifest.json';
const CONTRACT = 'mcp-package-contract.json';
const RUNTIME = 'mcp-runtime/node';
const at = (name: string) => join(resourcesPath, name);
const check = (appVersion = version) => checkComponents({ isInstalled: true, resourcesPath, appVersion });

/** Puts the file back, whatever became of it. */
async function whileChanged(name: string, change: () => Promise<unknown>, run: () => Promise<void>) {
  const kept = at(`${name}.kept`);
  await rename(at(name), kept);
  try {
    await change();
    await run();
  } finally {
    await rm(at(name), { force: true });
    await rename(kept, at(name));
  }
}

test('passes what the build made, whatever is set for the user’s other programs', async () => {
  vi.stubEnv('NODE_OPTIONS', '--require /there/is/no/such/file.js');
  expect(await check().finally(() => vi.unstubAllEnvs())).toEqual({ allowed: true });
  const development = { isInstalled: false, resourcesPath: '/nowhere', appVersion: version };
  expect(await checkComponents(development)).toEqual({ allowed: true });
});

test('names what is wrong with an installation', async () => {
  const edited = (name: string, edit: (text: string) => string) => async () =>
    writeFile(at(name), edit(await readFile(at(`${name}.kept`), 'utf8')));
  const nothing = async () => undefined;
  for (const [code, name, change] of [
    ['MCP_COMPONENT_MISSING', MANIFEST, nothing],
    ['MCP_COMPONENT_MISSING', CONTRACT, nothing],
    ['MCP_COMPONENT_MISSING', 'morvek-mcp/tools.js', nothing],
    ['MCP_COMPONENT_UNAVAILABLE', MANIFEST, edited(MANIFEST, (text) => text.slice(1))],
    [
      'MCP_VERSION_MISMATCH',
      MANIFEST,
      edited(MANIFEST, (text) => text.replace('"protocolVersion": 1', '"protocolVersion": 2')),
    ],
    [
      'MCP_COMPONENT_CORRUPT',
      MANIFEST,
      edited(MANIFEST, (text) => text.replace('morvek-mcp/buildInfo.js', 'other')),
    ],
    [
      'MCP_COMPONENT_CORRUPT',
      'morvek-mcp/server.js',
      edited('morvek-mcp/server.js', (text) => text.replace('a', 'b')),
    ],
    ['MCP_COMPONENT_CORRUPT', 'morvek-zuv/README.md', edited('morvek-zuv/README.md', () => '')],
  ] as const) {
    await whileChanged(name, change, async () =>
      expect(await check(), name).toMatchObject({ allowed: false, code }),
    );
  }
  expect(await check('0.0.1')).toMatchObject({ code: 'MCP_VERSION_MISMATCH' });
  const forWindows = edited(CONTRACT, (text) =>
    text.replace(`"${process.platform}"`, '"win32"').replace(`"${process.arch}"`, '"x64"'),
  );
  if (process.platform === 'win32') return;
  await whileChanged(CONTRACT, forWindows, async () =>
    expect(await check()).toEqual({
      allowed: false,
      code: 'UNSUPPORTED_PLATFORM',
      message: '当前版本的 AI 协作支持 Windows x64。',
    }),
  );
});

test.runIf(process.platform !== 'win32')('asks the runtime itself what it is', async () => {
  const other = JSON.stringify({ version: '1.0.0', platform: process.platform, arch: process.arch });
  for (const [script, code] of [
    [`#!/bin/sh\necho '${other}'\n`, 'MCP_RUNTIME_MISMATCH'],
    ['#!/bin/sh\nexit 1\n', 'MCP_COMPONENT_UNAVAILABLE'],
  ] as const) {
    const replaceRuntime = async () => {
      await writeFile(at(RUNTIME), script);
      await chmod(at(RUNTIME), 0o755);
    };
    await whileChanged(RUNTIME, replaceRuntime, async () => {
      const digest = sha256(script);
      const manifest = JSON.parse(await readFile(at(MANIFEST), 'utf8'));
      const contract = JSON.parse(await readFile(at(CONTRACT), 'utf8'));
      manifest.files[RUNTIME] = { size: script.length, sha256: digest };
      const write = (name: string, value: unknown) => () => writeFile(at(name), JSON.stringify(value));
      await whileChanged(MANIFEST, write(MANIFEST, manifest), async () => {
        expect(await check()).toMatchObject({ code: 'MCP_COMPONENT_CORRUPT' });
        await whileChanged(CONTRACT, write(CONTRACT, { ...contract, nodeSha256: digest }), async () =>
          expect(await check()).toMatchObject({ code }),
        );
      });
    });
  }
});
