/*
 * Checks on Linux how `getPath('documents')` reads `user-dirs.dirs`: the last entry wins, `$HOME`
 * and backslash escapes are resolved, and a commented, relative or absent entry gives the usual
 * folder. Each case has a temporary config folder of its own.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { getPath } from './settings.ts';

const USUAL = join(homedir(), 'Documents');

test.skipIf(process.platform !== 'linux').each([
  ['XDG_DESKTOP_DIR="$HOME/桌面"\nXDG_DOCUMENTS_DIR="$HOME/文档"', join(homedir(), '文档')],
  ['XDG_DOCUMENTS_DIR="/old"\nXDG_DOCUMENTS_DIR="/srv/a \\"b\\" \\$c"', '/srv/a "b" $c'],
  ['XDG_DOCUMENTS_DIR="$HOME/"', homedir()],
  ['# XDG_DOCUMENTS_DIR="/srv"', USUAL],
  ['XDG_DOCUMENTS_DIR="relative"', USUAL],
  [undefined, USUAL],
])('the documents folder is the one that the desktop names: %s', (text, expected) => {
  const config = mkdtempSync(join(tmpdir(), 'user-folders-'));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(config, { recursive: true });
  });
  vi.stubEnv('XDG_CONFIG_HOME', config);
  // For `undefined` no file is written, so the read fails and the usual folder is expected.
  if (text) writeFileSync(join(config, 'user-dirs.dirs'), text);
  expect(getPath('documents')).toBe(expected);
});
