// What the road does when OCR or a detector fails. tests/picture-road.test.ts goes it with the real ones.
import { existsSync } from 'node:fs';
import sharp from 'sharp';
import { beforeEach, expect, it, vi } from 'vitest';
import { ocrMetaOf } from '#main/ocr/ocr-result.ts';
import type { OcrRunner } from '#main/ocr/runner/ocr-runner.ts';
import { createVisualServices, type VisualServices } from '#main/visual/visual-services.ts';
import { cornersOf, intersectionOf } from '#shared/geometry/box-math.ts';
import { plainLine, speltLine } from '#tests/helpers/documents/ocr-lines.ts';
import { photographForm } from '#tests/helpers/documents/ruled-form.ts';
import { DesensitizationEngine } from '../desensitization-engine.ts';
import type { ImageOptions } from '../document-options.ts';
import type { EngineServices } from '../engine-services.ts';

const picture = await sharp({ create: { width: 960, height: 960, channels: 3, background: 'white' } })
  .png()
  .toBuffer();
const recognizeImage = vi.fn<OcrRunner['recognizeImage']>();
let visual: VisualServices;

function readLine(height: number) {
  const bbox = cornersOf({ x: 0, y: 100, width: 240, height });
  const texts = [{ text: '电话：13862745698', confidence: 1, bbox }];
  return { success: true, image_path: '', texts, meta: ocrMetaOf(texts) };
}

function run(options: ImageOptions = {}, bytes = picture) {
  const ocr = { runner: { recognizeImage, checkAvailability: async () => true }, engine: {} };
  const engine = new DesensitizationEngine({ ocr, visual } as unknown as EngineServices);
  return engine.processImage(bytes, true, 'a.png', options);
}

beforeEach(() => {
  recognizeImage.mockReset().mockResolvedValue(readLine(24));
  visual = createVisualServices();
  vi.spyOn(visual.faceDetector, 'detect').mockResolvedValue([]);
  vi.spyOn(visual.signatureDetector, 'isAvailable').mockReturnValue(true);
  vi.spyOn(visual.signatureDetector, 'detectDetailed').mockResolvedValue({ seals: [], signatures: [] });
});

it('reads once more after a crash, and masks text, seals and signatures in pixels of the picture', async () => {
  recognizeImage.mockRejectedValueOnce(new Error('killed'));
  const at = (x: number) => ({ x, y: 500, width: 100, height: 100, confidence: 0.9 });
  vi.mocked(visual.signatureDetector.detectDetailed).mockResolvedValue({
    seals: [at(100)] as never,
    signatures: [at(104), at(400)],
    signaturesReview: [at(700)],
  });
  const { matches, pdfBuffer } = await run();
  expect(recognizeImage.mock.calls.map(([path, options]) => [existsSync(path), options?.charBoxes])).toEqual([
    [false, true],
    [false, false],
  ]);
  expect(matches).toMatchObject([
    { original: '13862745698' },
    { original: '印章', bbox: { x: 100, y: 500, width: 100 } },
    { original: '签名001', bbox: { x: 400 } },
    { original: '签名002', bbox: { x: 700 } },
  ]);
  const grey = await sharp(pdfBuffer).greyscale().raw().toBuffer();
  expect([110 * 960 + 200, 550 * 960 + 150, 550 * 960 + 750, 0].map((index) => grey[index])).toEqual([
    0, 0, 0, 255,
  ]);
});

it('finds what a payment app hides in part', async () => {
  const texts = [speltLine('储蓄卡(8842)', 0, 100), speltLine('138****4567', 0, 200)];
  recognizeImage.mockResolvedValue({ ...readLine(24), texts });
  expect((await run()).matches).toMatchObject([{ original: '(8842)' }, { original: '138****4567' }]);
});

it('masks the numbers of two cells that were read as one', async () => {
  const [phone, card] = [speltLine('13862745698', 0, 100), speltLine('110105194912310021', 230, 100)];
  const charBoxes = [phone, card].flatMap((line) => line.charBoxes ?? []);
  const texts = [{ ...plainLine(phone.text + card.text, 0, 100, 590), charBoxes }];
  recognizeImage.mockResolvedValue({ ...readLine(24), texts });
  expect((await run()).matches).toMatchObject([{ original: phone.text }, { original: card.text }]);
});

