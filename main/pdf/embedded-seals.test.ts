/*
 * Puts a drawn seal on three pages of a PDF and checks where `detectFromPdfBuffer` finds it:
 * painted on a plain page, on a turned and cropped one, and inside a stamp annotation. Expected
 * boxes count from the top left of the page as shown.
 */
import { degrees, PDFDocument } from '@cantoo/pdf-lib';
import { expect, test } from 'vitest';
import { addAnnotation, makePdf, type PdfTools } from '#tests/helpers/documents/pdf-fixtures.ts';
import { drawSheet, seal } from '#tests/helpers/visual-marks.ts';
import { detectFromPdfBuffer } from './embedded-seals.ts';

test('a red picture low on a page is a seal, where the page shows it', async () => {
  const square = { x: 0, y: 0, width: 200, height: 200 };
  const png = await drawSheet([seal(square)], square);
  const place = { x: 400, y: 100, width: 100, height: 100 };
  const document = await PDFDocument.load(
    await makePdf(({ page, picture }) => page.drawImage(picture, { ...place, x: 100 })),
  );
  const picture = await document.embedPng(png);
  document.getPage(0).drawImage(picture, place);
  // This copy stands high on the page, so it must not be found.
  document.getPage(0).drawImage(picture, { ...place, y: 600 });

  const turned = document.addPage([600, 800]);
  turned.drawImage(picture, place);
  turned.setCropBox(50, 20, 550, 780);
  turned.setRotation(degrees(90));

  const { context } = document;
  const form = { Subtype: 'Form', BBox: [0, 0, 10, 10], Resources: { XObject: { Seal: picture.ref } } };
  const appearance = context.register(context.stream('10 0 0 10 0 0 cm /Seal Do', form));
  addAnnotation({ document, page: document.addPage([600, 800]) } as PdfTools, {
    Subtype: 'Stamp',
    Rect: [300, 50, 400, 150],
    AP: { N: appearance },
  });

  const pdf = await document.save();
  const found = await detectFromPdfBuffer(pdf);
  // PDF heights count from the bottom: on a page 800 high, 100 + 100 becomes 800 - 200 = 600. On
  // the turned page the sides change places after the crop is taken off: 100 - 20 = 80 and 400 -
  // 50 = 350.
  expect(found.map(({ pageNumber, meta }) => [pageNumber, ...Object.values(meta.bbox!)])).toEqual([
    [1, 400, 600, 100, 100],
    [2, 80, 350, 100, 100],
    [3, 300, 650, 100, 100],
  ]);
  // Page 1 is in both sets, and skipping wins.
  const choice = { targetPages: new Set([1, 2]), skipPages: new Set([1]) };
  expect(await detectFromPdfBuffer(pdf, undefined, choice)).toMatchObject([{ pageNumber: 2 }]);
  await expect(detectFromPdfBuffer(pdf, AbortSignal.abort())).rejects.toMatchObject({
    code: 'TASK_CANCELLED',
  });
});
