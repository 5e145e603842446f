/*
 * Runs redactEmbeddedImages on small Word packages and checks by the shade of single pixels what
 * was covered: 0 is black, 255 untouched white. Most tests go through redact, which puts one
 * picture into a package, hands over lines known beforehand, a prepared recognition result or
 * neither, and returns pixels, statistics and report. Recognition is always a stub, so the tests
 * settle which lines are chosen and how failures are counted, not how well text is read.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { failedOcrResult, type OcrImageResult, type OcrLine, ocrMetaOf } from '#main/ocr/ocr-result.ts';
import { makeDocx, PICTURE, paragraph, picture } from '#tests/helpers/documents/docx-fixtures.ts';
import { newStats } from '../masking-stats.ts';
import { openPackage } from '../package/package-parts.ts';
import { type ImageLine, redactEmbeddedImages } from './embedded-images.ts';
import { PictureOcr } from './picture-ocr.ts';

const NAME = 'word/media/image1.png';
const FIRM = { text: '北京市某某律师事务所', type: 'org' };

/**
 * The directory has to exist for an engine to be offered, but the files hold a single letter,
 * since the stub takes the place of the real engine.
 */
let models: string;
beforeAll(() => {
  models = mkdtempSync(join(tmpdir(), 'ocr-models-'));
  for (const file of ['det.onnx', 'rec.onnx', 'cls.onnx', 'charset.txt'])
    writeFileSync(join(models, file), 'x');
});
afterAll(() => rmSync(models, { recursive: true, force: true }));

/**
 * Leaving out lines and passing an empty list are different cases: without a record the picture
 * goes to recognition, with an empty one it is covered whole.
 */
interface Setting {
  data?: Buffer;
  lines?: readonly ImageLine[];
  /** What the recognition answers; without it there is no engine. */
  recognized?: OcrImageResult;
  allowOcrFallbackSkip?: boolean;
}

async function redact({ data = PICTURE, lines, recognized, allowOcrFallbackSkip = false }: Setting) {
  const parts = openPackage(
    makeDocx({ body: [paragraph(picture('media/image1.png'))], parts: { [NAME]: data } }),
  );
  const stats = newStats(1);
  // Without a prepared result no model directory is passed either, and that is what makes the
  // engine unavailable.
  const ocr = new PictureOcr(recognized && models, async () => async () => ({
    recognizeImage: async () => recognized!,
  }));
  const report = await redactEmbeddedImages(parts, [FIRM], stats, {
    imageRecords: new Map(lines && [[NAME, lines]]),
    ocr,
    allowOcrFallbackSkip,
  });
  const masked = parts.get(NAME)!.data;
  const { data: pixels, info } = await sharp(masked).greyscale().raw().toBuffer({ resolveWithObject: true });
  // A picture with transparency has a second channel after the shade, so the index steps by the
  // number of channels.
  const shadeAt = (x: number, y: number): number => pixels[(y * info.width + x) * info.channels];
  return { isChanged: !masked.equals(data), shadeAt, pixels, stats, report };
}

/**
 * Four points, as recognition gives them; a list with fewer has no box and would cover nothing.
 */
const corners = (x: number, y: number, width: number, height: number): [number, number][] => [
  [x, y],
  [x + width, y],
  [x + width, y + height],
  [x, y + height],
];

test('a circle drawn by the user is covered, with its token in it, also without any recognition', async () => {
  const circle = { x: 20, y: 40, width: 160, height: 60 };
  const lines = [{ bbox: circle, shape: 'circle', pseudonym: '【姓名001】', source: 'manual_input' }];
  const { shadeAt, pixels, stats, report } = await redact({ lines });
  // The box spans 20 to 180 across and 40 to 100 down. The first point lies just inside the top of
  // the circle, the second in a corner of the box that the circle leaves free, the third below it.
  expect([shadeAt(100, 43), shadeAt(22, 42), shadeAt(100, 150)]).toEqual([0, 255, 255]);
  const inside = pixels.subarray(60 * 200, 80 * 200);
  expect(inside.filter((shade) => shade > 200).length, 'white writing').toBeGreaterThan(60);
  // A picture with nothing but marks of the user counts as unexamined when there is no engine, but
  // not as failed. That is why this call returns a report instead of throwing.
  expect(stats).toMatchObject({ images_processed: 1, image_redactions: 1, images_unexamined: 1 });
  expect(report).toMatchObject({ failedImages: 0 });
});

