import { concatTransformationMatrix, drawObject, popGraphicsState, pushGraphicsState } from '@cantoo/pdf-lib';
import { expect, test } from 'vitest';
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import { makePdf, type PdfTools } from '#tests/helpers/documents/pdf-fixtures.ts';
import { drawPdfPage } from './draw-page.ts';
import { askPdf } from './pdf-document.ts';
import { SoftMaskCanvasFactory } from './soft-mask-canvas.ts';

const [WIDTH, HEIGHT] = [4800, 3600];
const RED = [255, 0, 0];
const GREEN = [0, 255, 0];
const BLUE = [0, 0, 255];
const WHITE = [255, 255, 255];
const BLACK = [0, 0, 0];

/** Red and green above, blue and nothing below. */
const quarters = imageLibrary(
  Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="${WIDTH}" height="${HEIGHT}" viewBox="0 0 1600 1200">
    <path fill="#f00" d="M0 0h800v600H0z"/><path fill="#0f0" d="M800 0h800v600H800z"/><path fill="#00f" d="M0 600h800v600H0z"/></svg>`),
);
const jpeg = await quarters.clone().flatten({ background: '#fff' }).jpeg().toBuffer();

const embedJpeg =
  (bytes: Uint8Array) =>
  async ({ document }: PdfTools) =>
    (await document.embedJpg(new Uint8Array(bytes))).ref;

/** White above, black below. */
function embedBits({ document: { context } }: PdfTools) {
  const bits = new Uint8Array((WIDTH / 8) * HEIGHT).fill(255, 0, (WIDTH / 8) * (HEIGHT / 2));
  const look = { Width: WIDTH, Height: HEIGHT, ColorSpace: 'DeviceGray', BitsPerComponent: 1 };
  return context.register(context.flateStream(bits, { Type: 'XObject', Subtype: 'Image', ...look }));
}

test.each([
  ['a photo', embedJpeg(jpeg), [RED, GREEN, BLUE, WHITE]],
  ['a photo that breaks off', embedJpeg(jpeg.subarray(0, jpeg.length * 0.7)), [RED, GREEN]],
  [
    'a picture with a see-through part',
    async ({ document }: PdfTools) => (await document.embedPng(await quarters.clone().png().toBuffer())).ref,
    [RED, GREEN, BLUE, BLACK],
  ],
  ['a fax', embedBits, [WHITE, WHITE, BLACK, BLACK]],
])('%s of many pixels is drawn in its place, in any size', async (_case, embed, expected) => {
  const pdf = await makePdf(async (tools) => {
    const name = tools.page.node.newXObject('Large', await embed(tools));
    tools.page.drawRectangle({ width: 600, height: 800 });
    tools.page.pushOperators(
      ...[
        pushGraphicsState(),
        concatTransformationMatrix(400, 0, 0, 300, 0, 0),
        drawObject(name),
        popGraphicsState(),
      ],
      // On its side.
      ...[
        pushGraphicsState(),
        concatTransformationMatrix(0, 80, -60, 0, 600, 700),
        drawObject(name),
        popGraphicsState(),
      ],
    );
  });
  const { context } = new SoftMaskCanvasFactory().create(600, 800);
  await askPdf(pdf, async (document) => {
    const page = await document.getPage(1);
    await drawPdfPage(page, context, page.getViewport({ scale: 1 }));
  });
  const colours = (places: number[][]) =>
    places
      .slice(0, expected.length)
      .map(([x, y]) => [...context.getImageData(x, 800 - y, 1, 1).data.subarray(0, 3)]);
  const rounded = (seen: number[][]) =>
    seen.map((colour) => colour.map((part) => (part < 8 ? 0 : part > 247 ? 255 : part)));
  expect(
    rounded(
      colours([
        [100, 225],
        [300, 225],
        [100, 75],
        [300, 75],
      ]),
    ),
  ).toEqual(expected);
  expect(
    rounded(
      colours([
        [555, 720],
        [555, 760],
        [585, 720],
        [585, 760],
      ]),
    ),
  ).toEqual(expected);
});
