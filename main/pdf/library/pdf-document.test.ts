import { PDFDocument } from '@cantoo/pdf-lib';
import { describe, expect, test } from 'vitest';
import { getPdfTargetPageNumbers, tryGetPdfPermissions } from './pdf-document.ts';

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
