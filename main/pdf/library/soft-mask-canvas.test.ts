import { grayscale, PDFName, PDFOperator, PDFOperatorNames } from '@cantoo/pdf-lib';
import { expect, test } from 'vitest';
import { makePdf } from '#tests/helpers/documents/pdf-fixtures.ts';
import { drawPdfPage } from './draw-page.ts';
import { askPdf } from './pdf-document.ts';
import { SoftMaskCanvasFactory } from './soft-mask-canvas.ts';

const factory = new SoftMaskCanvasFactory();
const inverse = (length: number) =>
  Buffer.from(Array.from({ length }, (_, value) => 255 - value)).toString('base64');
const PLAIN = [255, 255, 255, 255, 0, 0, 0, 255];

test.each([
  [['morvek-smask:luminosity:identity'], [0, 0, 0, 255, 0, 0, 0, 0]],
  [[`morvek-smask:luminosity:${inverse(256)}`], [0, 0, 0, 0, 0, 0, 0, 255]],
  [['morvek-smask:alpha:identity'], [0, 0, 0, 255, 0, 0, 0, 255]],
  [[`morvek-smask:luminosity:${inverse(255)}`], PLAIN],
  [['morvek-smask:hue:identity'], PLAIN],
  [['morvek-smask:luminosity:identity', 'none'], PLAIN],
])('a white and a black pixel under filters %#', (filters, expected) => {
  const source = factory.create(2, 1);
  source.context.fillRect(0, 0, 2, 1);
  source.context.fillStyle = '#fff';
  source.context.fillRect(0, 0, 1, 1);
  const { context } = factory.create(2, 1);
  for (const filter of filters) context.filter = filter;
  context.drawImage(source.canvas, 0, 0, 2, 1, 0, 0, 2, 1);
  expect([...context.getImageData(0, 0, 2, 1).data]).toEqual(expected);
});

test('a page shows only what its soft mask lets through', async () => {
  const pdf = await makePdf(({ document: { context }, page }) => {
    const mask = context.stream('0 g 0 0 600 800 re f 1 g 0 0 300 800 re f', {
      Subtype: 'Form',
      BBox: [0, 0, 600, 800],
      Group: { S: 'Transparency', CS: 'DeviceGray' },
    });
    page.node.setExtGState(
      PDFName.of('Masked'),
      context.obj({ SMask: { S: 'Luminosity', G: context.register(mask) } }),
    );
    page.pushOperators(PDFOperator.of(PDFOperatorNames.SetGraphicsStateParams, [PDFName.of('Masked')]));
    page.drawSvgPath('M0 0H600V-800H0Z', { color: grayscale(0) });
  });
  const { context } = factory.create(60, 80);
  await askPdf(pdf, async (document) => {
    const page = await document.getPage(1);
    await drawPdfPage(page, context, page.getViewport({ scale: 0.1 }));
  });
  expect([15, 45].map((x) => context.getImageData(x, 40, 1, 1).data[0])).toEqual([0, 255]);
});
