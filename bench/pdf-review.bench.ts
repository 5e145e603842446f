// A PDF of 300 pages in the real window: how soon it shows, what scrolling leaves behind, what moving a box costs.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { preview } from 'vite';
import { median } from '#shared/numbers.ts';
import { drawChinese, makePdf, type PdfTools } from '#tests/helpers/documents/pdf-fixtures.ts';
import { openBrowser } from '#tests/helpers/patient-browser.ts';
import { reportRatio } from './report.ts';
import { driveWindow } from './window-driver.ts';

const PAGES = 300;
const LINES = 20;
const ROUNDS = 5;
const MOVES = 21;
/** Places of one text: a document names its people again and again. */
const REPEATS = 5;
const FILLER = '经审理查明，双方于上述日期签订合同，约定了付款期限。';

/** Telephone numbers, since the rules find exactly as many as were written. */
function sample(pages: number, findings: number): Promise<Uint8Array> {
  let written = 0;
  const drawPage = (index: number) => (tools: PdfTools) => {
    for (let line = 0; line < LINES; line++) {
      const isDue = written < (findings * (index + 1)) / pages;
      const phone = isDue ? `电话${13_912_040_000 + (written++ % (findings / REPEATS)) * 7}。` : '';
      drawChinese(tools, FILLER + phone, { x: 50, y: 700 - 30 * line });
    }
  };
  return makePdf(...Array.from({ length: pages }, (_, index) => drawPage(index)));
}

const folder = mkdtempSync(join(tmpdir(), 'pdf-review-bench-'));
const { app, page, until, isThere, placeOf, press, painted, enterReview, busyTime, heapSize } =
  await driveWindow();

/** Looking for seals and names on 600 pages would take far longer than all that is measured here. */
async function chooseOnlyPhones(): Promise<void> {
  await press('脱敏高级设置', 'button, summary');
  await page.locator('button[aria-label^=识别范围]').click();
  await press('清空', '[role=group] button');
  await press('手机号', '[role=group] label');
  await page.keyboard.press('Escape');
  await page.evaluate(() =>
    [...document.querySelectorAll('button')]
      .findLast((button) => button.textContent.includes('开始审查'))
      ?.scrollIntoView(),
  );
}

/** From the click on its name until its first page is painted with its boxes. */
async function switchTo(name: string): Promise<number> {
  const { x, y } = await until(() => placeOf('.rail button:enabled', name));
  const shown = page.evaluate(async () => {
    const before = document.querySelector('.pdf-surface');
    await new Promise((done) => addEventListener('click', done, { capture: true, once: true }));
    const start = performance.now();
    while (before?.isConnected || !document.querySelector('[data-state=drawn] .entity-bbox')) {
      await new Promise(requestAnimationFrame);
    }
    await new Promise((done) => setTimeout(done));
    return performance.now() - start;
  });
  await painted();
  await page.mouse.click(x, y);
  return shown;
}

/** The library gets a browser of its own, where nothing of ours runs. */
async function firstPageAgainstLibrary(name: string): Promise<number> {
  const server = await preview({
    configFile: false,
    logLevel: 'warn',
    build: { outDir: 'node_modules/pdfjs-dist' },
    preview: { host: '127.0.0.1', port: 0 },
  });
  const browser = await openBrowser();
  try {
    const bare = await browser.newPage();
    await bare.goto(`${server.resolvedUrls!.local[0]}package.json`);
    await bare.addScriptTag({ url: '/legacy/build/pdf.min.mjs', type: 'module' });
    const ratios: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const ours = await switchTo(name);
      const width = await page.evaluate(() => document.querySelector('canvas')!.width);
      await switchTo('封面');
      const alone = await bare.evaluate(
        async (encoded, pixels) => {
          const { pdfjsLib } = window as unknown as { pdfjsLib: typeof import('pdfjs-dist') };
          pdfjsLib.GlobalWorkerOptions.workerSrc = '/legacy/build/pdf.worker.min.mjs';
          const data = Uint8Array.from(atob(encoded), (character) => character.charCodeAt(0));
          const canvas = document.createElement('canvas');
          document.body.replaceChildren(canvas);
          const start = performance.now();
          const task = pdfjsLib.getDocument({ data, cMapUrl: `${location.origin}/cmaps/` });
          const first = await (await task.promise).getPage(1);
          const viewport = first.getViewport({ scale: pixels / first.view[2] });
          Object.assign(canvas, { width: viewport.width, height: viewport.height });
          await first.render({ canvas, viewport }).promise;
          await new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
          const time = performance.now() - start;
          await task.destroy();
          return time;
        },
        readFileSync(join(folder, `${name}.pdf`), 'base64'),
        width,
      );
      ratios.push(ours / alone);
    }
    return median(ratios);
  } finally {
    await browser.close();
    await server.close();
  }
}

