// Pictures on their way through the application. What is exported is read again, by OCR and by the QR reader.
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { loadImage } from '@napi-rs/canvas';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DetectOnlyResult } from '#bridge/contract/detection.ts';
import type { ApplySuccess, DesensitizationApplyRequest } from '#bridge/contract/export.ts';
import { OcrRunner } from '#main/ocr/runner/ocr-runner.ts';
import { resolveOcrSetup } from '#main/ocr/runner/runner-setup.ts';
import { assignPseudonyms } from '#main/service/export/writers/pseudonyms.ts';
import { QrCodeDetector } from '#main/visual/qr-code-detector.ts';
import { buildReviewedPseudonymPlan } from '#shared/entities/reviewed-plan.ts';
import { startTestApp, type TestApp } from './app.ts';
import { drawTextPicture } from './helpers/documents/text-pictures.ts';
import { recordEvents, registerFile } from './helpers/page-calls.ts';
import { drawSheet, qrCode } from './helpers/visual-marks.ts';

const NAME = '覃玉梅';
const PHONE = '13862745698';
const HARMLESS = '货款已经全部结清';
const CAMERA = 'SecretCamera';
const ALL_MARKS = ['visual_face', 'visual_seal', 'visual_qr_code', 'signature'];

let app: TestApp;
let folder: string;
/**
 * The app's temporary folder, which the last test searches for copies left behind.
 */
let temp: string;
let eventsOf: Awaited<ReturnType<typeof recordEvents>>;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavrin-picture-road-'));
  temp = join(folder, 'temp');
  mkdirSync(temp);
  app = await startTestApp({ env: { TMPDIR: temp, TEMP: temp } });
  eventsOf = await recordEvents(app.page);
  await app.page.evaluate(() => window.pelno!.auth.setPassword('图片-password-1'));
});

