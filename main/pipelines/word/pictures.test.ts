// From a picture in a Word file to the exported picture, which is read again.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findOcrModelFolder } from '#main/base/ocr-models.ts';
import { ocrMetaOf } from '#main/ocr/ocr-result.ts';
import { OcrRunner } from '#main/ocr/runner/ocr-runner.ts';
import { resolveOcrSetup } from '#main/ocr/runner/runner-setup.ts';
import { makeDocx, paragraph, picture, readDocx } from '#tests/helpers/documents/docx-fixtures.ts';
import { photographForm } from '#tests/helpers/documents/ruled-form.ts';
import { drawTextPicture } from '#tests/helpers/documents/text-pictures.ts';
import { runMaskingProgram } from '#tests/helpers/masking-program.ts';
import { recognizeDocxMediaImages } from './pictures.ts';

const folder = mkdtempSync(join(tmpdir(), 'docx-pictures-'));
const ocr = new OcrRunner(resolveOcrSetup(false), null);
beforeAll(() => ocr.startDaemon());
afterAll(async () => {
  await ocr.stopDaemon();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The name stands at the upper right and the other line at the lower left, so a mask put down
 * without regard to a turn or a scale would miss the one or hit the other.
 */
const { png } = drawTextPicture({ width: 2600, height: 500 }, [
  { text: '收款人是张三丰先生', x: 1500, y: 150, size: 80 },
  { text: '货款已经全部结清', x: 100, y: 400, size: 80 },
]);
/**
 * A quarter of the size is 650 × 125, just too high to count as a letterhead.
 */
const smallPicture = () => sharp(png).resize(650).png().toBuffer();
/**
 * About 96 pixels high and wider than that, so it falls under LETTERHEAD_HEIGHT and is prepared
 * the other way.
 */
const letterhead = () => sharp(png).resize(500).png().toBuffer();
/**
 * Four colours make a small file. Below 5000 bytes a picture is read only if its sides leave room
 * for text, as 650 × 125 do.
 */
const clippedLines = () => sharp(png).resize(650).png({ palette: true, colours: 4 }).toBuffer();
/**
 * The pixels are stored turned by 270 degrees, and orientation 6 asks the viewer for the 90 that
 * are left to a full turn.
 */
const sidewaysPhoto = () => sharp(png).rotate(270).withMetadata({ orientation: 6 }).jpeg().toBuffer();

test.each([
  { kind: 'a large PNG', name: 'image1.png', make: async () => png, withRecords: true },
  { kind: 'a small PNG', name: 'image1.png', make: smallPicture, withRecords: true },
  { kind: 'a PNG of few bytes', name: 'image1.png', make: clippedLines, withRecords: true },
  { kind: 'a letterhead', name: 'image1.png', make: letterhead, withRecords: true },
  { kind: 'a TIFF', name: 'image1.tiff', make: () => sharp(png).tiff().toBuffer(), withRecords: true },
  { kind: 'a photo that calls itself data', name: 'image1.bin', make: sidewaysPhoto, withRecords: true },
  { kind: 'a photo with an EXIF turn', name: 'image1.jpeg', make: sidewaysPhoto, withRecords: true },
  {
    kind: 'a photo that detection did not read',
    name: 'image1.jpeg',
    make: sidewaysPhoto,
    withRecords: false,
  },
])('the name is gone from $kind, and the other line is still there', async ({ name, make, withRecords }) => {
  const part = `word/media/${name}`;
  const docx = makeDocx({ body: [paragraph(picture(`media/${name}`))], parts: { [part]: await make() } });
  const reading = await recognizeDocxMediaImages(docx, { ocr });
  // The two lines are joined by a blank here; only `textInLines` keeps the line feed.
  expect(reading).toMatchObject({ text: '[图片OCR] 收款人是张三丰先生 货款已经全部结清', unreadCount: 0 });

  const [output, exported] = ['out.docx', 'out.png'].map((file) => join(folder, file));
  // Without records the request says nothing about where the name lies in the picture, and it has
  // to go all the same.
  const request = {
    document: docx,
    entities: [{ text: '张三丰', type: 'name_cn' }],
    pictures: withRecords ? reading.ocrImageInfos : [],
  };
  const { stdout } = runMaskingProgram(request, output, '--model-dir', findOcrModelFolder()!);
  expect(JSON.parse(stdout)).toMatchObject({ success: true });
  // Whatever its format, the part is written as out.png. Each case overwrites the files of the one
  // before, so the cases can't run side by side.
  writeFileSync(exported, readDocx(readFileSync(output)).bytes(part)!);
  const text = (await ocr.recognizeImage(exported)).texts.map((line) => line.text).join(' ');
  // A character class, not the whole name: a single 张 left over fails the test too.
  expect(text).not.toMatch(/[张三丰]/);
  // Blacking out the whole picture would pass the check above, but not this one.
  expect(text).toContain('货款已经全部结清');
});

test('a photo that is too blurred to read counts as unclear, however few bytes it takes', async () => {
  const rows = ['姓名：孙红雷', '住址：柳州市鱼峰区银杏路', '联系电话：13877214590', '单位：柳州清泉食品厂'];
  const lines = rows.map((text, row) => ({ text, x: 30, y: 80 + row * 110, size: 48 }));
  const paper = drawTextPicture({ width: 800, height: 500 }, lines).png;
  // From 800 to 144 pixels the letters shrink from 48 to fewer than 9, before the blur.
  const photo = await sharp(paper).resize(144).blur(0.8).jpeg({ quality: 50 }).toBuffer();
  const parts = { 'word/media/image1.jpg': photo };
  const docx = makeDocx({ body: [paragraph(picture('media/image1.jpg'))], parts });
  // Guards the premise: with more bytes the picture would be taken for its size in bytes, and not
  // because 144 × 90 has room for text.
  expect(photo.length).toBeLessThan(5000);
  // The list is empty and not undefined, because the picture was read, only too poorly to be named
  // in it.
  expect(await recognizeDocxMediaImages(docx, { ocr })).toMatchObject({ unclearCount: 1, readPaths: [] });
});

test('a form on its side is read upright and cell by cell, and its lines stay where they are', async () => {
  const { png, texts } = await photographForm(90);
  // Stands in for the engine and gives the lines of the form as they lie in the sideways photo, so
  // the result doesn't hang on a model.
  const recognizeImage = async () => ({ success: true, image_path: '', texts, meta: ocrMetaOf(texts) });
  const parts = { 'word/media/image1.png': await sharp(png).png({ compressionLevel: 0 }).toBuffer() };
  const docx = makeDocx({ body: [paragraph(picture('media/image1.png'))], parts });
  const { text, textInLines, ocrImageInfos } = await recognizeDocxMediaImages(docx, {
    ocr: { recognizeImage },
  });
  expect(text).toBe('[图片OCR] 本人电话 家属电话 单位电话 13862745698 13973856709 13584967810');
  // Same length as `text`, so an offset into one holds for the other.
  expect(textInLines).toBe('[图片OCR] 本人电话 家属电话 单位电话\n13862745698 13973856709 13584967810');
  const [{ lines }] = ocrImageInfos;
  // The recogniser's own lines stay in their order and uncut: 1386274 and 5698 are still two here,
  // though the text above joins them to 13862745698.
  expect(lines.map((line) => line.text).slice(3, 5)).toEqual(['1386274', '5698']);
  // Boxes are scaled and turned on the way and must come back to the stored pixels exactly. The
  // confidence is dropped, hence the three fields.
  expect(lines[3]).toEqual({ text: texts[3].text, bbox: texts[3].bbox, charBoxes: texts[3].charBoxes });
});
