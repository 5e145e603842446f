// A scanned PDF from its file to its findings: what the road adds to its stages, and how it grows with the pages.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PDFDocument } from '@cantoo/pdf-lib';
import { setUserDataPath } from '#main/base/paths.ts';
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import { disposeNerService } from '#main/engine/ner/ner-service.ts';
import { createOcrServices } from '#main/ocr/ocr-services.ts';
import { resolveOcrSetup } from '#main/ocr/runner/runner-setup.ts';
import { EngineFactory } from '#main/pipelines/engine-factory.ts';
import { createVisualServices } from '#main/visual/visual-services.ts';
import { drawTextPicture } from '#tests/helpers/documents/text-pictures.ts';
import { reportRatio } from './report.ts';

const PAGES = 20;
const LINES = [
  '原告欧阳建国与被告杭州西溪云栖资产管理有限公司合同纠纷一案，',
  '本院立案后依法适用普通程序，公开开庭进行了审理。',
  '经审理查明，双方约定按期支付租金，逾期应当承担违约责任。',
];

let serial = 0;

/** No two pages or texts are alike, so that no cache answers for one. */
async function drawScan(pages: number): Promise<Uint8Array> {
  const document = await PDFDocument.create();
  for (let page = 0; page < pages; page++) {
    const texts = [...LINES, `联系电话${13_800_000_000 + serial++}。`];
    const lines = [...texts, ...texts].map((text, row) => ({ text, x: 120, y: 200 + 60 * row, size: 28 }));
    const { png } = drawTextPicture({ width: 1240, height: 1754 }, lines);
    // As JPEG, and collected at once: decoded pages that lie about here would count as the road's memory.
    const picture = await document.embedJpg(new Uint8Array(await imageLibrary(png).jpeg().toBuffer()));
    globalThis.gc?.();
    document.addPage([595, 842]).drawImage(picture, { width: 595, height: 842 });
  }
  return document.save();
}

const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
setUserDataPath(folder);
const ocr = createOcrServices({ userDataPath: folder, setup: resolveOcrSetup(false) });
const engines = new EngineFactory({ ocr, visual: createVisualServices() });

async function detect(pages: number) {
  const bytes = await drawScan(pages);
  const engine = await engines.forTask();
  for (const id of engine.getAllRuleIds()) engine.setRuleEnabled(id, false);
  globalThis.gc?.();
  let peakBytes = 0;
  const onProgress = () => {
    peakBytes = Math.max(peakBytes, process.memoryUsage.rss());
  };
  const startedAt = performance.now();
  const options = { mode: 'detect-only' };
  const result = await engine.processPdf({ bytes, fileName: 'scan.pdf', onProgress, options });
  return { engine, result, peakBytes, totalMs: performance.now() - startedAt };
}

try {
  await ocr.runner.startDaemon();
  await detect(1);
  const short = await detect(PAGES / 10);
  const { engine, result, totalMs, peakBytes } = await detect(PAGES);
  const { analysisMs, rasterMs, ocrMs, fusionMs } = result.pdfSourceStats!;
  const searchStartedAt = performance.now();
  await engine.processTextInput(result.originalText!, 'scan.txt');
  const searchMs = performance.now() - searchStartedAt;
  console.log(`a scanned page from file to findings: ${(totalMs / PAGES).toFixed(0)} ms`);
  const stagesMs = analysisMs + rasterMs + ocrMs + fusionMs + searchMs;
  reportRatio(`a scan of ${PAGES} pages against the sum of its stages`, totalMs / stagesMs, 1.15);
  reportRatio('a scan, time of ten times the pages', totalMs / short.totalMs, 11);
  reportRatio('a scan, peak memory of the back end at ten times the pages', peakBytes / short.peakBytes, 1.5);
} finally {
  await ocr.stop();
  disposeNerService();
  rmSync(folder, { recursive: true, force: true });
}
