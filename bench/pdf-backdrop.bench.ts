// Pages printed with a small picture again and again behind their text, as from a website, or on a letter paper of one large
// picture, against the same pages without it: the text is as good, so the picture must not have every page read by OCR.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setUserDataPath } from '#main/base/paths.ts';
import { disposeNerService } from '#main/engine/ner/ner-service.ts';
import { createOcrServices } from '#main/ocr/ocr-services.ts';
import { resolveOcrSetup } from '#main/ocr/runner/runner-setup.ts';
import { EngineFactory } from '#main/pipelines/engine-factory.ts';
import { createVisualServices } from '#main/visual/visual-services.ts';
import { median } from '#shared/numbers.ts';
import { openBrowser } from '#tests/helpers/patient-browser.ts';
import { type Draw, drawSheet, seal } from '#tests/helpers/visual-marks.ts';
import { reportRatio, timeOf } from './report.ts';

const PAGES = 20;
const ROUNDS = 3;
const PARAGRAPH =
  '原告欧阳建国与被告杭州西溪云栖资产管理有限公司合同纠纷一案，本院于2023年5月12日立案后，依法适用普通程序，公开开庭进行了审理。';

const emblem = await drawSheet([seal({ x: 20, y: 20, width: 120, height: 120 }, '#d7def0')], {
  width: 160,
  height: 160,
});
const hills: Draw = (context) => {
  for (const [y, colour] of [
    [500, '#eef3fa'],
    [650, '#e3ebf6'],
    [800, '#d7def0'],
  ] as const) {
    context.fillStyle = colour;
    context.beginPath();
    context.moveTo(0, y);
    context.bezierCurveTo(250, y - 250, 500, y + 250, 794, y);
    context.lineTo(794, 1123);
    context.lineTo(0, 1123);
    context.fill();
  }
};
const paper = await drawSheet([hills], { width: 794, height: 1123 });

const urlOf = (png: Buffer) => `data:image/png;base64,${png.toString('base64')}`;
const BACKDROPS = {
  'a small picture again and again': `<style>body { background-image: url(${urlOf(emblem)}) }</style>`,
  'one large picture': `<img style="position: fixed; inset: 0; width: 100%; height: 100%; z-index: -1" src="${urlOf(paper)}">`,
};

const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
setUserDataPath(folder);
const ocr = createOcrServices({ userDataPath: folder, setup: resolveOcrSetup(false) });
const engines = new EngineFactory({ ocr, visual: createVisualServices() });
const browser = await openBrowser();

async function print(backdrop: string): Promise<Uint8Array> {
  const page = await browser.newPage();
  const text = `<p>${PARAGRAPH}</p>`.repeat(12);
  const sheets = `<section style="break-after: page">${text}</section>`.repeat(PAGES);
  await page.setContent(`<body style="font: 16px/1.8 serif; print-color-adjust: exact">${backdrop}${sheets}`);
  return page.pdf({ format: 'A4', printBackground: true });
}

async function detect(bytes: Uint8Array): Promise<void> {
  const engine = await engines.forTask();
  const options = { mode: 'detect-only' };
  // The road takes the bytes along.
  const result = await engine.processPdf({
    bytes: bytes.slice(),
    fileName: 'a.pdf',
    onProgress() {},
    options,
  });
  if (!result.success) throw new Error(result.error);
}

try {
  const plain = await print('');
  await ocr.runner.startDaemon();
  await detect(plain);
  for (const [name, backdrop] of Object.entries(BACKDROPS)) {
    const withBackdrop = await print(backdrop);
    await detect(withBackdrop);
    const ratios: number[] = [];
    while (ratios.length < ROUNDS)
      ratios.push((await timeOf(() => detect(withBackdrop))) / (await timeOf(() => detect(plain))));
    reportRatio(`${PAGES} pages with ${name} behind their text, against them without`, median(ratios), 1.5);
  }
} finally {
  await browser.close();
  await ocr.stop();
  disposeNerService();
  rmSync(folder, { recursive: true, force: true });
}
