import { analyzePdfPageStructure, type PdfPageStructure } from '#shared/pdf/page-structure.ts';
import type { PdfTextContentItem } from '#shared/pdf/text-item-roles.ts';
import { loadPdfLibrary, type PdfPage } from './pdf-library.ts';

/** Reads a page of an open document and says what is on it. */
export async function analyzePdfPage(page: PdfPage, watermarkHints?: string[]): Promise<PdfPageStructure> {
  const [{ OPS }, { items, styles }, operatorList, annotations] = await Promise.all([
    loadPdfLibrary(),
    page.getTextContent(),
    page.getOperatorList(),
    page.getAnnotations({ intent: 'display' }),
  ]);
  const fontIds = new Set<string>();
  operatorList.fnArray.forEach((operator, index) => {
    if (operator === OPS.setFont) fontIds.add(String(operatorList.argsArray[index][0]));
  });
  return analyzePdfPageStructure({
    pageNumber: page.pageNumber,
    viewport: page.getViewport({ scale: 1 }),
    pageView: Array.from(page.view),
    textContent: { items: items as PdfTextContentItem[], styles },
    operatorList,
    ops: OPS,
    annotations,
    watermarkHints,
    unsafeFontIds: [...fontIds].filter((id) => isUnsafeFont(page, id)),
  });
}

/** The glyphs of a Type 3 font are free drawings: they needn't show what the text says. */
function isUnsafeFont(page: PdfPage, fontId: string): boolean {
  try {
    return Boolean(page.commonObjs.get(fontId).isType3Font);
  } catch {
    return true;
  }
}
