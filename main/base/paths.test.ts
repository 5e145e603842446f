import { chmodSync, mkdirSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { getAppRoot, getConfigPath, getSafeTempDir } from './paths.ts';

const folder = mkdtempSync(join(tmpdir(), 'paths-'));

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

it('finds the packaged files of a run from the sources and of an installed copy', () => {
  expect(getConfigPath('a.json')).toBe(join(process.cwd(), 'config', 'a.json'));
  expect(getAppRoot()).toBe(process.cwd());
  vi.stubEnv('MORVEK_RESOURCES_PATH', folder);
  expect(getConfigPath('a.json')).toBe(join(folder, 'app', 'config', 'a.json'));
  mkdirSync(join(folder, 'config'), { recursive: true });
  expect(getConfigPath('a.json')).toBe(join(folder, 'config', 'a.json'));
  expect(getAppRoot()).toBe(folder);
});

it.each([
  ['/fast/tmp', 'D:\\t', '/fast/tmp'],
  ['/Windows/System32/temp', 'D:\\t', 'D:\\t'],
  ['/Windows/System32/temp', 'C:\\WINDOWS\\SYSTEM32', join(homedir(), '.morvek-tmp')],
])('writes no temporary files into the system folder (%s, %s)', (systemChoice, temp, expected) => {
  vi.stubEnv('TMPDIR', systemChoice);
  vi.stubEnv('TEMP', temp);
  expect(getSafeTempDir()).toBe(expected);
});

it.skipIf(process.platform === 'win32')('shares no temporary folder with other users', () => {
  mkdirSync(folder, { recursive: true });
  chmodSync(folder, 0o1777);
  vi.stubEnv('TMPDIR', folder);
  const own = getSafeTempDir();
  expect(own.startsWith(join(folder, 'morvek-tavrin-'))).toBe(true);
  expect(statSync(own).mode & 0o777).toBe(0o700);
  // What somebody else has made there beforehand is open to him.
  chmodSync(own, 0o777);
  expect(getSafeTempDir()).toBe(join(homedir(), '.morvek-tmp'));
});
