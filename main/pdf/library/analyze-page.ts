import { sha256 } from '#main/base/sha256.ts';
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

/** Of pixels. The library keeps a picture that many pages share, and a page may be analysed again. */
const digests = new WeakMap<Uint8Array | Uint8ClampedArray, string>();

function digestOf(pixels: Uint8Array | Uint8ClampedArray): string {
  const digest = digests.get(pixels) ?? sha256(pixels);
  digests.set(pixels, digest);
  return digest;
}

async function backdropKeysOf(page: PdfPage, { OPS }: PdfLibrary): Promise<Map<string, string>> {
  const keys = new Map<string, string>();
  for (const { name } of backdropsOf(await page.getOperatorList(), OPS, page.getViewport({ scale: 1 }))) {
    const { data, jpeg } = (await decodedPictureOf(page, name)) ?? {};
    const pixels = jpeg ?? data;
    if (pixels) keys.set(name, digestOf(pixels));
  }
  return keys;
}
