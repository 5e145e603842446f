// @ts-check
// Builds and serves, once for a run, the page on which tests/helpers/mount.ts shows components.
import { rmSync } from 'node:fs';
import { resolve } from 'node:path';
import { build, preview } from 'vite';
import { makeBuildFolder } from './build-folder.mjs';

export default async function setup() {
  const outDir = makeBuildFolder('test');
  /** @type {import('vite').InlineConfig} */
  const config = {
    configFile: 'vite.config.ts',
    root: 'tests/helpers/stage',
    publicDir: resolve('renderer/public'),
    logLevel: 'warn',
    // Only Vue's development build warns of wrong props.
    define: { 'process.env.NODE_ENV': '"development"' },
    build: { outDir, emptyOutDir: true, minify: false },
    preview: { host: '127.0.0.1', port: 0 },
  };
  await build(config);
  const server = await preview(config);
  process.env.MORVEK_TEST_STAGE = server.resolvedUrls?.local[0];
  return async () => {
    await server.close();
    rmSync(outDir, { recursive: true, force: true });
  };
}
