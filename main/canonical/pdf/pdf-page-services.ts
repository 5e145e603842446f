import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import type { PageWatermarkFingerprint, PdfTextBlock } from '#shared/pdf/source-page.ts';

/** Page layout and watermark records, which the PDF and visual subsystems above this one own. */
export interface PdfPageServices {
  /** Joins the text items that continue one another on a line. */
  assemblePdfTextLines(blocks: PdfTextBlock[]): PdfTextBlock[];
  /** Joins blocks into the page text and writes their textStart and textEnd. */
  groupPdfTextRows(blocks: PdfTextBlock[]): { text: string; ranges: { block: PdfTextBlock }[] };
  buildPageWatermarkFingerprint(structure: PdfPageStructure): PageWatermarkFingerprint;
}

let plugged: PdfPageServices | undefined;

/** Called by the start-up code of every process that fuses PDF pages. */
export function plugInPdfPageServices(services: PdfPageServices): void {
  plugged = services;
}

export function pdfPageServices(): PdfPageServices {
  if (!plugged) throw new Error('PDF 页面组件未加载，无法处理该文件。请重新启动应用。');
  return plugged;
}
