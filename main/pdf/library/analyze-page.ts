import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import { type PageReadingHints, readPdfPageStructure } from '#shared/pdf/read-page-structure.ts';
import { loadPdfLibrary, type PdfPage } from './pdf-library.ts';

export async function analyzePdfPage(page: PdfPage, hints?: PageReadingHints): Promise<PdfPageStructure> {
  return readPdfPageStructure(page, (await loadPdfLibrary()).OPS, hints);
}
