import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, expect, test } from 'vitest';
import { readImageHeaderSize } from './image-header-size.ts';
import { prepareImageForOcr } from './image-preparation.ts';
import { decodeViews } from './red-glass.ts';
import { inStoredPixels } from './stored-pixels.ts';

const folder = mkdtempSync(join(tmpdir(), 'ocr-preparation-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const blank = (width: number, height: number, background = '#ffffff') =>
  sharp({ create: { width, height, channels: 4, background } });

async function prepare(bytes: Buffer) {
  const { width, height } = readImageHeaderSize(bytes)!;
  writeFileSync(join(folder, 'source'), bytes);
  return prepareImageForOcr(join(folder, 'source'), join(folder, 'prepared.png'), width, height);
}

test.each([
  { size: [3000, 600], orientation: 1, expected: { width: 2200, height: 440, resized: true } },
  { size: [600, 6000], orientation: 1, expected: { width: 600, height: 6000, resized: false } },
  { size: [80, 60], orientation: 6, expected: { width: 60, height: 80, scaleX: 1, scaleY: 1 } },
])('a photo of $size with orientation $orientation', async ({ size, orientation, expected }) => {
  const photo = blank(size[0], size[1]).withMetadata({ orientation }).jpeg({ progressive: true });
  expect(await prepare(await photo.toBuffer())).toMatchObject(expected);
});

test('transparency becomes white, and a top-down BMP is read', async () => {
  const { path } = await prepare(await blank(9, 9, '#00000000').png().toBuffer());
  expect((await sharp(path).raw().toBuffer())[0]).toBe(255);

  const bitmap = Buffer.alloc(54 + 4 * 2 * 3);
  bitmap.write('BM');
  for (const [at, value] of [
    [2, bitmap.length],
    [10, 54],
    [14, 40],
    [18, 4],
    [22, -2],
    [26, 0x180001],
  ]) {
    bitmap.writeInt32LE(value, at);
  }
  expect(await prepare(bitmap)).toMatchObject({ width: 4, height: 2 });
});

test('other programs see a page in greys, and ours also what lies under a seal', async () => {
  const [paper, print, seal] = [
    [255, 255, 255],
    [20, 20, 20],
    [214, 42, 48],
  ];
  const pixels = [paper, print, seal].flatMap((colour) => Array(900).fill(colour).flat());
  const page = sharp(Buffer.from(pixels), { raw: { width: 30, height: 90, channels: 3 } });
  const { path } = await prepare(await page.png().toBuffer());
  const seen = await sharp(path).raw().toBuffer();
  expect(seen).toEqual(
    await sharp(await page.greyscale().sharpen().png().toBuffer())
      .raw()
      .toBuffer(),
  );
  const { data } = (await decodeViews(readFileSync(path)))!;
  expect([15, 45, 75].map((row) => data[3 * (row * 30 + 15)])).toEqual([255, 20, 214]);
});

test.each([2, 3, 4, 5, 6, 7, 8])('a point goes back through EXIF orientation %i', async (orientation) => {
  const pixels = Buffer.alloc(5 * 3).fill(255, 1, 2);
  const stored = await sharp(pixels, { raw: { width: 5, height: 3, channels: 1 } })
    .withMetadata({ orientation })
    .png()
    .toBuffer();
  const { data, info } = await sharp(stored).rotate().greyscale().raw().toBuffer({ resolveWithObject: true });
  const at = data.findIndex((grey) => grey > 128);
  const [line] = await inStoredPixels(
    [{ bbox: [[(at % info.width) + 0.5, Math.floor(at / info.width) + 0.5]] }],
    stored,
  );
  expect(line.bbox).toEqual([[1.5, 0.5]]);
});
