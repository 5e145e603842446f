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
  { size: [3000, 2000], orientation: 1, expected: { width: 2200, height: 1467, resized: true } },
  // Two monitors beside each other
  { size: [3840, 1080], orientation: 1, expected: { width: 3771, height: 1061 } },
  { size: [3000, 4000], orientation: 1, expected: { width: 1650, height: 2200 } },
  { size: [1600, 1200], orientation: 1, expected: { width: 1600, height: 1200, resized: false } },
  { size: [600, 400], orientation: 1, expected: { width: 1200, height: 800 } },
  { size: [80, 60], orientation: 6, expected: { width: 120, height: 160, scaleX: 0.5, scaleY: 0.5 } },
  { size: [1000, 5000], orientation: 1, expected: { width: 900, height: 4500 } },
  // Shrunk to the size of a page, the text of a screenshot would be seven pixels high.
  { size: [600, 3600], orientation: 1, expected: { width: 816, height: 4896 } },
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
  expect(await prepare(bitmap)).toMatchObject({ width: 8, height: 4 });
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
  const greys = await page.greyscale().raw().toBuffer();
  const seen = await sharp(path).extractChannel(0).raw().toBuffer();
  const { data, width } = (await decodeViews(readFileSync(path)))!;
  const rows = [15, 45, 75];
  // It is enlarged to twice its size.
  const inView = rows.map((row) => 2 * row * width + 30);
  expect(inView.map((at) => seen[at])).toEqual(rows.map((row) => greys[row * 30 + 15]));
  expect(inView.map((at) => data[3 * at])).toEqual([255, 20, 214]);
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
