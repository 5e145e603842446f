import { createHash } from 'node:crypto';
import { backdropsOf } from '#shared/pdf/backdrops.ts';
import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import { type PageReadingHints, readPdfPageStructure } from '#shared/pdf/read-page-structure.ts';
import { decodedPictureOf, opaquePicturesOf } from './opaque-pictures.ts';
import { loadPdfLibrary, type PdfLibrary, type PdfPage } from './pdf-library.ts';

export async function analyzePdfPage(page: PdfPage, hints?: PageReadingHints): Promise<PdfPageStructure> {
  const library = await loadPdfLibrary();
  const opaquePictures = await opaquePicturesOf(page, library);
  const backdropKeys = await backdropKeysOf(page, library);
  return readPdfPageStructure(page, library.OPS, { ...hints, opaquePictures, backdropKeys });
}

async function backdropKeysOf(page: PdfPage, { OPS }: PdfLibrary): Promise<Map<string, string>> {
  const keys = new Map<string, string>();
  for (const { name } of backdropsOf(await page.getOperatorList(), OPS, page.getViewport({ scale: 1 }))) {
    const { data, jpeg } = (await decodedPictureOf(page, name)) ?? {};
    const pixels = jpeg ?? data;
    if (pixels) keys.set(name, createHash('sha256').update(pixels).digest('hex'));
  }
  return keys;
}
