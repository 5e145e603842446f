// The review in the real window: how soon a long document shows, what one deletion costs, and what stays behind.
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { median } from '#shared/numbers.ts';
import { bold, makeDocx, paragraph } from '#tests/helpers/documents/docx-fixtures.ts';
import { openBrowser } from '#tests/helpers/patient-browser.ts';
import { reportRatio } from './report.ts';
import { driveWindow } from './window-driver.ts';

const ROUNDS = 9;
const DELETIONS = 21;
const VISITS = 20;
const PARAGRAPHS_PER_PAGE = 10;
const FILLER = '经审理查明，双方于上述日期签订合同，约定了付款期限、违约责任及争议的解决办法。'.repeat(3);
/** Places of one text: a document names its people again and again. */
const REPEATS = 5;
const BACK = '[aria-label=返回任务选择]';

/** Telephone numbers, since the rules find exactly as many as were written. */
function sample(pages: number, findings: number): Buffer {
  const paragraphs = pages * PARAGRAPHS_PER_PAGE;
  let written = 0;
  const body = Array.from({ length: paragraphs }, (_, index) => {
    const parts = [];
    while (written < (findings * (index + 1)) / paragraphs) {
      parts.push('电话', bold(String(13_912_040_000 + (written++ % (findings / REPEATS)) * 7)), '，');
    }
    return parts.length > 0 ? [paragraph(...parts), FILLER] : [FILLER];
  });
  return makeDocx({ body: body.flat() });
}

const folder = mkdtempSync(join(tmpdir(), 'workbench-bench-'));
const { app, page, until, isThere, placeOf, press, painted, enterReview, busyTime, heapSize, codeSize } =
  await driveWindow();

const allPagesStand = () => until(() => isThere('.docx-other-content'));
async function review(path: string, ...steps: string[]): Promise<void> {
  await enterReview(path, ...steps);
  await allPagesStand();
}

async function leave(): Promise<void> {
  await press('取消审查');
  await until(async () => {
    // Asked only where there is something to save.
    if (await placeOf('button:enabled', '不保存并退出')) await press('不保存并退出');
    return !(await isThere('.review-host'));
  });
  // The document that was left could be started again before the next one has taken its place.
  await press('', BACK);
  await until(async () => !(await isThere(BACK)));
}

/** From the click on its name until a page with marks is painted; returns when the whole document stands. */
async function switchTo(name: string): Promise<number> {
  const { x, y } = await until(() => placeOf('.rail button:enabled', name));
  const shown = page.evaluate(async () => {
    const before = document.querySelector('.docx-surface');
    await new Promise((done) => addEventListener('click', done, { capture: true, once: true }));
    const start = performance.now();
    while (before?.isConnected || !document.querySelector('mark')) await new Promise(requestAnimationFrame);
    await new Promise((done) => setTimeout(done));
    return performance.now() - start;
  });
  await painted();
  await page.mouse.click(x, y);
  const time = await shown;
  await allPagesStand();
  return time;
}

/** The library gets a browser of its own, where nothing of ours runs. */
async function firstPageAgainstLibrary(bytes: Buffer): Promise<number> {
  const browser = await openBrowser();
  try {
    const bare = await browser.newPage();
    for (const file of ['jszip/dist/jszip.min.js', 'docx-preview/dist/docx-preview.min.js']) {
      await bare.addScriptTag({ content: readFileSync(`node_modules/${file}`, 'utf8') });
    }
    const ratios: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const ours = await switchTo('2000处');
      const alone = await bare.evaluate(
        async (numbers) => {
          const { docx } = window as unknown as { docx: typeof import('docx-preview') };
          document.body.replaceChildren();
          await new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
          const start = performance.now();
          await docx.renderAsync(Uint8Array.from(numbers), document.body);
          await new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
          return performance.now() - start;
        },
        [...bytes],
      );
      ratios.push(ours / alone);
      await switchTo('封面');
    }
    return median(ratios);
  } finally {
    await browser.close();
  }
}

/** Script, style, layout and painting, from the key in the menu of a mark. */
async function deletionTime(name: string, findings: number): Promise<number> {
  await switchTo(name);
  const countMarks = () => page.evaluate(() => document.querySelectorAll('mark.highlight').length);
  await until(async () => (await countMarks()) === findings);
  const times: number[] = [];
  for (let round = 0; round < DELETIONS; round++) {
    await page.evaluate(() => document.querySelector('mark.highlight')!.scrollIntoView({ block: 'center' }));
    await painted();
    await press('', 'mark.highlight', 'right');
    await until(() => isThere('[role=menu]'));
    await painted();
    const start = await busyTime();
    await page.keyboard.press('Delete');
    await painted();
    times.push((await busyTime()) - start);
  }
  if ((await countMarks()) !== findings - DELETIONS) throw new Error('A deletion did not happen');
  return median(times);
}

async function sizeOfData(): Promise<number> {
  // First, since to count the code drops some of it.
  const code = await codeSize();
  return (await heapSize()) - code;
}

async function measureHeap(): Promise<void> {
  const path = join(folder, '判决书.docx');
  writeFileSync(path, sample(20, 200));
  let early = 0;
  for (let visit = 1; visit <= VISITS; visit++) {
    await review(path, '开始审查', '进入精细审查');
    await leave();
    if (visit === 2) early = await sizeOfData();
  }
  reportRatio(`the page's heap after ${VISITS} reviews against after 2`, (await sizeOfData()) / early, 1.1);
}

async function measureLongDocuments(): Promise<void> {
  const batch = join(folder, '卷宗');
  mkdirSync(batch);
  writeFileSync(join(batch, '0封面.docx'), sample(1, REPEATS));
  for (const findings of [500, 2000, 5000])
    writeFileSync(join(batch, `${findings}处.docx`), sample(200, findings));
  await review(batch, '进入批量审查', '开始审查', '进入审查');
  await until(async () => !(await isThere('.rail li:not(.is-ready)')));
  const ratio = await firstPageAgainstLibrary(readFileSync(join(batch, '2000处.docx')));
  reportRatio('first marked page of 200 against the library for the whole file', ratio, 1);
  const [many, few] = [await deletionTime('5000处', 5000), await deletionTime('500处', 500)];
  reportRatio('deleting one finding among 5000 against 500', many / few, 2);
}

try {
  await measureHeap();
  await measureLongDocuments();
} finally {
  await app.stop();
  rmSync(folder, { recursive: true, force: true });
}
