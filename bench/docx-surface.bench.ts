// The Word surface against the library alone, and the cost of deleting one finding among many.
import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import puppeteer, { type Page } from 'puppeteer-core';
import { findBrowser } from '#platform/host/find-browser.ts';
import { median } from '#shared/numbers.ts';
import { bold, makeDocx, paragraph } from '#tests/helpers/docx-fixtures.ts';
import { toParcel } from '#tests/helpers/stage/parcel.ts';
import { reportRatio } from './report.ts';

const SURFACE = 'views/document-review/docx-preview/DocxSurface.vue';
const ROUNDS = 5;
/** 2,000 such paragraphs fill 200 pages. */
const FILLER = '经审理查明，双方于上述日期签订合同，约定了付款期限、违约责任及争议的解决办法。'.repeat(3);
const NAME = '张三';

function sample(paragraphs: number) {
  const line = `被告${NAME}，${FILLER}`;
  const entities = Array.from({ length: paragraphs }, (_, index) => {
    const startOffset = index * (line.length + 2) + 2;
    return {
      id: `e${index}`,
      type: 'name_cn',
      text: NAME,
      startOffset,
      endOffset: startOffset + 2,
      meta: {},
    };
  });
  const body = entities.map(() => paragraph('被告', bold(NAME), `，${FILLER}`));
  return {
    docxBuffer: new Uint8Array(makeDocx({ body })),
    documentText: entities.map(() => line).join('\n\n'),
    entities,
  };
}

// The stage of the component tests, which this program can't bundle.
const { default: serveStage } = await import(pathToFileURL(resolve('tools/vitest-components.mjs')).href);
const closeStage: () => Promise<void> = await serveStage();
const browser = await puppeteer.launch({
  executablePath: findBrowser(),
  args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  defaultViewport: { width: 1100, height: 700 },
});

async function onStage(
  props: ReturnType<typeof sample>,
  measure: (page: Page) => Promise<number>,
): Promise<number> {
  const page = await browser.newPage();
  await page.goto(process.env.MORVEK_TEST_STAGE!);
  await page.addStyleTag({ content: '#app { height: 100vh }' });
  await page.evaluate((path) => window.stage.prepare(path, {}, 'system'), SURFACE);
  await page.evaluate((parcel) => window.stage.setProps(parcel), toParcel(props));
  const time = await measure(page);
  await page.close();
  return time;
}

function firstMarkedPage(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const start = performance.now();
    await window.stage.setShown(true);
    while (!document.querySelector('mark')) await new Promise(requestAnimationFrame);
    document.body.getBoundingClientRect();
    return performance.now() - start;
  });
}

async function libraryAlone(page: Page, bytes: Uint8Array): Promise<number> {
  for (const file of ['jszip/dist/jszip.min.js', 'docx-preview/dist/docx-preview.min.js']) {
    await page.addScriptTag({ content: readFileSync(`node_modules/${file}`, 'utf8') });
  }
  return page.evaluate(
    async (numbers) => {
      const { docx } = window as unknown as { docx: typeof import('docx-preview') };
      const start = performance.now();
      await docx.renderAsync(Uint8Array.from(numbers), document.body);
      document.body.getBoundingClientRect();
      return performance.now() - start;
    },
    [...bytes],
  );
}

/** Up to the end of the layout that follows. */
async function deleteOne(page: Page): Promise<number> {
  await firstMarkedPage(page);
  await page.waitForSelector('.docx-other-content');
  const times = await page.$eval('.review-surface', async (surface) => {
    // Past the stage, whose parcels would make every entity a new one.
    const { props } = (surface as unknown as { __vueParentComponent: { props: { entities: unknown[] } } })
      .__vueParentComponent;
    const all: number[] = [];
    for (let round = 0; round < 41; round++) {
      await new Promise(requestAnimationFrame);
      const start = performance.now();
      props.entities = props.entities.toSpliced(3, 1);
      await new Promise((done) => setTimeout(done));
      surface.getBoundingClientRect();
      all.push(performance.now() - start);
    }
    return all;
  });
  return median(times);
}

const long = sample(2000);
const ratios: number[] = [];
for (let round = 0; round < ROUNDS; round++) {
  const alone = await onStage(long, (page) => libraryAlone(page, long.docxBuffer));
  ratios.push((await onStage(long, firstMarkedPage)) / alone);
}
reportRatio('first marked page of 200 against the library for the whole file', median(ratios), 1);

const many = sample(5000);
const few = { ...many, entities: many.entities.filter((_, index) => index % 10 === 0) };
const [amongMany, amongFew] = [await onStage(many, deleteOne), await onStage(few, deleteOne)];
reportRatio('deleting one mark among 5000 against 500', amongMany / amongFew, 2);

await browser.close();
await closeStage();
