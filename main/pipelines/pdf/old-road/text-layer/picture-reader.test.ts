import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { failedOcrResult, ocrMetaOf } from '#main/ocr/ocr-result.ts';
import { toOcrRect } from '#main/ocr/pages/ocr-items.ts';
import { codedError } from '#shared/errors.ts';
import { cornersOf } from '#shared/geometry/box-math.ts';
import { makePdf } from '#tests/helpers/documents/pdf-fixtures.ts';
import { drawTextPicture } from '#tests/helpers/documents/text-pictures.ts';
import { detectTextPdfImageOcrPlans } from './image-plans.ts';
import { PictureReader } from './picture-reader.ts';

const SIZE = { width: 1250, height: 1667 };
const { png } = drawTextPicture(SIZE, []);

function read(text: string) {
  const texts = [{ text, confidence: 1, bbox: cornersOf({ x: 0, y: 0, width: 40, height: 20 }) }];
  return { success: true, image_path: '', texts, meta: ocrMetaOf(texts) };
}

/** Two pages with the same small picture in different places. */
async function setUp() {
  const bytes = await makePdf(
    ({ page, picture }) => page.drawImage(picture, { x: 72, y: 600, width: 144, height: 72 }),
    ({ page, picture }) => page.drawImage(picture, { x: 360, y: 600, width: 144, height: 72 }),
  );
  const planned = await detectTextPdfImageOcrPlans(bytes, []);
  const plans = planned.map((plan) => ({
    ...plan,
    regions: plan.regions.map((region) => ({ ...region, sourceKey: 'logo' })),
  }));
  const tempDir = mkdtempSync(join(tmpdir(), 'picture-reader-'));
  onTestFinished(() => {
    expect(readdirSync(tempDir)).toEqual([]);
    rmSync(tempDir, { recursive: true });
  });
  const recognizeImage = vi.fn(async () => failedOcrResult('', 'spawn ENOENT', 'ENOENT'));
  const crop = { cropBoxX: 0, cropBoxY: 0, cropBoxWidthPts: 600, cropBoxHeightPts: 800 };
  const renderPage = vi.fn(async (pageNumber: number) => ({ pageNumber, buffer: png, ...SIZE, ...crop }));
  const reader = new PictureReader(plans, new Map(), { runner: { recognizeImage }, renderPage, tempDir });
  return {
    reader,
    recognizeImage,
    renderPage,
    readPage: (page: number) => reader.read(plans[page - 1], () => {}),
  };
}

test('a picture that repeats is drawn and recognised once, and its lines stand where it does', async () => {
  const { reader, readPage, recognizeImage, renderPage } = await setUp();
  recognizeImage.mockResolvedValue(read('张三'));
  const lefts = [await readPage(1), await readPage(2)].map(({ lines }) => toOcrRect(lines[0].bbox)!.x);
  expect(lefts[1] - lefts[0]).toBe(600);
  expect([renderPage.mock.calls.length, recognizeImage.mock.calls.length]).toEqual([1, 1]);
  expect(reader.progress).toMatchObject({
    region: { total: 1, completed: 1 },
    reuse: { total: 1, completed: 1 },
  });
});

test('a page whose region fails is recognised whole; what fails altogether says why', async () => {
  const { readPage, recognizeImage, renderPage } = await setUp();
  expect(await readPage(1)).toMatchObject({ lines: [], failure: 'unavailable' });
  renderPage
    .mockRejectedValueOnce(codedError('PDF_TIMEOUT', 'PDF 图片准备超时'))
    .mockRejectedValueOnce(new Error('killed'));
  expect([await readPage(1), await readPage(1)].map(({ failure }) => failure)).toEqual(['timeout', 'render']);

  const failed = failedOcrResult('', 'no');
  recognizeImage
    .mockResolvedValueOnce(failed)
    .mockResolvedValueOnce(failed)
    .mockResolvedValueOnce(read('整页'));
  const { lines, failure } = await readPage(2);
  expect([lines.map(({ text }) => text), failure]).toEqual([['整页'], undefined]);
});

test('a file that does not open has all its pages recognised whole', async () => {
  const plans = await detectTextPdfImageOcrPlans(new Uint8Array([1]), [2, 1, 2]);
  expect(plans).toMatchObject([1, 2].map((pageNumber) => ({ pageNumber, reason: 'planner-failure' })));
});