test('a picture on which only a face was marked is still searched for names', async () => {
  const texts: OcrLine[] = [{ text: FIRM.text, confidence: 0.9, bbox: corners(0, 0, 100, 20) }];
  // All known lines come from the user and there is a name to look for, so recognition runs as
  // well. One line from the detection would be enough to skip it.
  const lines = [{ bbox: { x: 20, y: 60, width: 40, height: 40 }, source: 'manual_input' }];
  const { shadeAt } = await redact({
    lines,
    recognized: { success: true, image_path: NAME, texts, meta: ocrMetaOf(texts) },
  });
  expect([shadeAt(50, 10), shadeAt(40, 80), shadeAt(150, 150)]).toEqual([0, 0, 255]);
});

test('known lines are covered while their text is still to be masked; a picture without lines whole', async () => {
  // Neither line comes from the user, so only a hit in its text gets it covered.
  const lines = [
    { text: '北京市某某律师事务所', bbox: corners(0, 0, 100, 20) },
    { text: '查无此人', bbox: corners(0, 100, 100, 20) },
  ];
  const some = await redact({ lines });
  expect([some.shadeAt(50, 10), some.shadeAt(50, 110)]).toEqual([0, 255]);
  const whole = await redact({ lines: [] });
  expect(whole.pixels.every((shade) => shade === 0)).toBe(true);
});

test.each([
  ['北京市某某律', '师事务所', '北京市'],
  ['本案由王某委托北京市某某律', '师事务所指派本所律师出庭', '北京市'],
])('a name that is broken over two recognised lines is covered on both: %s', async (...lines) => {
  const texts: OcrLine[] = lines.map((text, index) => ({
    text,
    confidence: 0.9,
    bbox: corners(10, 50 * index, 100, 20),
  }));
  const { shadeAt, stats } = await redact({
    recognized: { success: true, image_path: NAME, texts, meta: ocrMetaOf(texts) },
  });
  expect([10, 60, 110].map((y) => shadeAt(50, y))).toEqual([0, 0, 255]);
  expect(stats.image_redactions).toBe(2);
});

test('a picture that nobody could look at is reported, and without an engine nothing is written', async () => {
  // The engine is there but fails on this picture, so the failure is counted and the report
  // returned. The run is stopped only when the engine itself is missing and a picture needed it.
  const failed = await redact({ recognized: failedOcrResult(NAME, 'unreadable') });
  expect(failed).toMatchObject({ isChanged: false, report: { unavailable: false, failedImages: 1 } });
  const report = { unavailable: true, failedImages: 1, reason: 'OFFLINE_MODEL_DIR_MISSING' };
  await expect(redact({})).rejects.toMatchObject({ name: 'DocxImageOcrUnavailableError', report });
  // The switch changes nothing in the report, only that it is returned and not thrown.
  expect((await redact({ allowOcrFallbackSkip: true })).report).toEqual(report);
});

test('a picture that is small both ways never stops the run; it is read enlarged, or counts as unchecked', async () => {
  // The noise matters: a small picture of one colour is passed over before any recognition.
  const sized = (width: number, height: number) =>
    sharp({
      create: {
        width,
        height,
        channels: 3,
        background: 'white',
        noise: { type: 'gaussian', mean: 200, sigma: 9 },
      },
    })
      .png()
      .toBuffer();
  const small = await sized(90, 40);
  // 90 by 40 is below 100 by 50 both ways. Without an engine it is listed for the user to see, but
  // not counted as failed.
  expect((await redact({ data: small })).stats).toMatchObject({ images_shown: [{ path: NAME }] });
  // Such a picture is read at four times its size, so this box of 200 by 80 covers 50 by 20 in the
  // original: 45, 15 is inside and 80, 30 outside.
  const line = (text: string): OcrLine[] => [{ text, confidence: 0.9, bbox: corners(0, 0, 200, 80) }];
  const readAs = (texts: OcrLine[]) =>
    redact({ data: small, recognized: { success: true, image_path: NAME, texts, meta: ocrMetaOf(texts) } });
  const signed = await readAs(line(FIRM.text));
  expect([signed.shadeAt(45, 15), signed.shadeAt(80, 30) > 0]).toEqual([0, true]);
  // Recognition that finds no text settles the matter, and the picture isn't listed.
  expect((await readAs([])).stats.images_shown).toBeUndefined();
  const dot = await sharp({ create: { width: 90, height: 40, channels: 3, background: 'red' } })
    .png()
    .toBuffer();
  expect((await redact({ data: dot })).stats.images_shown).toBeUndefined();
  // With a height of 60 it is no longer small both ways, so the missing engine stops the run.
  await expect(redact({ data: await sized(90, 60) })).rejects.toMatchObject({ report: { failedImages: 1 } });
});

test('a region drawn on a tiny picture is covered too', async () => {
  const data = await sharp(PICTURE).resize(60, 30).png().toBuffer();
  // A picture with known lines skips the branch for small ones, and its boxes are taken in its own
  // pixels, not enlarged.
  const lines = [{ bbox: { x: 0, y: 0, width: 30, height: 30 }, source: 'manual_input' }];
  const { shadeAt } = await redact({ data, lines });
  expect([shadeAt(10, 10), shadeAt(50, 10)]).toEqual([0, 255]);
});

