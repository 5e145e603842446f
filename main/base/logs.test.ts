/*
 * Runs the crash log and the debug log against a real temporary folder that is made anew for each
 * test. The first test covers what may enter the crash log and which errors count as a broken
 * pipe; the second covers the switch, the sweep of old files and the text of a debug log.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { appendCrashLog, crashLogCode, isBrokenPipeError } from './crash-log.ts';
import { DebugLogger } from './debug-logger.ts';
import { setUserDataPath } from './paths.ts';

let folder: string;
const read = (name: string) => readFileSync(join(folder, name), 'utf8');

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'logs-'));
  // The logger works out its folder when it is constructed, so this has to come first.
  setUserDataPath(folder);
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

it('puts codes into the crash log, never what an error says', () => {
  appendCrashLog(`event code=${crashLogCode({ code: 'ENOSPC', message: '张三' })}`, { ruler: true });
  expect(read('crash.log')).toMatch(/^\n={60}\n\[[-\dT:.]+Z\] event code=ENOSPC\n$/);
  // A space, 65 characters, a number and a missing error each fall back to the same word.
  expect([{ code: 'a b' }, { code: 'X'.repeat(65) }, { code: 7 }, null].map(crashLogCode)).toEqual(
    Array(4).fill('UNKNOWN'),
  );
  expect(
    [{ code: 'EPIPE' }, new Error('write EPIPE'), new Error('Broken Pipe'), new Error('EPIPELINE')].map(
      isBrokenPipeError,
    ),
  ).toEqual([true, true, true, false]);
});

it('writes a debug log only when it is asked for, and keeps those of a week', () => {
  // Only exactly "1" switches the log on, so "true" must leave not even a folder behind.
  vi.stubEnv('DEBUG_MASK', 'true');
  const silent = new DebugLogger();
  silent.log('nothing');
  expect(existsSync(join(folder, 'debug_logs'))).toBe(false);
  expect([silent.isDebugEnabled(), silent.getLogFilePath()]).toEqual([false, '']);

  mkdirSync(join(folder, 'debug_logs'));
  const eightDaysAgo = Date.now() / 1000 - 8 * 86_400;
  // Both are past the seven days, but only the first has the prefix as well as the ending that the
  // sweep looks for.
  for (const name of ['debug_old.log', 'notes.log']) {
    writeFileSync(join(folder, 'debug_logs', name), '');
    utimesSync(join(folder, 'debug_logs', name), eightDaysAgo, eightDaysAgo);
  }
  vi.stubEnv('DEBUG_MASK', '1');
  const logger = new DebugLogger();
  logger.warn('慢', { ms: 5 });
  logger.flush();
  const [log, other, ...rest] = readdirSync(join(folder, 'debug_logs'));
  expect([other, rest]).toEqual(['notes.log', []]);
  expect([logger.isDebugEnabled(), logger.getLogFilePath()]).toEqual([
    true,
    join(folder, 'debug_logs', log!),
  ]);
  expect(read(join('debug_logs', log!))).toMatch(
    /^\uFEFF={80}\nMorvekTavrin - 调试日志\n[\s\S]*={80}\n\[.*\] ⚠️ {2}WARN: 慢 \{\n {2}"ms": 5\n\}\n$/,
  );
});
