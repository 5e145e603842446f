import sharp from 'sharp';
import { expect, it } from 'vitest';
import { cornersOf } from '#shared/geometry/box-math.ts';
import { photographForm } from '#tests/helpers/documents/ruled-form.ts';
import { placeLinesInCells } from './ruled-cells.ts';

it('a photo whose last bytes are missing keeps the lines that were read in it', async () => {
  const size = { width: 400, height: 300 };
  const photo = await sharp({ create: { ...size, channels: 3, background: 'white' } })
    .jpeg()
    .toBuffer();
  const line = {
    text: '甲方：青禾商贸',
    confidence: 1,
    bbox: cornersOf({ x: 20, y: 20, width: 160, height: 20 }),
  };
  const bytes = photo.subarray(0, -200);
  expect(await placeLinesInCells([line], { bytes, ...size }, 0)).toEqual([line]);
});

it('leaves out the border that was read with the text of a cell', async () => {
  const { png, texts } = await photographForm();
  const [first, ...others] = texts;
  const charBoxes = [{ ...first.charBoxes![0], char: '[' }, ...first.charBoxes!];
  const read = [{ ...first, text: `[${first.text}`, charBoxes }, ...others];
  const placed = await placeLinesInCells(read, { bytes: png, width: 960, height: 960 }, 0);
  expect(placed[0]).toMatchObject({ text: first.text, charBoxes: first.charBoxes });
});
