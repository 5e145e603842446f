import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import { drawSheet } from '#tests/helpers/visual-marks.ts';
import { TileReader } from './tile-reader.ts';

const PAGE = { width: 600, height: 800 };
const TILE = { key: 'emblem', area: { x: 0, y: 0, ...PAGE }, width: 101.3, height: 97.6 };

/** Text over a small grey square in each tile, drawn with two pixels for a point. */
const buffer = await drawSheet(
  [
    (context) => {
      context.fillStyle = '#ccc';
      for (let y = 0; y < 8; y++)
        for (let x = 0; x < 6; x++)
          context.fillRect(Math.round(2 * x * TILE.width) + 40, Math.round(2 * y * TILE.height) + 40, 60, 60);
      context.fillStyle = 'black';
      context.font = '24px "Noto Sans CJK SC", SimSun, sans-serif';
      for (let y = 40; y < 1600; y += 42)
        context.fillText('原告与被告买卖合同纠纷一案，本院立案后公开审理。'.repeat(2), 30, y);
    },
  ],
  { width: 1200, height: 1600 },
);
const page = { ...PAGE, imagePlan: { unreadTiles: [TILE] }, backdrops: [] } as unknown as PdfPageStructure;
const image = { buffer, width: 1200, height: 1600 } as unknown as PdfPageImage;
const line = (text: string) => ({ text, bbox: { x: 0, y: 0, width: 9, height: 9 } });

test('a tile is read once for a document, without the text that lies over it', async () => {
  const draw = vi.fn(async () => image);
  const read = vi.fn(async (_picture: { png: Uint8Array }) => [line('O')]);
  const tiles = new TileReader(draw, read);
  expect([await tiles.read(page), await tiles.read(page)]).toEqual([true, false]);
  expect([draw.mock.calls.length, read.mock.calls.length, ...tiles.empty]).toEqual([1, 1, 'emblem']);

  const { data, info } = await sharp(read.mock.calls[0][0].png)
    .greyscale()
    .raw()
    .toBuffer({ resolveWithObject: true });
  expect([info.width, info.height]).toEqual([404, 390]);
  const dark = data.reduce((count, grey) => count + (grey < 128 ? 1 : 0), 0);
  expect(Math.abs(dark / (4 * 60 * 60) - 1)).toBeLessThan(0.05);
});

test.each([
  ['张三 13812345678', false],
  ['裁判文书', true],
])('a tile that says %s is empty: %s', async (text, expected) => {
  const tiles = new TileReader(
    async () => image,
    async () => [line(text)],
  );
  expect(await tiles.read(page)).toBe(expected);
});