it.each([0, 90, 180, 270])(
  'reads a ruled table cell by cell, so that what wraps in narrow cells is whole: a photo turned by %i°',
  async (rotation) => {
    const { png, texts, turned } = await photographForm(rotation);
    recognizeImage.mockResolvedValue({ ...readLine(24), texts });
    const { matches, canonicalDocument } = await run({}, Buffer.from(png));
    expect(matches.map(({ original }) => original)).toEqual(['13862745698', '13973856709', '13584967810']);
    for (const [column, { bboxes }] of matches.entries()) {
      const x = 106 + 170 * column;
      const written = [
        { x, y: 190, width: 154, height: 20 },
        { x, y: 220, width: 88, height: 20 },
      ];
      expect(bboxes).toHaveLength(2);
      for (const [line, box] of written.entries()) {
        const rest = intersectionOf(bboxes![line], turned(box));
        expect(rest).toEqual(turned(box));
      }
    }
    // The copies write them into their cells.
    const columns = canonicalDocument?.units.map(
      ({ structure }) => structure?.pdf?.vectorTableCell?.colIndex,
    );
    expect(columns).toEqual([0, 1, 2, 0, 0, 1, 1, 2, 2]);
  },
);

it('never passes a check that failed for a clean picture', async () => {
  vi.mocked(visual.signatureDetector.detectDetailed).mockRejectedValue(new Error('broken'));
  expect(await run()).toMatchObject({ success: true, uncheckedVisualTypes: ['seal', 'signature'] });
  vi.mocked(visual.faceDetector.detect).mockRejectedValue(new Error('模型缺失'));
  expect(await run()).toMatchObject({ success: false, error: '人脸检测不可用，已停止识别：模型缺失' });
  recognizeImage.mockResolvedValue({ ...readLine(24), success: false, error: '内存不足' });
  expect(await run()).toMatchObject({ success: false, error: 'OCR识别失败: 内存不足' });
});

it('says that a blurred picture is not read', async () => {
  const texts = [{ ...speltLine('姓名张三身份证号码看不清楚', 0, 100), confidence: 0.4 }];
  recognizeImage.mockResolvedValue({ ...readLine(24), texts });
  const pdfOcrOutcome = { targetPageNumbers: [1], completedPageNumbers: [], failures: [{ pageNumber: 1 }] };
  expect(await run()).toMatchObject({ success: true, pdfOcrOutcome });
  recognizeImage.mockResolvedValue(readLine(24));
  expect(await run()).not.toHaveProperty('pdfOcrOutcome');
});

it('shows a finding without a box for review, but masks no picture with it', async () => {
  recognizeImage.mockResolvedValue(readLine(200));
  expect((await run({ mode: 'detect-only' })).matches).toMatchObject([{ meta: { anchorStatus: 'missing' } }]);
  expect(await run()).toMatchObject({ success: false, error: expect.stringContaining('未定位') });
});

it('shows what an engine has read of a long picture so far, each box once and in pixels of the source', async () => {
  recognizeImage.mockImplementation(async (_path, options) => {
    for (const currentPage of [1, 2]) options?.onProgress?.({ currentPage, texts: readLine(24).texts });
    return readLine(24);
  });
  const long = await sharp(picture).resize(1000, 5000).toBuffer();
  const onProgress = vi.fn<NonNullable<ImageOptions['onProgress']>>();
  const { matches } = await run({ mode: 'detect-only', onProgress }, long);
  const previews = onProgress.mock.calls.flatMap(([{ previewBBoxes = [] }]) => previewBBoxes);
  expect(previews).toMatchObject([{ id: 'progress-1-0', text: '13862745698', y: 110 }]);
  expect(matches).toMatchObject([{ bbox: { y: 110 } }]);
});

it('does not read again once it is cancelled', async () => {
  const controller = new AbortController();
  recognizeImage.mockImplementation(() => {
    controller.abort();
    return Promise.reject(new Error('killed'));
  });
  expect(await run({ cancelSignal: controller.signal })).toMatchObject({
    success: false,
    error: '任务已取消',
  });
  expect(recognizeImage).toHaveBeenCalledOnce();
});
