// From the start of the application to its painted page, against the bare browser that shows a Chinese word: the
// font is a part of every page here.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import puppeteer, { type Page } from 'puppeteer-core';
import { findBrowser } from '../platform/host/find-browser.ts';
import { startTestApp } from '../tests/app.ts';
import { reportRatio } from './report.ts';

const RUNS = 5;
const AIM = 1.5;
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
  const startedAt = Date.now();
  const app = await startTestApp({ userData, headless: true });
  const time = (await paintedAt(app.page)) - startedAt;
  await app.stop({ keepData: true });
  return time;
}

async function startBareBrowser(profile: string): Promise<number> {
  const portFile = join(profile, 'DevToolsActivePort');
  rmSync(portFile, { force: true });
  const sandbox = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  const options = ['--headless', '--no-first-run', '--remote-debugging-port=0', `--user-data-dir=${profile}`];
  const startedAt = Date.now();
  const child = spawn(findBrowser()!, [...options, ...sandbox, BARE_PAGE], { stdio: 'ignore' });
  while (!existsSync(portFile)) await new Promise((resolve) => setTimeout(resolve, 10));
  const port = readFileSync(portFile, 'utf8').split('\n')[0];
  const browser = await puppeteer.connect({ browserURL: `http://127.0.0.1:${port}` });
  const target = await browser.waitForTarget((item) => item.url().startsWith('data:'));
  const time = (await paintedAt((await target.page())!)) - startedAt;
  const ended = once(child, 'exit');
  await browser.close();
  await ended;
  return time;
}

/** The first run fills the profile and doesn't count. */
async function median(start: (folder: string) => Promise<number>): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  const times: number[] = [];
  for (let run = 0; run <= RUNS; run++) times.push(await start(folder));
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  return times.slice(1).sort((a, b) => a - b)[Math.floor(RUNS / 2)]!;
}

const bare = await median(startBareBrowser);
const application = await median(startApplication);
reportRatio(`Start to painted page (${Math.round(application)} ms) / bare browser`, application / bare, AIM);
