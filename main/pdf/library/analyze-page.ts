import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import { readPdfPageStructure } from '#shared/pdf/read-page-structure.ts';
import { loadPdfLibrary, type PdfPage } from './pdf-library.ts';

export async function analyzePdfPage(
  page: PdfPage,
  watermarkHints?: string[],
  garbledFontIds?: ReadonlySet<string>,
): Promise<PdfPageStructure> {
  return readPdfPageStructure(page, (await loadPdfLibrary()).OPS, watermarkHints, garbledFontIds);
}
