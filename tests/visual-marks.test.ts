// Faces and QR codes on their way through the application. What is exported is searched again.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DetectOnlyResult } from '#bridge/contract/detection.ts';
import type { ApplySuccess } from '#bridge/contract/export.ts';
import { createVisualServices } from '#main/visual/visual-services.ts';
import { startTestApp, type TestApp } from './app.ts';
import { makeDocx, paragraph, picture, readDocx } from './helpers/documents/docx-fixtures.ts';
import { registerFile } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { drawSheet, portrait, qrCode } from './helpers/visual-marks.ts';

/**
 * The code takes up 60 to 260 across and the face 400 to 660, so they don't overlap on a sheet 720
 * wide and each can be found by itself.
 */
const PHOTO = portrait({ x: 400, y: 60, width: 260, height: 280 });
const CODE = qrCode({ x: 60, y: 100, width: 200, height: 200 });

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp();
});
afterAll(() => app?.stop());

/**
 * Registers the file first, since the page passes on a reference and not a path. The reference is
 * returned as well because the export needs it together with the matches.
 */
async function detect(file: string, enabledRules: string[]) {
  const sourceRef = await registerFile(app.page, file);
  const detection = await app.page.evaluate(
    (request) => window.pelno!.desensitization.detectOnly(request) as Promise<DetectOnlyResult>,
    { sourceRef, enabledRules, recognizeDocxImages: true },
  );
  return { sourceRef, detection };
}

test('a face and a QR code in a Word picture are masked, also in a photo that is stored lying', async () => {
  const folder = await temporaryFolder();
  const part = 'word/media/image1.jpeg';
  const upright = await drawSheet([PHOTO, CODE], { width: 720, height: 400 });
  // Turned by 270°, the sheet is stored 400 wide and 720 high. Orientation 6 tells a viewer to
  // turn it 90° clockwise, and 270 + 90 makes a full circle: it is seen upright. Masks placed
  // without regard to this would miss both marks.
  const photo = await sharp(upright).rotate(270).withMetadata({ orientation: 6 }).jpeg().toBuffer();
  const file = join(folder, '证据.docx');
  writeFileSync(
    file,
    makeDocx({ body: ['见下图。', paragraph(picture('media/image1.jpeg'))], parts: { [part]: photo } }),
  );
  const { sourceRef, detection } = await detect(file, ['visual_face', 'visual_qr_code']);
  const { matches } = detection;
  // Both must be found before the export, or the empty results at the end would say nothing about
  // the masking.
  expect(matches.map(({ type }) => type)).toEqual(['face', 'qr_code']);

  const request = { requestId: 'marks', sourceRef, matches, outputDir: folder };
  const answer = await app.page.evaluate((each) => window.pelno!.desensitization.apply(each), request);
  expect(answer).toMatchObject({ success: true });
  const stored = readDocx(readFileSync((answer as ApplySuccess).outputPath)).bytes(part)!;
  // An explicit angle turns the stored pixels themselves, so the detectors get the sheet upright.
  // On a lying picture they might find nothing even if nothing had been masked.
  const masked = await sharp(stored).rotate(90).png().toBuffer();
  // The detectors run here in the test's own process and judge the exported pixels, not what the
  // application reports about them.
  const { faceDetector, qrCodeDetector } = createVisualServices();
  expect(await faceDetector.detect(masked)).toEqual([]);
  expect(await qrCodeDetector.detect(masked)).toEqual([]);
});

test('a QR code in a GIF is found too', async () => {
  // The sheet is 320 by 400, and the code ends at 260 and 300, so it keeps a margin on all sides.
  const gif = await sharp(await drawSheet([CODE], { width: 320, height: 400 }))
    .gif()
    .toBuffer();
  const file = join(await temporaryFolder(), '收款码.docx');
  const body = ['见下图。', paragraph(picture('media/image1.gif'))];
  writeFileSync(file, makeDocx({ body, parts: { 'word/media/image1.gif': gif } }));
  expect((await detect(file, ['visual_qr_code'])).detection).toMatchObject({
    matches: [{ type: 'qr_code' }],
  });
});

test('the page can ask about the visual checks of a document', async () => {
  const answer = await app.page.evaluate(() =>
    window.pelno!.desensitization.visualCheckMatrixGet({ docId: 'vc_unknown' }),
  );
  // An unknown document is no error: the call succeeds and says through `found` that there is
  // nothing to show.
  expect(answer).toEqual({ success: true, found: false, active: false, matrix: null });
});
