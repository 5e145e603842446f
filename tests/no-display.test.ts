// A machine without a display: the user opens the page in a browser of his own, by a link that works once.
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser } from 'puppeteer-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { DEVELOPMENT_SWITCH } from '#platform/run-mode.ts';
import { openBrowser, openPage } from './helpers/patient-browser.ts';

// The built application is started with empty display variables, and a browser that the test opens
// itself takes the address from its standard output. The page then exports a log through a dialog
// drawn in HTML, a second browser context is refused, and closing the page must end the process.
// That last step comes at the end because nothing can be asked of the application afterwards. Both
// display variables belong to Linux desktops, so other platforms skip the test.
describe.skipIf(process.platform !== 'linux')('without a display', () => {
  let folder: string;
  let app: ChildProcess;
  let browser: Browser;

  beforeAll(async () => {
    folder = mkdtempSync(join(tmpdir(), 'tavrin-no-display-'));
    writeFileSync(join(folder, 'crash.log'), 'something happened');
    const env = { ...process.env, DISPLAY: '', WAYLAND_DISPLAY: '', MORVEK_DEV_USER_DATA_PATH: folder };
    const entry = join(process.env.MORVEK_DIST!, 'main', 'shell', 'entry.js');
    // Standard output is piped because the link is read from it, while errors go straight to the
    // output of the test run.
    app = spawn(process.execPath, [entry, DEVELOPMENT_SWITCH], { env, stdio: ['ignore', 'pipe', 'inherit'] });
    browser = await openBrowser();
  });

  afterAll(async () => {
    await browser?.close();
    // A process that has already ended sends no second exit event, and waiting for one would hang.
    // In a successful run it has ended here.
    if (app.exitCode === null) {
      const ended = once(app, 'exit');
      app.kill();
      await ended;
    }
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  });

  test('the printed link opens the page once, and the page draws the dialogs', async () => {
    let output = '';
    app.stdout!.on('data', (data) => {
      output += data;
    });
    // Output arrives in pieces of any length. The blank required after the address keeps a link
    // that is only half printed from being taken.
    const findLink = () => /http:\/\/127\.0\.0\.1:\S+(?=\s)/.exec(output)?.[0] ?? '';
    await expect.poll(findLink).not.toBe('');

    const page = await openPage(browser);
    await page.goto(findLink());
    await page.waitForFunction(() => window.pelno && document.querySelector('#app')?.childElementCount);
    // The promise is deliberately not returned: evaluate would wait for it, and the dialog it
    // depends on is answered only by the lines below.
    await page.evaluate(() => void window.pelno!.docxSafeMode.exportCrashLog());
    const field = await page.waitForSelector('dialog[open] input');
    const target = join(folder, 'exported.log');
    await field!.evaluate((input, value) => {
      input.value = value;
    }, target);
    await page.locator('dialog[open] button ::-p-text(确定)').click();
    await expect.poll(() => existsSync(target)).toBe(true);

    // A new context shares no cookies with the first one. It is refused both with the link already
    // used and with the plain address of the page.
    const stranger = await openPage(await browser.createBrowserContext());
    expect((await stranger.goto(findLink()))!.status()).toBe(403);
    expect((await stranger.goto(new URL('/index.html', findLink()).href))!.status()).toBe(403);

    // Whoever closes the page has finished with the application.
    const ended = once(app, 'exit');
    await page.close();
    // The exit event carries the code and the signal. The code is 0 only after an orderly end and
    // null when a signal ended the process.
    expect((await ended)[0]).toBe(0);
  });
});
