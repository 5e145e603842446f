// The real models and the real reader, on drawn pages.
import { appendFileSync, copyFileSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { areaOf, intersectionArea } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import {
  barcode,
  type Draw,
  drawSheet,
  portrait,
  qrCode,
  seal,
  signature,
} from '#tests/helpers/visual-marks.ts';
import { FaceDetector } from './models/face-detector.ts';
import { SignatureSealDetector } from './models/signature-seal-detector.ts';
import { getQrReaderVersion, qrBoxOf } from './qr-code-detector.ts';
import { createVisualServices } from './visual-services.ts';

/**
 * One set of detectors serves the tests below, so the models aren't set up anew for each of them.
 */
const { faceDetector, signatureDetector, qrCodeDetector } = createVisualServices();

/**
 * The marks lie apart on the sheet of 1240 x 1754 pixels, so a box that covers one can't be taken
 * for another's.
 */
const SEAL = { x: 800, y: 1300, width: 250, height: 250 };
const SIGNATURE = { x: 200, y: 1400, width: 220, height: 80 };
const PHOTO = { x: 850, y: 150, width: 260, height: 280 };
/**
 * This is not drawn by itself. It lies within PHOTO, and is where the face of the portrait has to
 * be found.
 */
const FACE = { x: 930, y: 240, width: 100, height: 115 };
const CODE = { x: 150, y: 150, width: 200, height: 200 };

/**
 * Exactly one box must hold 85% of the mark, and it must be smaller than 2.5 times the mark. For
 * CODE, with 40,000 square pixels, that is 34,000 covered by a box of less than 100,000. The upper
 * bound keeps a box around the whole page from passing. Boxes elsewhere don't count here, so a
 * test that forbids them has to check the number itself.
 */
function expectCover(boxes: readonly Rect[], mark: Rect): void {
  const covering = boxes.filter((box) => intersectionArea(box, mark) >= 0.85 * areaOf(mark));
  expect(covering, JSON.stringify({ mark, boxes })).toHaveLength(1);
  expect(areaOf(covering[0])).toBeLessThan(2.5 * areaOf(mark));
}

test.each([
  { kind: 'a page', height: 1754, down: 0 },
  { kind: 'a long screenshot', height: 7000, down: 3100 },
])('each mark on $kind gets a box that covers it', async ({ height, down }) => {
  // Only the place changes, not the size: on the long page the seal starts at 1300 + 3100 = 4400,
  // so a detector has to find marks of the same size on a sheet four times as high.
  const moved = (box: Rect) => ({ ...box, y: box.y + down });
  const marks = [seal(moved(SEAL)), signature(moved(SIGNATURE)), portrait(moved(PHOTO)), qrCode(moved(CODE))];
  const page = await drawSheet(marks, { width: 1240, height });
  const { seals, signatures } = await signatureDetector.detectDetailed(page);
  expectCover(seals, moved(SEAL));
  expectCover(signatures, moved(SIGNATURE));
  expectCover(await faceDetector.detect(page), moved(FACE));
  expectCover(await qrCodeDetector.detect(page), moved(CODE));
});

// The expected box is FACE turned with its sheet. At 90 degrees clockwise the old bottom edge
// becomes the left one: x = 1754 - 240 - 115 = 1399, y = 930, and width and height change places.
// At 180 degrees the size stays, and both distances are measured from the opposite edges.
test.each([
  [90, { x: 1754 - FACE.y - FACE.height, y: FACE.x, width: FACE.height, height: FACE.width }],
  [180, { ...FACE, x: 1240 - FACE.x - FACE.width, y: 1754 - FACE.y - FACE.height }],
  [270, { x: FACE.y, y: 1240 - FACE.x - FACE.width, width: FACE.height, height: FACE.width }],
])('a face is found on a page that is turned by %i degrees, and nothing else', async (turn, face) => {
  const page = sharp(await drawSheet([portrait(PHOTO), seal(SEAL), signature(SIGNATURE), qrCode(CODE)]));
  const faces = await faceDetector.detect(await page.rotate(turn).toBuffer());
  // Needed beside expectCover, which would let a second face on the seal or the code pass.
  expect(faces).toHaveLength(1);
  expectCover(faces, face);
});

test.each([SIGNATURE, { x: 60, y: 1100, width: 620, height: 223 }])(
  'a signature of $width pixels is found on a sheet that holds nothing else, and a page number is none',
  async (place) => {
    const print: Draw = (context) => {
      context.font = '26px "Noto Serif CJK SC", "Noto Sans CJK SC", SimSun, serif';
      context.fillText('第 3 页', 580, 1650);
    };
    // The signature is drawn on a sheet of its own, and only its rectangle is cut out. Whatever
    // the drawing leaves outside that rectangle doesn't reach the sheet that is tested.
    const amongPrint = await drawSheet([signature(place)]);
    const { x: left, y: top, ...size } = place;
    const strokes = await sharp(amongPrint)
      .extract({ left, top, ...size })
      .png()
      .toBuffer();
    const alone = sharp(await drawSheet([print])).composite([{ input: strokes, left, top }]);
    const { signatures, seals } = await signatureDetector.detectDetailed(await alone.png().toBuffer());
    // One signature and no seal: the page number must count as neither.
    expect([signatures.length, seals.length]).toEqual([1, 0]);
    expectCover(signatures, place);
  },
);

test('an empty page has no marks', async () => {
  const page = await drawSheet([]);
  expect(await signatureDetector.detectDetailed(page)).toMatchObject({ seals: [], signatures: [] });
  expect(await faceDetector.detect(page)).toEqual([]);
  expect(await qrCodeDetector.detect(page)).toEqual([]);
});

test('a QR code is found in grey and on a transparent ground, and its content stays out of the finding', async () => {
  const size = { width: 500, height: 500 };
  const page = await drawSheet([qrCode(CODE)], size);
  // Dark modules become opaque and the light ground transparent. Laid over plain black, the code
  // then exists in the alpha channel alone, and a reader that dropped this channel would see a
  // black square.
  const alpha = await sharp(page).removeAlpha().negate().extractChannel(0).png().toBuffer();
  const black = sharp({ create: { ...size, channels: 3, background: '#000' } });
  for (const image of [sharp(page).toColourspace('b-w'), black.joinChannel(alpha)]) {
    const boxes = await qrCodeDetector.detect(await image.png().toBuffer());
    expectCover(boxes, CODE);
    // The 2 is the page number, which has to come back in the match.
    const matches = qrCodeDetector.toMatches(boxes, 2, 500, 500);
    expect(matches).toMatchObject([{ type: 'qr_code', pageNumber: 2, meta: { coordinateSpace: 'image' } }]);
    // Searching the match as JSON finds the word at whatever depth it might stand.
    expect(JSON.stringify(matches)).not.toContain('example');
  }
  expect(getQrReaderVersion()).toMatch(/^\d+\.\d+/);
});

// Format, width, height and, where there is a fourth value, the turn of the page in degrees.
test.each([
  ['Code39', 300, 40],
  ['Code39', 230, 40, 90], // a module is 1.2 pixels wide: nobody can read it
  ['Code128', 400, 90],
  ['EAN13', 150, 60],
  ['PDF417', 240, 80],
  ['DataMatrix', 90, 90],
  ['DataMatrix', 160, 160],
  ['DataMatrix', 700, 700],
  ['Aztec', 300, 300],
  ['QRCode', 34, 34],
] as const)(
  'a code of type %s, %i x %i pixels, is found whole',
  async (format, width, height, turn: number = 0) => {
    const place = { x: 300, y: 700, width, height };
    const sheet = await drawSheet([barcode(place, format), signature(SIGNATURE)]);
    const page = await sharp(sheet).rotate(turn).png().toBuffer();
    // Good for a turn of 90 degrees, the only one in the table: the code of 230 x 40 pixels moves
    // to x = 1754 - 700 - 40 = 1014, y = 300, and is 40 wide and 230 high.
    const seen = turn ? { x: 1754 - 700 - height, y: 300, width: height, height: width } : place;
    const boxes = await qrCodeDetector.detect(page);
    expect(boxes).toHaveLength(1);
    // Stricter than expectCover, since a strip of a code left open might still be read. For the
    // code of 34 x 34 pixels, more than 1121 of its 1156 square pixels must be covered, by a box
    // of less than 2081.
    expect(intersectionArea(boxes[0], seen)).toBeGreaterThan(0.97 * areaOf(seen));
    expect(areaOf(boxes[0])).toBeLessThan(1.8 * areaOf(seen));
  },
);

// The numbers are the height in pixels, the angle in degrees and the grey that black is lifted to.
test.each([
  ['turned by 10°', 60, 10, 0],
  ['turned by 80°', 60, 80, 0],
  ['pale', 60, 0, 190],
  ['16 pixels high', 16, 0, 0],
  ['16 pixels high and upright', 16, 90, 0],
])('a bar code that is %s is found at its whole height', async (_, height, angle, paleness) => {
  // Centred on the origin, because the canvas is moved to (600, 900) and turned there. The middle
  // of the code therefore stays at that point at each angle.
  const place = { x: -150, y: -height / 2, width: 300, height };
  const print: Draw = async (context) => {
    context.translate(600, 900);
    context.rotate((angle * Math.PI) / 180);
    await barcode(place, 'Code128')(context);
    // Keeps the lighter value of each channel: with 190 black bars turn grey while white paper
    // stays white, and with 0 nothing changes.
    context.globalCompositeOperation = 'lighten';
    context.fillStyle = `rgb(${paleness}, ${paleness}, ${paleness})`;
    context.fillRect(-200, -200, 400, 400);
  };
  const boxes = await qrCodeDetector.detect(await drawSheet([signature(SIGNATURE), print]));
  // The upright box around a turned rectangle. For a height of 60 at 10 degrees it is 0.985 * 300
  // + 0.174 * 60 = 306 wide and 0.174 * 300 + 0.985 * 60 = 111 high.
  const [across, down] = [Math.cos, Math.sin].map((of) => Math.abs(of((angle * Math.PI) / 180)));
  const size = { width: across * 300 + down * height, height: down * 300 + across * height };
  expectCover(boxes, { x: 600 - size.width / 2, y: 900 - size.height / 2, ...size });
  // The page as second rectangle leaves the area of the found box that lies on it. It must reach
  // 97% of the expected one, so a box that catches only part of the height of the bars fails.
  expect(intersectionArea(boxes[0], { x: 0, y: 0, width: 1240, height: 1754 })).toBeGreaterThan(
    0.97 * size.width * size.height,
  );
});

test('a small code of many modules is found in a blurred photo', async () => {
  // 28 characters and 14 times 15 more make 238, which forces many small modules into the code.
  const link = `https://example.com/licence?${'id=13812345678&'.repeat(14)}`;
  const size = { width: 1600, height: 2000 };
  const sheet = await drawSheet([qrCode({ x: 500, y: 600, width: 296, height: 296 }, link)], size);
  const aslant = await sharp(sheet).rotate(6, { background: '#fff' }).png().toBuffer();
  // The turned sheet is about 1800 pixels wide, so a width of 450 shrinks the code from 296 to
  // about 74 pixels before blur and JPEG take their part.
  const photo = await sharp(aslant).resize(450).blur(0.7).jpeg().toBuffer();
  expect(await qrCodeDetector.detect(photo)).toMatchObject([{ format: 'QRCode' }]);
});

test('a caller may want only some of the codes', async () => {
  const page = await drawSheet([
    qrCode(CODE),
    barcode({ x: 300, y: 700, width: 400, height: 90 }, 'Code128'),
  ]);
  expect(await qrCodeDetector.detect(page)).toHaveLength(2);
  // With room for one, the QR code is the one that is kept.
  expect(await qrCodeDetector.detect(page, { maxNumberOfSymbols: 1 })).toMatchObject([{ format: 'QRCode' }]);
});

/**
 * The line is 8 pixels wide and centred on x = 1160, so its inner edge is at 1156. The tests below
 * put their right edges there.
 */
const FRAME: Draw = (context) => {
  context.lineWidth = 8;
  context.strokeRect(80, 80, 1080, 1500);
};

test.each([60, 80, 100])(
  'a code of %i pixels is found where it touches the frame of its page',
  async (size) => {
    // Long enough, with 118 characters, that the modules are small even in the code of 100 pixels.
    const link = `https://example.com/licence?${'id=13812345678&'.repeat(6)}`;
    const place = { x: 1156 - size, y: 300, width: size, height: size };
    expectCover(await qrCodeDetector.detect(await drawSheet([FRAME, qrCode(place, link)])), place);
  },
);

test('a photo with a code in its corner is no code', async () => {
  const photo: Draw = (context) => {
    // A fixed start makes the same noise in each run, so the test can't pass or fail by chance.
    // The product stays below 2^53, where whole numbers are exact.
    let shade = 1;
    for (let x = 856; x < 1156; x += 6) {
      for (let y = 300; y < 600; y += 6) {
        shade = (48271 * shade) % 2147483647;
        context.fillStyle = `hsl(0, 0%, ${shade % 80}%)`;
        context.fillRect(x, y, 6, 6);
      }
    }
    context.fillStyle = '#fff';
    // Leaves a white rim of 5 pixels around the code of 80, which sets it off from the noise.
    context.fillRect(1060, 504, 90, 90);
  };
  const code = { x: 1065, y: 509, width: 80, height: 80 };
  expect(await qrCodeDetector.detect(await drawSheet([FRAME, photo, qrCode(code)]))).toHaveLength(1);
});

// The first stripes run from edge to edge of the sheet and count as none. The second keep 60
// pixels free on the left and 80 on the right, and count as one.
test.each([
  ['beside a sheet', 0, 1240, 0],
  ['in the margin', 60, 1100, 1],
])('stripes %s: codes end within the picture', async (_, x, width, count) => {
  const stripes = barcode({ x, y: 0, width, height: 90 }, 'Code128', '690123456789'.repeat(4));
  expect(await qrCodeDetector.detect(await drawSheet([stripes]))).toHaveLength(count);
});

test('text, tables and stripes are no codes', async () => {
  const lines: Draw = (context) => {
    for (let row = 0; row < 24; row++) {
      context.font = `900 ${14 + 2 * row}px "Noto Sans CJK SC", SimSun, sans-serif`;
      // The rows move apart as the letters grow. The last one stands at 60 + 23 * 23 * 1.6 + 20 *
      // 23 = 1366, above the table that starts at 1420.
      context.fillText('川圖國民事判決書1111 IIII 龘鑫囍專利證書', 60, 60 + row * row * 1.6 + 20 * row);
    }
    // A table of narrow columns, some wider than others, and a striped ground
    for (let x = 60, column = 0; x < 1100; x += column++ % 3 ? 14 : 22) context.fillRect(x, 1420, 3, 120);
    // Even bars of 4 pixels with gaps of 4, much like a bar code but without varying widths.
    for (let x = 60; x < 1100; x += 8) context.fillRect(x, 1600, 4, 60);
  };
  expect(await qrCodeDetector.detect(await drawSheet([lines, seal(SEAL), portrait(PHOTO)]))).toEqual([]);
});

test('the box of a QR code needs four corners and is rounded outwards', () => {
  const three = {
    topLeft: { x: 10.4, y: 20.6 },
    topRight: { x: 110.2, y: 21 },
    bottomLeft: { x: 11, y: 120.9 },
  };
  expect(qrBoxOf(three)).toBeUndefined();
  // The corners span 10.4 to 110.2 across. Rounded outwards that is 10 to 111, and with one more
  // pixel on each side 9 to 112, hence a width of 103.
  expect(qrBoxOf({ ...three, bottomRight: { x: 110, y: 120 } })).toMatchObject({
    x: 9,
    y: 19,
    width: 103,
    height: 103,
  });
});

// Each row breaks one thing and names a part of the message it must lead to. Reversing the bytes
// keeps the length, so only the checksum can notice it.
test.each<[string, (model: string, metadata: string) => void]>([
  ['期望 232589 bytes，实际 232590 bytes', (model) => appendFileSync(model, 'x')],
  ['SHA256 校验失败', (model) => writeFileSync(model, readFileSync(model).reverse())],
  ['人脸检测模型缺失', (model) => rmSync(model)],
  ['元数据不可读', (_model, metadata) => rmSync(metadata)],
  ['缺少有效的', (_model, metadata) => writeFileSync(metadata, '{}')],
])('a damaged face model is refused: %s', async (text, damage) => {
  const detector = new FaceDetector(join(await temporaryFolder(), 'face_yunet.onnx'));
  // Damage is done to copies in a temporary folder, as the other tests share the real files.
  copyFileSync(faceDetector.modelPath, detector.modelPath);
  copyFileSync(faceDetector.metadataPath, detector.metadataPath);
  // Proves that the copy is sound, so that the refusal below comes from the damage. The second
  // question also shows that the first answer isn't simply kept.
  expect(detector.isAvailable()).toBe(true);
  damage(detector.modelPath, detector.metadataPath);
  expect(detector.isAvailable()).toBe(false);
  // These bytes are no picture either, yet the error has to be the one about the model.
  await expect(detector.detect(Buffer.from('x'))).rejects.toMatchObject({
    code: 'FACE_MODEL_UNAVAILABLE',
    message: expect.stringContaining(text),
  });
});

test('what cannot be looked at does not pass for clean', async () => {
  const noImage = Buffer.from('no image');
  await expect(faceDetector.detect(noImage)).rejects.toThrow();
  await expect(qrCodeDetector.detect(noImage)).rejects.toThrow();
  // This detector doesn't reject. It answers with a flag, which a caller has to read before taking
  // empty lists for a page without marks.
  expect(await signatureDetector.detectDetailed(noImage)).toMatchObject({ modelDegraded: true });
  const broken = new SignatureSealDetector(join(await temporaryFolder(), 'model.onnx'));
  expect(broken.isAvailable()).toBe(false);
  writeFileSync(broken.modelPath, 'no model');
  // The page is sound and empty here, so only the unusable model can raise the flag.
  expect(await broken.detectDetailed(await drawSheet([]))).toMatchObject({ modelDegraded: true });
});
