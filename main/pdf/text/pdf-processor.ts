// Finds personal data and amounts in the text layer of a PDF, by rules alone and in this process. For callers outside the
// application, which reads its documents in main/pipelines/pdf/. People and organisations want the name model and aren't
// found here, except in rule mode. The boxes are estimates: where a line has one font, a character or two may stick out.
import { lazily } from '#main/base/lazily.ts';
import { turnTaker } from '#main/base/long-work.ts';
import { buildPdfPageMappingIndex, findPdfPageIndexForOffset } from '#main/canonical/pdf/page-offsets.ts';
import { withMasks } from '#main/engine/finishing/match-masks.ts';
import { StrategyRouter } from '#main/engine/routing/document-type-router.ts';
import type { DetectionStrategy, StrategyContext } from '#main/engine/strategies/base-strategy.ts';
import { ContractStrategy } from '#main/engine/strategies/contract-strategy.ts';
import { LegalDocumentStrategy } from '#main/engine/strategies/legal-document-strategy.ts';
import { environment } from '#platform/environment.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { PdfTextBlock } from '#shared/pdf/source-page.ts';
import { askPdf } from '../library/pdf-document.ts';
import type { PdfDocument } from '../library/pdf-library.ts';
import { findBboxForMatch } from '../location/find-bbox-for-match.ts';
import { type PageTextLayer, readPageTextLayer, tidyPageText } from './page-text.ts';
import { OPEN_FAILURES } from './text-layer.ts';

const DOCUMENT_THRESHOLD = 0.5;
const ROUTED_PAGES = 3;

export interface PdfPageResult {
  pageNumber: number;
  fullText: string;
  rawFullText: string;
  textBlocks: PdfTextBlock[];
  matches: PIIMatch[];
}

export class PdfProcessor {
  readonly ensureStrategies = lazily(() => {
    const legal = new LegalDocumentStrategy();
    const contract = new ContractStrategy();
    return new StrategyRouter(
      { judgment: legal, complaint: legal, reply: legal, contract, default: legal },
      { docThreshold: DOCUMENT_THRESHOLD },
    );
  });

  processPdf(bytes: Uint8Array): Promise<PdfPageResult[]> {
    const detect = (document: PdfDocument) =>
      environment.PDF_FULL_TEXT_MODE === 'false'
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
    const { strategy } = this.ensureStrategies().selectStrategy(fullText);
    const index = buildPdfPageMappingIndex(pages);
    for (const match of findMatches(strategy, fullText)) {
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
    const { strategy } = this.ensureStrategies().selectStrategy(beginning);
    const results: PdfPageResult[] = [];
    for await (const pageNumber of pageNumbers(document.numPages)) {
      results.push(await this.processPage(document, pageNumber, strategy));
    }
    return results;
  }

  /** Without a strategy, the page's own text chooses one. */
  async processPage(
    document: PdfDocument,
    pageNumber: number,
    strategy?: DetectionStrategy,
  ): Promise<PdfPageResult> {
    const layer = await readPageTextLayer(document, pageNumber, false);
    const untrimmed = tidyPageText(layer.rowText);
    const fullText = untrimmed.trim();
    const chosen = strategy ?? this.ensureStrategies().selectStrategy(fullText).strategy;
    const found = findMatches(chosen, fullText, { pageNumber, totalPages: document.numPages });
    return pageResult(layer, fullText, found, leadingSpace(untrimmed));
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

const findMatches = (strategy: DetectionStrategy, text: string, context?: StrategyContext): PIIMatch[] =>
  withMasks(strategy.process(text, context), text);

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