test('of a scan with several pages only the one that is shown goes out', async () => {
  const page = (background: string) =>
    ({ create: { width: 200, height: 200, channels: 3, background } }) as const;
  const pages = await Promise.all(['white', 'red'].map((colour) => sharp(page(colour)).png().toBuffer()));
  const data = await sharp(pages, { join: { animated: true } })
    .gif()
    .toBuffer();
  const nothing: OcrImageResult = { success: true, image_path: NAME, texts: [], meta: ocrMetaOf([]) };
  const { pixels, isChanged } = await redact({ data, recognized: nothing });
  // Nothing was recognised and nothing covered; the file is written anew solely because it has a
  // second page.
  expect([isChanged, pixels.every((shade) => shade === 255)]).toEqual([true, true]);
});

test('what a picture keeps under its transparent pixels goes', async () => {
  // Both halves are fully transparent but keep different shades, 90 and 200. Once the picture is
  // written anew they must be equal.
  const clear = (shade: number) => ({ r: shade, g: shade, b: shade, alpha: 0 });
  const half = { create: { width: 100, height: 200, channels: 4, background: clear(90) } } as const;
  const data = await sharp(half)
    .extend({ right: 100, background: clear(200) })
    .png()
    .toBuffer();
  const nothing: OcrImageResult = { success: true, image_path: NAME, texts: [], meta: ocrMetaOf([]) };
  const { shadeAt, isChanged } = await redact({ data, recognized: nothing });
  expect([isChanged, shadeAt(150, 50) - shadeAt(50, 50)]).toEqual([true, 0]);
});

test('a picture made of drawing commands counts as unchecked, however small it is', async () => {
  const parts = openPackage(
    makeDocx({
      body: [paragraph(picture('media/image1.wmf'))],
      parts: { 'word/media/image1.wmf': Buffer.from('010009000003000000000000', 'hex') },
    }),
  );
  const stats = newStats(1);
  const ocr = new PictureOcr(undefined, async () => async () => ({ recognizeImage: async () => null! }));
  await redactEmbeddedImages(parts, [FIRM], stats, {
    imageRecords: new Map(),
    ocr,
    allowOcrFallbackSkip: false,
  });
  expect(stats.images_unexamined).toBe(1);
});

test('what was drawn on a picture covers its other form, in every story, and no equal picture elsewhere', async () => {
  // The same picture is stored twice, for newer programs and as a fallback for older ones. A mark
  // on one form has to reach the other.
  const inTwoForms = (number: number) =>
    `<w:r><mc:AlternateContent><mc:Choice Requires="wpg">${picture(`media/new${number}.png`)}</mc:Choice><mc:Fallback>` +
    `<w:pict><v:shape><v:imagedata r:id="image:media/old${number}.png"/></v:shape></w:pict></mc:Fallback></mc:AlternateContent></w:r>`;
  // The third pair differs in content, so the mark on old3 must not pass to new3.
  const other = await sharp(PICTURE).negate().png().toBuffer();
  const pictures = { new1: PICTURE, old1: PICTURE, new2: PICTURE, old2: PICTURE, new3: PICTURE, old3: other };
  const parts = openPackage(
    makeDocx({
      body: [paragraph(inTwoForms(1), picture('media/elsewhere.png'), inTwoForms(3))],
      headers: { default: [paragraph(inTwoForms(2))] },
      parts: Object.fromEntries(
        Object.entries({ ...pictures, elsewhere: PICTURE }).map(([name, data]) => [
          `word/media/${name}.png`,
          data,
        ]),
      ),
    }),
  );
  const before = new Map([...parts.values()].map(({ name, data }) => [name, data]));
  const lines = [{ bbox: { x: 20, y: 60, width: 40, height: 40 }, source: 'manual_input' }];
  // Without entities the engine is never asked and pictures without a record stay untouched, so a
  // changed file can only come from a mark. The marks sit on a fallback in the body and on a newer
  // form in the header, which tries both directions.
  await redactEmbeddedImages(parts, [], newStats(0), {
    imageRecords: new Map(['old1', 'new2', 'old3'].map((name) => [`word/media/${name}.png`, lines])),
    ocr: new PictureOcr(undefined, async () => async () => ({}) as never),
    allowOcrFallbackSkip: false,
  });
  const changed = [...parts.values()].filter(({ name, data }) => !data.equals(before.get(name)!));
  expect(changed.map(({ name }) => /\w+(?=\.png)/.exec(name)?.[0]).sort()).toEqual([
    ...['new1', 'new2', 'old1', 'old2', 'old3'],
  ]);
});
