/*
 * Runs PDFs through a real engine with the legacy pipeline chosen by an environment variable. The
 * first two tests replace the classifier's answer to check routing and the refusal without OCR;
 * the last two build real PDFs to check early page events and exports. Services are made afresh
 * before each test and stopped after it.
 */
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import { disposeNerService } from '#main/engine/ner/ner-service.ts';
import { failedOcrResult } from '#main/ocr/ocr-result.ts';
import { createOcrServices } from '#main/ocr/ocr-services.ts';
import { resolveOcrSetup } from '#main/ocr/runner/runner-setup.ts';
import { PdfTypeClassifier } from '#main/pdf/text/pdf-type-classifier.ts';
import { DesensitizationEngine } from '#main/pipelines/desensitization-engine.ts';
import type { PdfOptions } from '#main/pipelines/document-options.ts';
import type { PipelinePageEvent } from '#main/pipelines/pipeline-events.ts';
import { createVisualServices } from '#main/visual/visual-services.ts';
import { drawChinese, makePdf, type PdfTools } from '#tests/helpers/documents/pdf-fixtures.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { TextPdfPipeline } from '../text/text-pdf-pipeline.ts';
import { ScannedPdfPipeline } from './scanned/scanned-pdf-pipeline.ts';

const PHONE = '13812345678';
const CALL = `联系电话：${PHONE}`;
/**
 * The constructor's parameter type without null, since PDFs can't be read without services.
 */
let services: ConstructorParameters<typeof DesensitizationEngine>[0] & object;

beforeEach(async () => {
  vi.stubEnv('MORVEK_PDF_PIPELINE', 'legacy');
  // A new folder for each test keeps stored OCR data of one test from answering another.
  const ocr = createOcrServices({ userDataPath: await temporaryFolder(), setup: resolveOcrSetup(false) });
  services = { ocr, visual: createVisualServices() };
});
afterEach(async () => {
  // Mocks go first, so that `stop` runs against the real services.
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  await services.ocr.stop();
});
afterAll(disposeNerService);

const written = (text: string) => (tools: PdfTools) => drawChinese(tools, text, { x: 50, y: 700 });
/**
 * The picture fills the whole page and no text is drawn, so the words of such a page can come from
 * OCR alone.
 */
const scanned = ({ page, picture }: PdfTools) => page.drawImage(picture, page.getSize());

function run(bytes: Uint8Array, options: PdfOptions, onProgress?: () => void) {
  const engine = new DesensitizationEngine(services);
  // With all visual checks off, a result depends on text and OCR only.
  for (const id of engine.getAllRuleIds()) engine.setRuleEnabled(id, false);
  return engine.processPdf({ bytes, fileName: '/x/合同.pdf', onProgress, options });
}

function classifyAs(type: 'text' | 'hybrid' | 'scanned') {
  // The 3 pages given here return in the progress message and in `pdfDocumentTotalPages`, although
  // the bytes are empty.
  const details = { totalPages: 3, textPages: 0, scannedPages: 0, sampleSize: 3 };
  vi.spyOn(PdfTypeClassifier.prototype, 'classify').mockResolvedValue({ type, confidence: 1, details });
}

// A turn of 360 counts as none, so the text PDF stays on the text road. A turn of 90 moves a text
// PDF to the scanned road, while a hybrid one goes there only when turned.
test.each([
  ['text', 360, 'text'],
  ['hybrid', 0, 'text'],
  ['text', 90, 'scanned'],
  ['hybrid', 90, 'hybrid'],
  ['scanned', 0, 'scanned'],
] as const)('a PDF of class %s rotated by %i goes to the %s pipeline', async (type, rotation, pipeline) => {
  classifyAs(type);
  // Keeps the outcome independent of whether the machine has a working OCR runner.
  vi.spyOn(services.ocr.runner, 'checkAvailability').mockResolvedValue(true);
  const text = vi.spyOn(TextPdfPipeline.prototype, 'processTextPdf').mockResolvedValue({} as never);
  const scan = vi.spyOn(ScannedPdfPipeline.prototype, 'processScannedPdf').mockResolvedValue({} as never);
  // Throws on purpose: a progress listener that fails must not stop the document.
  const onProgress = vi.fn(() => {
    throw new Error('page is gone');
  });
  await run(new Uint8Array(), { manualPageRotations: { 2: rotation } }, onProgress);
  const event = { fileName: '合同.pdf', message: 'PDF共 3 页，正在分析…', pdfType: type, totalPages: 3 };
  expect(onProgress).toHaveBeenCalledWith(expect.objectContaining(event));
  const [used, unused] = pipeline === 'text' ? [text, scan] : [scan, text];
  expect(unused).not.toHaveBeenCalled();
  expect(used.mock.lastCall).toContainEqual(expect.objectContaining({ pdfDocumentTotalPages: 3 }));
  // Scanned and hybrid PDFs share one method, and its last argument tells them apart.
  if (pipeline !== 'text') expect(used.mock.lastCall?.at(-1)).toBe(pipeline);
});

test('a PDF that needs OCR says so when there is none', async () => {
  classifyAs('hybrid');
  // A rejected check must count as no OCR, and the user must see the message about the document
  // instead of "no runner".
  vi.spyOn(services.ocr.runner, 'checkAvailability').mockRejectedValue(new Error('no runner'));
  await expect(run(new Uint8Array(), { manualPageRotations: { 1: 90 } })).rejects.toThrow(
    /^"合同\.pdf"是混合型文档，需要 OCR/,
  );
});

test('the first pages of a long document are shown early, and each page once', async () => {
  const filler = '本页没有其他内容，特此说明，请继续阅读下一页的内容。';
  // Index 1 is page 2, the only one of the 40 with a phone number.
  const texts = Array.from({ length: 40 }, (_, at) => (at === 1 ? `${filler}${CALL}` : filler));
  const events: PipelinePageEvent[] = [];
  const onPageProcessed = (event: PipelinePageEvent) => void events.push(event);
  const { originalText } = await run(await makePdf(...texts.map(written)), {
    mode: 'detect-only',
    onPageProcessed,
  });
  const pages = events.filter(({ phase }) => phase === 'page');
  // Compares the whole list, so a page that is missing, repeated or out of order fails the test.
  expect(pages.map(({ pageNumber }) => pageNumber)).toEqual(texts.map((_, at) => at + 1));
  // The start is an offset into the text of the whole document, not of page 2, even though the
  // event is sent early.
  expect(pages[1]).toMatchObject({
    streamStatusText: '已显示第 2 页首批高亮，正在继续识别全文',
    matches: [{ pageNumber: 2, position: { start: originalText!.indexOf(PHONE) } }],
  });
});

test('an export without review is made of a whole reading only', async () => {
  vi.spyOn(services.ocr.runner, 'recognizeImage').mockResolvedValue(failedOcrResult('', 'timeout'));
  // A page with its own text needs no OCR, so the mocked timeout does no harm. In the next case
  // page 2 is a picture, and the export is refused with that page named.
  expect((await run(await makePdf(written(CALL)), {})).pdfBuffer).toBeDefined();
  await expect(run(await makePdf(written(CALL), scanned), {})).rejects.toThrow('第 2 页图片识别未完成');
});
