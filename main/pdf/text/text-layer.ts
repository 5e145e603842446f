// The plain text layer of a PDF, read in this process.
import { turnTaker } from '#main/base/long-work.ts';
import type { PdfSourcePage, PdfTextBlock } from '#shared/pdf/source-page.ts';
import { askPdf, type OpenFailureTexts } from '../library/pdf-document.ts';
import type { PdfDocument } from '../library/pdf-library.ts';
import { closeUpChineseText, readPageTextLayer, tidyPageText } from './page-text.ts';

export const OPEN_FAILURES: OpenFailureTexts = {
  encrypted: '该PDF文件已加密（设有密码保护），无法处理。请先移除密码保护后重新上传。',
  damaged: 'PDF文件结构损坏，无法解析。建议用 Adobe Acrobat 打开后另存为新PDF再上传。\n技术详情：',
};

export interface TextExtractionOptions {
  maxPages?: number;
  /** No further page is read once there is this much text; 0 for no limit. */
  maxChars?: number;
  /** Awaited; what it throws ends the extraction. */
  onPageExtracted?(page: PdfSourcePage, totalPages: number, offset: number): void | Promise<void>;
}

export interface ExtractedPdfText {
  fullText: string;
  textBlocks: PdfTextBlock[];
  /** Their source fields are empty: the plain text layer doesn't say where a text comes from. */
  pageTexts: PdfSourcePage[];
}

export function extractTextOnly(
  bytes: Uint8Array,
  options: TextExtractionOptions = {},
): Promise<ExtractedPdfText> {
  return askPdf(bytes, (document) => extractPages(document, options), OPEN_FAILURES);
}

async function extractPages(
  document: PdfDocument,
  options: TextExtractionOptions,
): Promise<ExtractedPdfText> {
  const { numPages } = document;
  const { maxPages = numPages, maxChars = 0, onPageExtracted } = options;
  const pageTexts: PdfSourcePage[] = [];
  let characters = 0;
  // The library's promises settle without a turn of the event loop, which also serves the window.
  const letOthersIn = turnTaker();
  for (let pageNumber = 1; pageNumber <= Math.min(numPages, Math.max(1, maxPages)); pageNumber++) {
    await letOthersIn();
    const { rowText, itemText: _itemText, ...layer } = await readPageTextLayer(document, pageNumber);
    const page: PdfSourcePage = {
      ...layer,
      text: closeUpChineseText(tidyPageText(rowText)).trim(),
      rawText: rowText.trim(),
      sourceSegments: [],
      sourceVersion: '',
      sourceWarnings: [],
    };
    await onPageExtracted?.(page, numPages, characters + pageTexts.length);
    pageTexts.push(page);
    characters += page.text.length;
    if (maxChars > 0 && characters >= maxChars) break;
  }
  return {
    fullText: pageTexts.map(({ text }) => text).join('\n'),
    textBlocks: pageTexts.flatMap(({ textBlocks }) => textBlocks),
    pageTexts,
  };
}
