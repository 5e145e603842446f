import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import { type PageReadingHints, readPdfPageStructure } from '#shared/pdf/read-page-structure.ts';
import { opaquePicturesOf } from './opaque-pictures.ts';
import { loadPdfLibrary, type PdfPage } from './pdf-library.ts';

export async function analyzePdfPage(page: PdfPage, hints?: PageReadingHints): Promise<PdfPageStructure> {
  const library = await loadPdfLibrary();
  const opaquePictures = await opaquePicturesOf(page, library);
  return readPdfPageStructure(page, library.OPS, { ...hints, opaquePictures });
}
