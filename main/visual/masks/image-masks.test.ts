/*
 * Masks are painted on a plain red picture of 200 x 200 pixels, and single pixels of the PNG are
 * read back: black or purple where a mask must lie, red where none may. Both ways of masking a
 * reviewed picture are covered, with plain regions and with matches that may carry a pseudonym, as
 * is the preview from a file. Points are chosen right at the edges of boxes, so a shift of one
 * pixel shows.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { applyMasksToImage, applyMasksToImageWithPseudonyms } from './image-masks.ts';
import { renderMaskedImage } from './image-preview.ts';

const SIDE = 200;
const RED = [255, 0, 0];
const BLACK = [0, 0, 0];

const red = await sharp({ create: { width: SIDE, height: SIDE, channels: 3, background: 'red' } })
  .png()
  .toBuffer();
const box = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });
const match = (meta: PIIMatchMeta, masked = '张*') => ({ type: 'name_cn', masked, meta }) as PIIMatch;

async function coloursAt(png: Uint8Array, ...points: [number, number][]): Promise<number[][]> {
  // Three bytes a pixel and SIDE pixels a row: the point (65, 39) starts at 3 * (39 * 200 + 65) =
  // 23595. Pictures of another width would be read wrongly.
  const data = await sharp(png).removeAlpha().raw().toBuffer();
  return points.map(([x, y]) => [...data.subarray(3 * (y * SIDE + x), 3 * (y * SIDE + x + 1))]);
}

it('evens out heights only upwards, and covers every pixel that a box touches', async () => {
  // The first box grows from 18 to 22 pixels around its middle and covers rows 8 to 29, so row 7
  // stays red. The one of 30 isn't lowered. The box at 500 lies outside and is passed over without
  // an error.
  const regions = [box(0, 10, 20, 18), box(30.6, 10, 20, 22), box(60, 10, 20, 30), box(-20, 100, 50, 22)];
  const png = await applyMasksToImage(red, [...regions, box(500, 0, 9, 9)]);
  const colours = await coloursAt(png, [5, 8], [30, 15], [65, 10], [65, 39], [0, 110], [5, 7], [30, 110]);
  expect(colours).toEqual([BLACK, BLACK, BLACK, BLACK, BLACK, RED, RED]);
});

it('keeps the shape of a circle that reaches over the edge', async () => {
  const png = await applyMasksToImage(red, [{ ...box(-50, 50, 100, 100), shape: 'circle' }], {
    maskStyle: 'purple',
  });
  expect(await coloursAt(png, [1, 55], [48, 52])).toEqual([[0x34, 0x0a, 0x5e], RED]);
});

it('covers every line of a wrapped match without a gap, and writes each Chinese character as itself', async () => {
  // The first two boxes share a line, and x = 30 lies in the gap between them.
  const bboxes = [box(0, 0, 25, 40), box(35, 0, 25, 40), box(0, 100, 60, 40)];
  const paint = (masked: string) =>
    applyMasksToImageWithPseudonyms(red, [match({ bbox: bboxes[0], bboxes, pseudonym: true }, masked)]);
  expect(await coloursAt(await paint('甲乙'), [1, 1], [30, 1], [1, 101])).toEqual([BLACK, BLACK, BLACK]);
  // Without a Chinese font both would be the same empty boxes.
  expect(await paint('甲乙')).not.toEqual(await paint('甲丙'));
});

it('answers no picture when a box is unusable or the task is cancelled', async () => {
  const failed = { code: 'IMAGE_RENDER_FAILED', message: expect.stringContaining('缺少有效图片坐标') };
  await expect(applyMasksToImage(red, [box(0, 0, 0, 5)])).rejects.toMatchObject(failed);
  // No box at all, and one that begins just beyond the right edge.
  for (const meta of [{}, { bbox: box(SIDE, 0, 5, 5) }]) {
    await expect(applyMasksToImageWithPseudonyms(red, [match(meta)])).rejects.toMatchObject(failed);
  }
  const cancelSignal = AbortSignal.abort();
  await expect(applyMasksToImage(red, [], { cancelSignal })).rejects.toMatchObject({ name: 'AbortError' });
});

it.each(['blur', 'mosaic'] as const)(
  'a %s preview of a file wipes out the strokes in a box, and no others',
  async (style) => {
    const path = join(await temporaryFolder(), 'striped.png');
    writeFileSync(path, red);
    writeFileSync(path, await applyMasksToImage(path, [box(0, 20, SIDE, 2)]));
    const preview = await renderMaskedImage(path, [match({ bbox: box(16, 16, 32, 16) })], style);
    // Black would be 0 here: a value above 150 shows that the thin stripe was mixed with the red
    // around it.
    const [inside, outside] = await coloursAt(preview, [20, 20], [100, 20]);
    expect(inside[0]).toBeGreaterThan(150);
    expect(outside).toEqual(BLACK);
  },
);