afterAll(async () => {
  await app?.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

/**
 * The file name is also the request id, by which eventsOf finds the run. The bytes are written as
 * given, so name and format may disagree.
 */
async function detect(name: string, bytes: Uint8Array) {
  writeFileSync(join(folder, name), bytes);
  const sourceRef = await registerFile(app.page, join(folder, name));
  const found = await app.page.evaluate(
    (request) => window.pelno!.desensitization.detectOnly(request) as Promise<DetectOnlyResult>,
    { requestId: name, sourceRef, enabledRules: ALL_MARKS },
  );
  return { sourceRef, found };
}

async function exportAndRead(request: DesensitizationApplyRequest) {
  const answer = await app.page.evaluate((given) => window.pelno!.desensitization.apply(given), request);
  expect(answer).toMatchObject({ success: true });
  const { outputPath } = answer as ApplySuccess;
  const { texts } = await new OcrRunner(resolveOcrSetup(false), null).recognizeImage(outputPath);
  return { bytes: readFileSync(outputPath), text: texts.map(({ text }) => text).join('') };
}

function expectMasked(text: string): void {
  // One character of the name or one digit from 2 to 9 is enough to fail. 0 and 1 pass because
  // pseudonyms such as 姓名001 contain them; a phone number left open is still caught by its other
  // digits. Harmless texts must avoid all these characters.
  expect(text).not.toMatch(new RegExp(`[${NAME}2-9]`));
  for (const neighbour of [HARMLESS, '收款人', '联系电话']) expect(text).toContain(neighbour);
}

test('a photo that lies on its side leaves upright and masked, with nothing of its EXIF', async () => {
  // The name stands whole in the first line and is split between the last two, so it has to be
  // found twice.
  const lines = [`收款人：${NAME}`, `联系电话：${PHONE}`, `${HARMLESS}，特此通知收款人覃玉`, '梅本人核对。'];
  const { png } = drawTextPicture(
    { width: 1000, height: 2100 },
    lines.map((text, index) => ({ text, x: 60, y: 200 + 64 * index, size: 44 })),
  );
  // Stored as 2100 by 1000: turned by 270 degrees, with orientation 6 asking for the missing 90.
  const photo = sharp(png)
    .rotate(270)
    .withMetadata({ orientation: 6 })
    .withExifMerge({ IFD0: { Make: CAMERA } });
  const { sourceRef, found } = await detect('照片.jpg', await photo.jpeg().toBuffer());
  // In sorted order the digits come before the Chinese characters.
  expect(found.matches.map(({ original }) => original).sort()).toEqual([PHONE, NAME, NAME]);
  expect(found.uncheckedVisualTypes).toBeUndefined();

  const { bytes, text } = await exportAndRead({ sourceRef, matches: found.matches, outputDir: folder });
  expectMasked(text);
  expect(await sharp(bytes).metadata()).toMatchObject({ format: 'jpeg', width: 1000, height: 2100 });
  // Searched in the raw bytes, so neither the camera's name nor the mark that opens an EXIF block
  // may be left anywhere in the file.
  expect(bytes.includes(CAMERA) || bytes.includes('Exif')).toBe(false);
});

test('a long screenshot leaves with pseudonyms and without its QR code', async () => {
  // High enough to be worked through in three parts, as the progress message shows. The texts and
  // the code are spread over the height, so the findings would reveal a part that was skipped.
  const size = { width: 1080, height: 6000 };
  const { png } = drawTextPicture(size, [
    { text: `收款人：${NAME}`, x: 60, y: 300, size: 56 },
    { text: HARMLESS, x: 60, y: 2950, size: 56 },
    { text: `联系电话：${PHONE}`, x: 60, y: 5700, size: 56 },
  ]);
  const writing = await loadImage(png);
  const code = qrCode({ x: 300, y: 4000, width: 330, height: 330 });
  const screenshot = await drawSheet([(context) => context.drawImage(writing, 0, 0), code], size);
  // A PNG under another name, as chat programs save them.
  const { sourceRef, found } = await detect('截图.jpg', screenshot);
  // The order counts: text findings come before marks, so the code at y = 4000 follows the phone
  // number at 5700.
  expect(found.matches.map(({ original }) => original)).toEqual([NAME, PHONE, '二维码']);
  const { progress } = await eventsOf('截图.jpg');
  expect(progress.map(({ message }) => message)).toContain('正在处理长图 1/3 部分');

  // The round trip through JSON leaves plain data. The plan is built from the same matches that
  // are sent, so the two agree on the pseudonyms.
  const matches = JSON.parse(JSON.stringify(assignPseudonyms(found.matches)));
  const { bytes, text } = await exportAndRead({
    sourceRef,
    matches,
    outputPath: join(folder, '截图_假名.png'),
    maskStyle: 'white',
    reviewedPseudonymPlan: buildReviewedPseudonymPlan(matches),
  });
  expectMasked(text);
  expect(text).toContain('姓名001');
  expect(await new QrCodeDetector().detect(bytes)).toEqual([]);
  expect(await sharp(bytes).metadata()).toMatchObject({ format: 'png', ...size });
});

test('bad files end in a text for the user, the next picture works, and no copy stays behind', async () => {
  const code = await drawSheet([qrCode({ x: 50, y: 50, width: 200, height: 200 })], {
    width: 300,
    height: 300,
  });
  const huge = Buffer.from(code);
  // A PNG has its width at byte 16 and its height at byte 20, after the 8-byte signature and the
  // length and type of the first chunk. The small file now claims 40,000 by 40,000, or 1.6 billion
  // pixels, and has to be refused with an answer instead of a crash.
  for (const at of [16, 20]) huge.writeUInt32BE(40_000, at);
  expect((await detect('巨图.png', huge)).found).toMatchObject({
    success: false,
    error: expect.stringContaining('图片过大'),
  });
  expect((await detect('坏图.png', Buffer.from('no picture'))).found.error).toContain('无法读取图片');
  // Other programs show what there is of it.
  expect((await detect('半张.png', code.subarray(0, code.length / 2))).found.success).toBe(true);
  const turned = await sharp(code).withMetadata({ orientation: 6 }).webp().toBuffer();
  expect((await detect('网图.jpg', turned)).found.error).toContain('WebP');
  // A picture without any text still has its marks.
  expect((await detect('码.png', code)).found.matches).toMatchObject([{ type: 'qr_code' }]);
  // Checked at the end, so that refused and broken files are covered as well as those that were
  // read.
  const copies = readdirSync(temp, { recursive: true, encoding: 'utf8' }).filter((name) =>
    name.endsWith('.png'),
  );
  expect(copies).toEqual([]);
});