/** The page's heap, that of the library's worker, and the pixels of the pages. */
async function memory(): Promise<number> {
  let total = await heapSize();
  for (const { client } of page.workers()) {
    await client.send('HeapProfiler.collectGarbage');
    const { usedSize, backingStorageSize } = await client.send('Runtime.getHeapUsage');
    total += usedSize + backingStorageSize;
  }
  const pixels = await page.evaluate(() =>
    [...document.querySelectorAll('canvas')].reduce((sum, { width, height }) => sum + width * height, 0),
  );
  return total + 4 * pixels;
}

async function scrollThrough(first: number, last: number): Promise<void> {
  for (let number = first; number <= last; number++) {
    await page.evaluate(
      (share) => {
        const surface = document.querySelector('.pdf-surface')!;
        surface.scrollTop = share * surface.scrollHeight;
      },
      (number - 1) / PAGES,
    );
    await until(() => isThere(`[data-page="${number}"] .textLayer span`));
  }
}

/** Script, style, layout and painting, from the press on a box until it stands at its new place. */
async function moveTime(name: string): Promise<number> {
  await switchTo(name);
  const place = () => until(() => placeOf('.entity-bbox'));
  const first = await place();
  await page.mouse.click(first.x, first.y, { count: 2 });
  await until(() => isThere('.page-overlay .handle'));
  const times: number[] = [];
  for (let round = 0; round < MOVES; round++) {
    const { x, y } = await until(() => placeOf('.entity-bbox.movable'));
    const goal = x + (round % 2 === 0 ? -20 : 20);
    await page.mouse.move(x, y);
    await painted();
    const start = await busyTime();
    await page.mouse.down();
    await page.mouse.move(goal, y, { steps: 10 });
    await page.mouse.up();
    await painted();
    times.push((await busyTime()) - start);
    const moved = await placeOf('.entity-bbox.movable');
    if (!moved || Math.abs(moved.x - goal) > 2) throw new Error('A box did not move');
  }
  return median(times);
}

try {
  writeFileSync(join(folder, '0封面.pdf'), await sample(1, REPEATS));
  for (const findings of [500, 5000])
    writeFileSync(join(folder, `${findings}处.pdf`), await sample(PAGES, findings));
  await enterReview(folder, '进入批量审查', chooseOnlyPhones, '开始审查', '进入审查');
  await until(async () => !(await isThere('.rail li:not(.is-ready)')));
  reportRatio(
    `first page of ${PAGES} with its boxes against the library`,
    await firstPageAgainstLibrary('500处'),
    1.5,
  );
  const [many, few] = [await moveTime('5000处'), await moveTime('500处')];
  reportRatio('moving one box among 5000 against 500', many / few, 2);
  await scrollThrough(1, 10);
  const early = await memory();
  await scrollThrough(11, PAGES);
  reportRatio(`memory after ${PAGES} pages against after 10`, (await memory()) / early, 1.5);
} finally {
  await app.stop();
  rmSync(folder, { recursive: true, force: true });
}
