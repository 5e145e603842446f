import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { BrowserWindow } from './browser-window.ts';

const folder = mkdtempSync(join(tmpdir(), 'tavrin-browser-'));
// Before the layer is loaded: it then draws without a display.
process.env.MORVEK_TEST_CONTROL = join(folder, 'control');
const { setUserDataPath } = await import('./settings.ts');
const { stopDesktop } = await import('./host/desktop.ts');
const { createWindow } = await import('./windows.ts');

afterAll(async () => {
  await stopDesktop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

test('a page that nobody sees slows down, but for a long task', async () => {
  setUserDataPath(folder);
  const window = createWindow({ title: 'Page', width: 800, height: 600 }) as BrowserWindow;
  await window.loadDocument('<p>Page</p>');
  const becomes = (state: string) =>
    expect.poll(() => window.evaluate('document.visibilityState')).toBe(state);
  window.minimize();
  await becomes('hidden');
  window.backgroundThrottling = false;
  await becomes('visible');
  // The clipboard needs the page's attention for a moment, too.
  await window.evaluateWithClipboard('0');
  await becomes('visible');
  window.backgroundThrottling = true;
  await becomes('hidden');
});
