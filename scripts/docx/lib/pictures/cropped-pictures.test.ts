/*
 * Builds small Word packages around one 100 by 100 picture, has clearCroppedParts paint over what
 * their crops hide, and reads the pixels back. Red holds the column of a pixel and green its row,
 * so a corner of the result tells from where its colour was copied. The tests go through clear,
 * which answers both the reported rectangles and the bytes that are then in the package.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { type DocxContent, makeDocx, paragraph, picture } from '#tests/helpers/documents/docx-fixtures.ts';
import { openPackage } from '../package/package-parts.ts';
import { clearCroppedParts } from './cropped-pictures.ts';

const NAME = 'word/media/image1.png';
const SIZE = 100;
/** Each pixel says where it lies. */
const MAP = Buffer.from(
  Array.from({ length: SIZE * SIZE }, (_, at) => [at % SIZE, Math.trunc(at / SIZE), 200]).flat(),
);
const mapPicture = () => sharp(MAP, { raw: { width: SIZE, height: SIZE, channels: 3 } });

const whole = picture('media/image1.png');
/**
 * The area has to stand beside a:stretch in the same fill; without either of them the crop counts
 * as none.
 */
const cropped = (area: string) => whole.replace('<a:stretch>', `<a:srcRect ${area}/><a:stretch>`);
const older = (crops: string) =>
  `<w:r><w:pict><v:shape><v:imagedata r:id="image:media/image1.png" ${crops}/></v:shape></w:pict></w:r>`;
const left = cropped('l="40000"');

async function clear(content: Partial<DocxContent>, data: Buffer, parts: DocxContent['parts'] = {}) {
  const opened = openPackage(makeDocx({ body: [], ...content, parts: { [NAME]: data, ...parts } }));
  const remaining = await clearCroppedParts(opened);
  return { remaining, cleared: opened.get(NAME)!.data };
}

// The four numbers are the pixels painted over on each side, rounded down: b="5500" is 0.055 of
// 100, so 5. "16384f" is 16384 / 65536, so 25. Of two places the smaller share wins on each side,
// so 40 and 30 on the left give 30, and 20 and 0 on the right give 0. Shares that add up to 1 or
// more count as no crop, and so does a largest side below two pixels.
test.each<[what: string, DocxContent, left: number, top: number, right: number, bottom: number]>([
  ['a picture', { body: [cropped('l="25000" t="10%" b="5500"')] }, 25, 10, 0, 5],
  ['an older one', { body: [older('cropleft="16384f" croptop=".5" cropright="10%"')] }, 25, 50, 10, 0],
  ['places that differ', { body: [cropped('l="40000" r="20000"'), older('cropleft=".3"')] }, 30, 0, 0, 0],
  ['a place of another part', { body: [left], headers: { default: [paragraph(whole)] } }, 0, 0, 0, 0],
  ['a filled shape', { body: [left, left.replaceAll('pic:blipFill', 'a:blipFill')] }, 0, 0, 0, 0],
  ['a margin', { body: [cropped('l="-20000" t="30000"')] }, 0, 30, 0, 0],
  ['a crop of everything', { body: [cropped('l="60000" r="40000" t="30000"')] }, 0, 0, 0, 0],
  ['rounding', { body: [cropped('l="1900" b="700"')] }, 0, 0, 0, 0],
])('%s keeps what some place shows, and its edge runs outward', async (_, { body, ...more }, ...crop) => {
  const data = await mapPicture().png().toBuffer();
  const { remaining, cleared } = await clear({ body: body.map((one) => paragraph(one)), ...more }, data);
  const pixels = await sharp(cleared).raw().toBuffer();
  const corner = (x: number, y: number) => [...pixels.subarray((y * SIZE + x) * 3).subarray(0, 2)];
  const [fromX, fromY, right, bottom] = crop;
  // The strip is filled with copies of the nearest pixel that stays, so the corner at 0, 0 carries
  // the coordinates of the first kept one.
  expect([corner(0, 0), corner(SIZE - 1, SIZE - 1)]).toEqual([
    [fromX, fromY],
    [SIZE - 1 - right, SIZE - 1 - bottom],
  ]);
  const isCropped = crop.some((side) => side > 0);
  expect(!cleared.equals(data)).toBe(isCropped);
  const shown = { x: fromX, y: fromY, width: SIZE - fromX - right, height: SIZE - fromY - bottom };
  expect(remaining).toEqual(isCropped ? [{ path: NAME, ...shown }] : []);
});

test('a photograph keeps its size, its turn and its resolution, where every program looks for it', async () => {
  const jpeg = await mapPicture().jpeg().withMetadata({ orientation: 6 }).toBuffer();
  // These 18 bytes go in behind the first two, which makes the 20 that are put back in front of
  // the newly written picture.
  const head = Buffer.from('ffe000104a46494600010101009600960000', 'hex');
  const data = Buffer.concat([jpeg.subarray(0, 2), head, jpeg.subarray(2)]);
  const { cleared } = await clear({ body: [paragraph(left)] }, data);
  expect(cleared.subarray(0, 20)).toEqual(data.subarray(0, 20));
  expect(await sharp(cleared).metadata()).toMatchObject({
    ...{ format: 'jpeg', width: SIZE, height: SIZE, orientation: 6 },
  });
});

test('what can’t be cut stays as it is, and isn’t called cleaned', async () => {
  const png = await mapPicture().png().toBuffer();
  const damaged = png.subarray(0, 60);
  expect(await clear({ body: [paragraph(left)] }, damaged)).toEqual({ remaining: [], cleared: damaged });
  const withDrawing = left.replace(
    /(<a:blip [^>]*)\/>/,
    '$1><a:extLst><a:ext><x:svgBlip xmlns:x="x" r:embed="image:media/image2.svg"/></a:ext></a:extLst></a:blip>',
  );
  const drawing = { 'word/media/image2.svg': '<svg/>' };
  expect(await clear({ body: [paragraph(withDrawing)] }, png, drawing)).toEqual({
    ...{ remaining: [], cleared: png },
  });
});
