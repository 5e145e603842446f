// Starts the application as its user does. That run has no hook for tests, but without a display it prints a link to
// its page, which any browser opens. Only Linux has machines without a display.
import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import type { Browser, Page } from 'puppeteer-core';
import { openBrowser, openPage } from './patient-browser.ts';

export interface UsersRun {
  page: Page;
  stop(): Promise<void>;
}

/** @param home Where the application keeps the user's data; with `env` all that it knows of its surroundings. */
export async function startUsersRun(home: string, env: NodeJS.ProcessEnv = {}): Promise<UsersRun> {
  const app = spawn(process.execPath, [join(process.env.MORVEK_DIST!, 'main', 'shell', 'entry.js')], {
    // Far from the sources: all that it needs is in the build.
    cwd: home,
    env: { PATH: process.env.PATH, HOME: home, ...env },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const ended = once(app, 'exit');
  let browser: Browser | undefined;
  const end = async () => {
    await browser?.close();
    app.kill();
    await ended;
  };
  let ending: Promise<void> | undefined;
  const stop = () => (ending ??= end());
  try {
    const link = await findLink(app);
    browser = await openBrowser();
    const page = await openPage(browser);
    await page.goto(link);
    await page.waitForFunction(() => window.pelno && document.querySelector('#app')?.childElementCount);
    return { page, stop };
  } catch (error) {
    await stop();
    throw error;
  }
}

function findLink(app: ChildProcessByStdio<null, Readable, null>): Promise<string> {
  return new Promise((resolve, reject) => {
    let output = '';
    app.stdout.on('data', (data) => {
      output += data;
      const link = /http:\/\/127\.0\.0\.1:\S+(?=\s)/.exec(output)?.[0];
      if (link) resolve(link);
    });
    app.once('exit', () => reject(new Error(`The application gave no link to its page.\n${output}`)));
  });
}
