import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';

let folder: string;
let guards: typeof import('./process-guards.ts');

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'guards-'));
  // The count belongs to the process, so each test starts with a fresh module.
  vi.resetModules();
  (await import('#main/base/paths.ts')).setUserDataPath(folder);
  guards = await import('./process-guards.ts');
});

afterEach(() => rmSync(folder, { recursive: true, force: true }));

function crashThreeTimes(showBox: () => void): string[] {
  const log: string[] = [];
  const actions = {
    showBox: ({ title = '' }) => {
      log.push(title);
      showBox();
    },
    relaunch: () => log.push('relaunch'),
    exit: (code: number) => log.push(`exit ${code}`),
  };
  guards.handleUncaughtException(new Error('write EPIPE'), actions);
  expect(guards.getMainProcessDegraded()).toBe(false);
  for (const code of ['A1', 'A2', 'A3']) guards.handleUncaughtException({ code }, actions);
  expect(guards.getMainProcessDegraded()).toBe(true);
  return log;
}

it('survives two unexpected errors and restarts after the third', () => {
  const survived = 'Tavrin - 发生内部错误';
  expect(crashThreeTimes(() => undefined)).toEqual([
    survived,
    survived,
    'Tavrin - 严重错误',
    'relaunch',
    'exit 1',
  ]);
  expect(readFileSync(join(folder, 'crash.log'), 'utf8').match(/#\d code=\w+/g)).toEqual([
    '#1 code=A1',
    '#2 code=A2',
    '#3 code=A3',
  ]);
});

it('doesn’t restart for ever where nobody can see it', () => {
  const log = crashThreeTimes(() => {
    throw new Error('no display');
  });
  expect(log.slice(3)).toEqual(['exit 1']);
});
