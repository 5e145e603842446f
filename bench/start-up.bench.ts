// From the start of the application to its painted page, against a bare window that shows a Chinese word: the font is
// a part of every page here.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import puppeteer, { type Page } from 'puppeteer-core';
import { findBrowser } from '#platform/host/find-browser.ts';
import { median } from '#shared/numbers.ts';
import { startTestApp } from '#tests/app.ts';
import { openDisplay } from '#tests/helpers/display.ts';
import { reportRatio } from './report.ts';

const RUNS = 9;
const AIM = 1.5;
/** By then both stand. Whoever looks in earlier slows what he measures. */
const LOOK_AFTER_MS = 2_500;
const BARE_PAGE = `data:text/html;charset=utf-8,<title>bare</title>${encodeURIComponent('文书')}`;

/** The moment of the first painted content, by the clock; also when the page is still to come. */
async function paintedAt(page: Page): Promise<number> {
  const time = await page.waitForFunction(
    () => {
      const [paint] = performance.getEntriesByName('first-contentful-paint');
      return paint && performance.timeOrigin + paint.startTime;
    },
    { polling: 10 },
  );
  return (await time.jsonValue())!;
}

async function startApplication(userData: string): Promise<number> {
  const app = await startTestApp({ userData, lookAfterMs: LOOK_AFTER_MS });
  const time = (await paintedAt(app.page)) - app.startedAt;
  await app.stop({ keepData: true });
  return time;
}

async function startBareBrowser(profile: string): Promise<number> {
  const display = await openDisplay();
  const portFile = join(profile, 'DevToolsActivePort');
  rmSync(portFile, { force: true });
  const sandbox = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  const options = [
    ...(display.name ? [`--app=${BARE_PAGE}`] : ['--headless', BARE_PAGE]),
    '--no-first-run',
    '--remote-debugging-port=0',
    `--user-data-dir=${profile}`,
  ];
  const env = { ...process.env, DISPLAY: display.name };
  const startedAt = Date.now();
  const child = spawn(findBrowser()!, [...options, ...sandbox], { stdio: 'ignore', env });
  await new Promise((resolve) => setTimeout(resolve, LOOK_AFTER_MS));
  const port = readFileSync(portFile, 'utf8').split('\n')[0];
  const browser = await puppeteer.connect({ browserURL: `http://127.0.0.1:${port}` });
  const target = await browser.waitForTarget((item) => item.url().startsWith('data:'));
  const time = (await paintedAt((await target.page())!)) - startedAt;
  const ended = once(child, 'exit');
  await browser.close();
  await ended;
  display.close();
  return time;
}

// In turn, so that whatever else the machine does slows both. The first run fills the profile and doesn't count.
const profile = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
const userData = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
const bare: number[] = [];
const application: number[] = [];
for (let run = 0; run <= RUNS; run++) {
  bare[run] = await startBareBrowser(profile);
  application[run] = await startApplication(userData);
}
for (const folder of [profile, userData]) rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
const time = median(application.slice(1));
reportRatio(
  `Start to painted page (${Math.round(time)} ms) / bare browser`,
  time / median(bare.slice(1)),
  AIM,
);
