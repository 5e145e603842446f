import { PDFDocument, PDFName } from '@cantoo/pdf-lib';
import { describe, expect, test } from 'vitest';
import { makePdf } from '#tests/helpers/documents/pdf-fixtures.ts';
import { askPdf, getPdfTargetPageNumbers, tryGetPdfPermissions } from './pdf-document.ts';

describe('without reading its pages, a PDF tells', () => {
  const createPdf = async (encrypt: boolean) => {
    const document = await PDFDocument.create();
    for (let page = 0; page < 3; page++) document.addPage();
    if (encrypt) document.encrypt({ ownerPassword: 'owner', permissions: { printing: 'highResolution' } });
    return document.save({ useObjectStreams: false });
  };

  test('which of the wanted pages it has', async () => {
    const pdf = await createPdf(false);
    expect(await getPdfTargetPageNumbers(pdf, [5, 1, 5, 1.5])).toEqual([1]);
    expect(await getPdfTargetPageNumbers(pdf, [])).toEqual([1, 2, 3]);
    // The caller's bytes are still there.
    expect(await getPdfTargetPageNumbers(pdf)).toEqual([1, 2, 3]);
  });

  test('what it allows', async () => {
    expect(await tryGetPdfPermissions(await createPdf(false))).toEqual({});
    const limited = await tryGetPdfPermissions(await createPdf(true));
    expect(limited?.permissions?.length).toBeGreaterThan(0);
    expect(await tryGetPdfPermissions(new Uint8Array([1]))).toBeNull();
  });
});

test.each([
  [1, 16_000, undefined],
  [8, 16_000, 'PDF_PICTURE_TOO_LARGE'],
  [1, 32_000, 'PDF_PICTURE_TOO_LARGE'],
])('of %i bits for a pixel, a picture may take only so much memory', async (bits, side, code) => {
  const pdf = await makePdf(({ document: { context }, page }) => {
    const size = { Width: side, Height: side, ColorSpace: 'DeviceGray', BitsPerComponent: bits };
    const picture = context.flateStream(new Uint8Array(9), { Type: 'XObject', Subtype: 'Image', ...size });
    page.node.setXObject(PDFName.of('Picture'), context.register(picture));
  });
  const texts = { encrypted: '', damaged: '' };
  const failure = await askPdf(pdf, () => undefined, texts).catch((error) => error);
  expect(failure?.code).toBe(code);
});
