import { degrees, PDFName, rgb } from '@cantoo/pdf-lib';
import { OPS } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { expect, it } from 'vitest';
import {
  addAnnotation,
  analysePages,
  drawChinese,
  drawWatermark,
  makePdf,
  type PdfTools,
  textAppearance,
} from '#tests/helpers/documents/pdf-fixtures.ts';
import { showsOnlyText } from './only-text.ts';
import { IDENTITY_TRANSFORM } from './page-geometry.ts';
import type { TextRun } from './text-runs.ts';

const RED = rgb(0.85, 0.1, 0.1);
const GREY = rgb(0.9, 0.9, 0.9);

/** What no function of the library writes. */
const draw = ({ document: { context }, page }: PdfTools, operators: string) =>
  page.node.addContentStream(context.register(context.stream(operators)));

function withResource(tools: PdfTools, kind: string, value: object): void {
  const { context } = tools.document;
  tools.page.node.Resources()!.set(PDFName.of(kind), context.obj({ R: value } as never));
}

function drawTable({ page }: PdfTools): void {
  page.drawRectangle({ x: 50, y: 500, width: 400, height: 20, color: GREY });
  for (let row = 0; row < 5; row++)
    page.drawLine({
      start: { x: 50, y: 500 + 20 * row },
      end: { x: 450, y: 500 + 20 * row },
      thickness: 0.5,
    });
}

it.each<[string, (tools: PdfTools) => void]>([
  ['nothing else', () => {}],
  ['a table with a shaded row', drawTable],
  ['a red heading', ({ page, latin }) => page.drawText('No. 7', { font: latin, size: 28, color: RED })],
  [
    'a watermark',
    (tools) => [100, 300, 500].forEach((y) => void drawWatermark(tools, 'COPY', { x: 100, y })),
  ],
  ['a link', (tools) => addAnnotation(tools, { Subtype: 'Link', Rect: [50, 690, 200, 710] })],
])('a page of text with %s can have no seal or signature', async (_case, more) => {
  const [page] = await analysePages(
    await makePdf((tools) => {
      drawChinese(tools, '甲方：张三', { x: 50, y: 700 });
      more(tools);
    }),
  );
  expect(page.showsOnlyText).toBe(true);
});

it.each<[string, (tools: PdfTools) => void]>([
  ['a picture', ({ page, picture }) => page.drawImage(picture, { x: 50, y: 50, width: 80, height: 80 })],
  [
    'a picture among its operators',
    (tools) => draw(tools, 'q 80 0 0 80 50 50 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q'),
  ],
  [
    'a picture in a form',
    (tools) => {
      const { context } = tools.document;
      const Resources = { XObject: { I: tools.picture.ref } };
      const fields = { Subtype: 'Form', BBox: [0, 0, 99, 99], Resources };
      withResource(tools, 'XObject', context.register(context.stream('80 0 0 80 0 0 cm /I Do', fields)));
      draw(tools, '/R Do');
    },
  ],
  [
    'a pattern',
    (tools) => {
      const { context } = tools.document;
      const tile = {
        PatternType: 1,
        PaintType: 1,
        TilingType: 1,
        BBox: [0, 0, 9, 9],
        XStep: 9,
        YStep: 9,
        Resources: {},
      };
      withResource(tools, 'Pattern', context.register(context.stream('0 0 5 5 re f', tile)));
      draw(tools, '/Pattern cs /R scn 0 0 600 600 re f');
    },
  ],
  [
    'a shading',
    (tools) => {
      const blend = { FunctionType: 2, Domain: [0, 1], C0: [1, 0, 0], C1: [1, 1, 1], N: 1 };
      withResource(tools, 'Shading', {
        ShadingType: 2,
        ColorSpace: 'DeviceRGB',
        Coords: [0, 0, 99, 99],
        Function: blend,
      });
      draw(tools, '/R sh');
    },
  ],
  ['a ring', ({ page }) => page.drawCircle({ x: 300, y: 300, size: 50, borderWidth: 3 })],
  [
    'a pen stroke',
    ({ page }) => page.drawSvgPath('M 0 0 Q 10 10 20 0 T 60 9', { x: 50, y: 600, borderWidth: 1 }),
  ],
  ...[0.7, 2, 14].map((size): [string, (tools: PdfTools) => void] => [
    `squares of ${size} points, as in a code`,
    ({ page }) => {
      for (let at = 0; at < 9; at++)
        page.drawRectangle({ x: 50 + 2 * size * at, y: 99, width: size, height: size });
    },
  ]),
  [
    'a bar code of high rectangles',
    ({ page }) => {
      for (let at = 0; at < 30; at++)
        page.drawRectangle({ x: 50 + 2 * at + (at % 3) / 2, y: 99, width: 1, height: 40 });
    },
  ],
  [
    'a code in letters',
    ({ page, latin }) => {
      for (let row = 0; row < 12; row++)
        page.drawText('ABBABAABBABA', { x: 50, y: 99 + 4 * row, font: latin, size: 4 });
    },
  ],
  [
    'a small seal in the place of a letter',
    ({ page, latin }) => page.drawText('S', { x: 50, y: 50, font: latin, size: 28 }),
  ],
  [
    'a red frame',
    ({ page }) =>
      page.drawRectangle({ x: 50, y: 90, width: 40, height: 40, borderColor: RED, borderWidth: 2 }),
  ],
  [
    'characters along a ring',
    ({ page, latin }) => page.drawText('L', { x: 50, y: 50, font: latin, rotate: degrees(30) }),
  ],
  [
    'a character as large as a seal',
    ({ page, latin }) => page.drawText('O', { x: 50, y: 50, font: latin, size: 90 }),
  ],
  [
    'a stamp',
    (tools) =>
      addAnnotation(tools, { Subtype: 'Stamp', Rect: [50, 90, 150, 110], AP: textAppearance(tools, 'PAID') }),
  ],
  [
    'a stroke of the pen over it',
    (tools) =>
      addAnnotation(tools, {
        Subtype: 'Ink',
        Rect: [50, 90, 150, 190],
        InkList: [[60, 100, 75, 160, 140, 120]],
      }),
  ],
])('a page of text with %s is looked at', async (_case, more) => {
  const [page] = await analysePages(
    await makePdf((tools) => {
      drawChinese(tools, '甲方：张三', { x: 50, y: 700 });
      more(tools);
    }),
  );
  expect(page.showsOnlyText).toBe(false);
});

it('a blank may be a seal where its font draws what it likes', () => {
  const blank = { text: '', places: [], angle: 0, fontHeight: 90 } as unknown as TextRun;
  const showsOnly = (role: TextRun['role']) =>
    showsOnlyText({ fnArray: [], argsArray: [] }, OPS, IDENTITY_TRANSFORM, [{ ...blank, role }]);
  expect([showsOnly('body'), showsOnly('unknown')]).toEqual([true, false]);
});
