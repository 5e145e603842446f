import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { beginGuardedStart, endGuardedStart } from './gpu-guard.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'gpu-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** Answers whether the start ran without acceleration. */
function start({ showsWindow }: { showsWindow: boolean }): boolean {
  const disabled = beginGuardedStart(folder);
  if (showsWindow) endGuardedStart(folder);
  return disabled;
}

it('switches acceleration off after a crash and tries again after three good starts', () => {
  expect(start({ showsWindow: true })).toBe(false);
  expect(start({ showsWindow: false })).toBe(false);
  const outcomes = [true, true, false, true, true, true, true].map((showsWindow) => start({ showsWindow }));
  // The third of these starts crashed, so the count began again.
  expect(outcomes).toEqual([true, true, true, true, true, true, false]);
  expect(existsSync(join(folder, '.gpu-disabled'))).toBe(false);
});

it('keeps acceleration off while it can’t read why', () => {
  writeFileSync(join(folder, '.gpu-disabled'), 'not JSON');
  expect([1, 2, 3, 4, 5].map(() => start({ showsWindow: true }))).toEqual(Array(5).fill(true));
});
