// The real window for a benchmark: using it as a user does, and reading what it costs.
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { sleep } from '#shared/sleep.ts';
import { startTestApp } from '#tests/app.ts';
import { dropOnPage } from '#tests/helpers/page-calls.ts';
import { startUsersRun } from '#tests/helpers/users-run.ts';

const PATIENCE_MS = 300_000;
/** A development run keeps copies for inspection, which takes seconds for a long document. */
const isUsersRun = process.platform === 'linux';

async function startApp(): Promise<{ page: Page; stop(): Promise<void> }> {
  if (!isUsersRun) return startTestApp({ headless: true });
  const home = mkdtempSync(join(tmpdir(), 'bench-home-'));
  const { page, stop } = await startUsersRun(home);
  // As large as the application's own window: in a smaller one the handles of a box cover all of it.
  await page.setViewport({ width: 1280, height: 800 });
  return {
    page,
    async stop() {
      await stop();
      rmSync(home, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}

export async function driveWindow() {
  const app = await startApp();
  const { page } = app;
  const session = await page.createCDPSession();
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });

  // Nothing here takes a handle of an element: the browser would keep it alive, and its review with it.
  async function until<T>(look: () => Promise<T>): Promise<NonNullable<T>> {
    for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await sleep(50)) {
      const found = await look();
      if (found) return found;
    }
    throw new Error(`Waited in vain:\n${await page.evaluate(() => document.body.textContent.slice(-500))}`);
  }

  const isThere = (selector: string) => page.evaluate((wanted) => !!document.querySelector(wanted), selector);

  /** The middle of the first such element that nothing covers. */
  function placeOf(selector: string, text = '') {
    return page.evaluate(
      (wanted, words) => {
        for (const element of document.querySelectorAll(wanted)) {
          if (!element.textContent.includes(words)) continue;
          const [box] = element.getClientRects();
          const place = box && { x: box.x + box.width / 2, y: box.y + box.height / 2 };
          if (place && element.contains(document.elementFromPoint(place.x, place.y))) return place;
        }
        return null;
      },
      selector,
      text,
    );
  }

  async function press(text: string, selector = 'button:enabled', button: 'left' | 'right' = 'left') {
    const { x, y } = await until(() => placeOf(selector, text));
    await page.mouse.click(x, y, { button });
  }

  const painted = () =>
    page.evaluate(() => new Promise((done) => requestAnimationFrame(() => setTimeout(done))));

  /** In the user's run the page stands in a browser of ours, which tells the application no path of a dropped folder. */
  async function chooseFolder(path: string): Promise<void> {
    await press('文档脱敏');
    await press('选择文件夹');
    await page.locator('dialog[open] input').fill(path);
    await press('确定', 'dialog[open] button');
  }

  async function enterReview(path: string, ...steps: (string | (() => Promise<void>))[]): Promise<void> {
    await until(() => placeOf('body', '文档脱敏'));
    if (isUsersRun && statSync(path).isDirectory()) await chooseFolder(path);
    else await dropOnPage(page, path);
    for (const step of steps) await (typeof step === 'string' ? press(step) : step());
    await until(async () => {
      if (await placeOf('[aria-modal=true] button', '好的，继续')) await press('好的，继续');
      return placeOf('button:enabled', '脱敏导出');
    });
  }

  /** Processor time of the page's thread in milliseconds: other programs on a busy machine don't count. */
  async function busyTime(): Promise<number> {
    const { metrics } = await session.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000;
  }

  /** Of script and of the document tree. */
  async function heapSize(): Promise<number> {
    await painted();
    for (let pass = 0; pass < 2; pass++) await session.send('HeapProfiler.collectGarbage');
    const { usedSize, embedderHeapUsedSize, backingStorageSize } = await session.send('Runtime.getHeapUsage');
    return usedSize + embedderHeapUsedSize + backingStorageSize;
  }

  /** What the browser has made of the script: it grows for as long as functions become hot. Part of the heap. */
  async function codeSize(): Promise<number> {
    let text = '';
    const take = ({ chunk }: { chunk: string }) => (text += chunk);
    session.on('HeapProfiler.addHeapSnapshotChunk', take);
    await session.send('HeapProfiler.takeHeapSnapshot');
    session.off('HeapProfiler.addHeapSnapshotChunk', take);
    const { snapshot, nodes } = JSON.parse(text);
    const { node_fields: fields, node_types: types } = snapshot.meta;
    const [type, size] = [fields.indexOf('type'), fields.indexOf('self_size')];
    const code = types[type].indexOf('code');
    let sum = 0;
    for (let at = 0; at < nodes.length; at += fields.length)
      if (nodes[at + type] === code) sum += nodes[at + size];
    return sum;
  }

  return { app, page, until, isThere, placeOf, press, painted, enterReview, busyTime, heapSize, codeSize };
}
