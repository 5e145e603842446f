// An administrator can forbid that a browser is steered, and its windows would stay white.
import { chmodSync, mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startTestApp } from './app.ts';

test.skipIf(process.platform === 'win32')('the next installed browser shows the window', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'tavrin-test-'));
  const closed = join(userData, 'closed-browser');
  writeFileSync(closed, '#!/bin/sh\necho DevTools remote debugging is disallowed >&2\nexec sleep 600\n');
  chmodSync(closed, 0o755);
  // The helper looks for the browser's port in the profile of the first one.
  mkdirSync(join(userData, 'browser'));
  symlinkSync('browser', join(userData, 'browser-2'));
  const app = await startTestApp({ userData, env: { MORVEK_BROWSER: closed } });
  await app.page.waitForSelector('#app > *');
  expect(app.dialogs.asked().filter(({ message }) => message?.includes('策略'))).toEqual([]);
  await app.stop();
});
