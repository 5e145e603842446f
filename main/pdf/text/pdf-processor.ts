// Reads the text layer of a PDF in this process, and can run the rules over it.
import { lazily } from '#main/base/lazily.ts';
import { turnTaker } from '#main/base/long-work.ts';
import { buildPdfPageMappingIndex, findPdfPageIndexForOffset } from '#main/canonical/pdf/page-offsets.ts';
import { StrategyRouter } from '#main/engine/routing/document-type-router.ts';
import type { DetectionStrategy } from '#main/engine/strategies/base-strategy.ts';
import { ContractStrategy } from '#main/engine/strategies/contract-strategy.ts';
import { LegalDocumentStrategy } from '#main/engine/strategies/legal-document-strategy.ts';
import type { DocumentType } from '#shared/document-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { PdfSourcePage, PdfTextBlock } from '#shared/pdf/source-page.ts';
import { askPdf, type OpenFailureTexts } from '../library/pdf-document.ts';
import type { PdfDocument } from '../library/pdf-library.ts';
import { findBboxForMatch } from '../location/find-bbox-for-match.ts';
import { closeUpChineseText, type PageTextLayer, readPageTextLayer, tidyPageText } from './page-text.ts';

const OPEN_FAILURES: OpenFailureTexts = {
  encrypted: '该PDF文件已加密（设有密码保护），无法处理。请先移除密码保护后重新上传。',
  damaged: 'PDF文件结构损坏，无法解析。建议用 Adobe Acrobat 打开后另存为新PDF再上传。\n技术详情：',
};
const DOCUMENT_THRESHOLD = 0.5;
const ROUTED_PAGES = 3;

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

export interface PdfPageResult {
  pageNumber: number;
  fullText: string;
  rawFullText: string;
  textBlocks: PdfTextBlock[];
  matches: PIIMatch[];
}

export class PdfProcessor {
  /** Made on first use: reading the text needs no rules. */
  readonly ensureStrategies = lazily(() => {
    const legal = new LegalDocumentStrategy();
    const contract = new ContractStrategy();
    return new StrategyRouter(
      { judgment: legal, complaint: legal, reply: legal, default: legal, contract },
      { docThreshold: DOCUMENT_THRESHOLD },
    );
  });

  extractTextOnly(bytes: Uint8Array, options: TextExtractionOptions = {}): Promise<ExtractedPdfText> {
    return askPdf(bytes, (document) => extractPages(document, options), OPEN_FAILURES);
  }

  processPdf(bytes: Uint8Array): Promise<PdfPageResult[]> {
    const detect = (document: PdfDocument) =>
      process.env.PDF_FULL_TEXT_MODE === 'false'
        ? this.processPdfPageByPage(document)
        : this.processPdfFullText(document);
    return askPdf(bytes, detect, OPEN_FAILURES);
  }

  async processPdfFullText(document: PdfDocument): Promise<PdfPageResult[]> {
    const pages: (PageTextLayer & { text: string; matches: PIIMatch[] })[] = [];
    for await (const pageNumber of pageNumbers(document.numPages)) {
      const layer = await readPageTextLayer(document, pageNumber, false);
      pages.push({ ...layer, text: tidyPageText(layer.rowText).trim(), matches: [] });
    }
    const fullText = pages.map(({ text }) => text).join('\n');
    const { strategy, detection } = this.ensureStrategies().selectStrategy(fullText);
    const context = { documentType: detection.type, fullText, fileName: 'merged_all_pages.pdf' };
    const index = buildPdfPageMappingIndex(pages);
    for (const match of strategy.process(fullText, context)) {
      const pageIndex = findPdfPageIndexForOffset(match.position.start, index);
      pages[pageIndex].matches.push(shifted(match, -index.pageOffsets[pageIndex]));
    }
    return pages.map((page) => pageResult(page, page.text, page.matches, leadingSpace(page.rowText)));
  }

  async processPdfPageByPage(document: PdfDocument): Promise<PdfPageResult[]> {
    let beginning = '';
    for await (const pageNumber of pageNumbers(Math.min(ROUTED_PAGES, document.numPages))) {
      const { items } = await (await document.getPage(pageNumber)).getTextContent();
      const text = items.map((item) => ('str' in item ? item.str : '')).join('');
      beginning += `${text.replace(/\s+/g, ' ').trim()}\n\n`;
    }
    const { strategy, detection } = this.ensureStrategies().selectStrategy(beginning);
    const results: PdfPageResult[] = [];
    for await (const pageNumber of pageNumbers(document.numPages)) {
      results.push(await this.processPage(document, pageNumber, strategy, detection.type));
    }
    return results;
  }

  async processPage(
    document: PdfDocument,
    pageNumber: number,
    strategy?: DetectionStrategy,
    documentType: DocumentType = 'other',
  ): Promise<PdfPageResult> {
    const layer = await readPageTextLayer(document, pageNumber, false);
    const untrimmed = tidyPageText(layer.rowText);
    const fullText = untrimmed.trim();
    const chosen = strategy ?? this.ensureStrategies().selectStrategy(fullText).strategy;
    const fileName = `page_${pageNumber}.pdf`;
    const context = { pageNumber, totalPages: document.numPages, documentType, fullText, fileName };
    return pageResult(layer, fullText, chosen.process(fullText, context), leadingSpace(untrimmed));
  }
}

/** The library's promises settle without a turn of the event loop, which also serves the window. */
async function* pageNumbers(count: number): AsyncGenerator<number> {
  const letOthersIn = turnTaker();
  for (let pageNumber = 1; pageNumber <= count; pageNumber++) {
    await letOthersIn();
    yield pageNumber;
  }
}

async function extractPages(
  document: PdfDocument,
  options: TextExtractionOptions,
): Promise<ExtractedPdfText> {
  const { numPages } = document;
  const { maxPages = numPages, maxChars = 0, onPageExtracted } = options;
  const pageTexts: PdfSourcePage[] = [];
  let characters = 0;
  for await (const pageNumber of pageNumbers(Math.min(numPages, Math.max(1, maxPages)))) {
    const { rowText, itemText: _itemText, ...layer } = await readPageTextLayer(document, pageNumber, true);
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

const leadingSpace = (text: string): number => text.length - text.trimStart().length;

function shifted(match: PIIMatch, distance: number): PIIMatch {
  const { start, end } = match.position;
  return { ...match, position: { ...match.position, start: start + distance, end: end + distance } };
}

/** @param trimmed How much the page's text lacks at its beginning against the text of its blocks. */
function pageResult(
  layer: PageTextLayer,
  fullText: string,
  found: PIIMatch[],
  trimmed: number,
): PdfPageResult {
  const { pageNumber, textBlocks, rowText, itemText } = layer;
  const matches = found.map((match) => {
    const bboxes = findBboxForMatch(shifted(match, trimmed), textBlocks, rowText);
    return {
      ...match,
      pageNumber,
      meta: { ...match.meta, ...(bboxes?.length && { bboxes, bbox: bboxes[0] }) },
    };
  });
  return { pageNumber, fullText, rawFullText: itemText, textBlocks, matches };
}
