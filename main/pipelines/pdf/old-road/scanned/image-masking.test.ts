import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import type { PixelRect } from '#shared/geometry/boxes.ts';
import { applyMasksToImage, exportDebugOverlay, type MaskRegion, mergeMaskRegions } from './image-masking.ts';

const region = (left: number, top: number, width: number, height: number, type?: string): MaskRegion => ({
  left,
  top,
  width,
  height,
  ...(type && { type }),
});

const white = (channels: 3 | 4 = 3) =>
  sharp({ create: { width: 8, height: 4, channels, background: 'white' } });

/** One line of text for each row of pixels, "#" for a black one. */
async function darkPixels(image: Uint8Array): Promise<string[]> {
  const { data, info } = await sharp(image).greyscale().raw().toBuffer({ resolveWithObject: true });
  const signs = Array.from({ length: info.width * info.height }, (_, pixel) =>
    data[pixel * info.channels] === 0 ? '#' : '.',
  ).join('');
  return signs.match(new RegExp(`.{${info.width}}`, 'g'))!;
}

test('masks cover every pixel that they touch and leave nothing to see through', async () => {
  const regions = [region(1.6, 1.2, 1.6, 1), region(-2, 3, 3, 0.2), region(7, -1, 5, 2), region(5, 2, 0, 0)];
  const expected = ['.......#', '.###....', '.###.#..', '#.......'];
  const images = [
    white().png(),
    white(4).png(),
    white().toColourspace('b-w').png(),
    white().toColourspace('rgb16').png(),
    white().jpeg(),
  ];
  for (const image of images) {
    expect(await darkPixels(await applyMasksToImage(await image.toBuffer(), regions))).toEqual(expected);
  }
});

test('an image that cannot be masked stops the export', async () => {
  const image = new Uint8Array([1, 2]);
  expect(await applyMasksToImage(image, [])).toBe(image);
  await expect(applyMasksToImage(image, [region(0, 0, 1, 1)])).rejects.toThrow(
    'PDF 遮挡图像生成失败，已停止导出：',
  );
});

test('masks of one kind that belong together become one', () => {
  // On one line and no further apart than the tolerance
  const rectsShouldMerge = (a: PixelRect, b: PixelRect, gap = 0) =>
    a.top === b.top && a.left <= b.left + b.width + gap && b.left <= a.left + a.width + gap;
  const line = [region(0, 0, 10, 5), region(24, 0, 10, 8), region(12, 0, 10, 5)];
  const others = [region(0, 20, 10, 5), region(5, 0, 10, 5, 'seal')];
  expect(mergeMaskRegions([...line, ...others], rectsShouldMerge, 2)).toEqual([
    region(0, 0, 34, 8),
    ...others,
  ]);
  expect(mergeMaskRegions([...line, ...others], rectsShouldMerge)).toEqual([...line, ...others]);
});

test('the debug overlay has the picture and its regions, and never fails', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'overlay-'));
  const size = { pageNumber: 3, width: 8, height: 4 };
  const cropBox = { cropBoxX: 0, cropBoxY: 0, cropBoxWidthPts: 8, cropBoxHeightPts: 4 };
  const page = { ...size, ...cropBox, buffer: await white().png().toBuffer() };
  const regions = [region(0, 0, 2, 2, 'seal')];
  try {
    await exportDebugOverlay(page, regions, join(folder, 'new'), 'p3');
    await exportDebugOverlay({ ...page, buffer: new Uint8Array() }, regions, folder, 'bad');
    await exportDebugOverlay(page, [], folder, 'none');
    expect(readdirSync(folder)).toEqual(['new']);
    expect(JSON.parse(readFileSync(join(folder, 'new', 'p3.json'), 'utf8'))).toEqual({ ...size, regions });
    const { data } = await sharp(join(folder, 'new', 'p3.png'))
      .raw()
      .toBuffer({ resolveWithObject: true });
    expect([...data.subarray(0, 3)]).toEqual([255, 191, 191]);
  } finally {
    rmSync(folder, { recursive: true });
  }
});
