// What the PDF view asks about a scanned page that nobody has detected on: its lines, a text in them, an amount.

import { PDFDocument } from '@cantoo/pdf-lib';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { renderPageImages } from '#main/pdf/render/page-images.ts';
import { startTestApp, type TestApp } from './app.ts';
import { drawChinese, makePdf, PAGE_HEIGHT, PAGE_WIDTH } from './helpers/documents/pdf-fixtures.ts';

/**
 * Recognition and search in the first test use the same cache key, which is how the search finds
 * the lines that were read.
 */
const KEY = { fileName: 'scan.pdf', ocrCacheKey: 'scan.pdf' };

type Channel = 'image-review:get-ocr-page' | 'image-review:batch-search' | 'pdf-review:region-amounts';

let app: TestApp;
let scan: number[];

// Draws a text PDF, renders it at 150 dpi and puts the pictures into a new PDF. That one has no
// text of its own, so the words can only be found by recognition.
beforeAll(async () => {
  const original = await makePdf((tools) => {
    drawChinese(tools, '收款人：覃玉梅', { x: 60, y: 700, size: 20 });
    drawChinese(tools, '合同金额', { x: 60, y: 600, size: 20 });
    tools.page.drawText('125,000.00', { x: 200, y: 600, size: 20, font: tools.latin });
  });
  const document = await PDFDocument.create();
  for await (const { buffer } of renderPageImages(original, { dpi: 150 })) {
    const picture = await document.embedPng(buffer);
    document
      .addPage([PAGE_WIDTH, PAGE_HEIGHT])
      .drawImage(picture, { width: PAGE_WIDTH, height: PAGE_HEIGHT });
  }
  // A plain array, because arguments reach the page as JSON, which would not keep a byte array.
  // The page turns it back into one.
  scan = [...(await document.save())];
  app = await startTestApp();
});

afterAll(() => app?.stop());

const ask = (channel: Channel, request: object): Promise<unknown> =>
  app.page.evaluate(
    (channel, request, bytes) =>
      window.ipc!.invoke(channel, { ...request, pdfBuffer: new Uint8Array(bytes) } as never),
    channel,
    request,
    scan,
  );

// The order matters: the first call recognises page 1, and the search then works on the result.
test('a missing page is recognised, and can then be searched', async () => {
  expect(await ask('image-review:get-ocr-page', { ...KEY, pageNumber: 1 })).toMatchObject({ success: true });
  expect(await ask('image-review:batch-search', { ...KEY, searchText: '覃玉梅' })).toMatchObject({
    results: [{ pageNumber: 1 }],
  });
});

test('the amount under a rectangle is read from the drawn page', async () => {
  // In fractions of the page: from 0.3 to 0.55 across and from 0.21 to 0.27 down.
  const region = { x: 0.3, y: 0.21, width: 0.25, height: 0.06 };
  expect(
    await ask('pdf-review:region-amounts', {
      requestId: 'r',
      ocrCacheKey: 'other.pdf',
      pageNumber: 1,
      region,
    }),
  ).toMatchObject({ result: { usedCropOcr: true, candidates: [{ text: '125,000.00' }] } });
});
