// Findings for the page to show while the whole text is still being searched.
import { isLikelyCorruptHiddenPdfText } from '#main/engine/finishing/text-masking.ts';
import type { NerProgressCallback } from '#main/engine/ner/ner-direct.ts';
import { runStrategy } from '#main/pipelines/pdf/text/detection/run-strategy.ts';
import {
  joinPdfPages,
  locateTextPdfMatches,
  type PdfText,
  pageNumberOf,
  shiftMatch,
} from '#main/pipelines/pdf/text/pdf-text.ts';
import { elapsedOf, type TextPdfRun, throwIfCancelled } from '#main/pipelines/pdf/text/text-pdf-run.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { PdfSourcePage } from '#shared/pdf/source-page.ts';

/** A shorter document is searched whole before anybody has to wait. */
const LONG_DOCUMENT_PAGES = 40;
const EARLY_PAGES = 3;

export class PageStream {
  readonly #run: TextPdfRun;
  #lastPageSent = 0;
  #hasShownMatches = false;

  constructor(run: TextPdfRun) {
    this.#run = run;
  }

  /** Searches the first pages of a long document as they are read, until one of them has a finding. */
  async showEarly(page: PdfSourcePage, pageCount: number, offset: number): Promise<void> {
    const run = this.#run;
    const { engine, fileName, options } = run;
    const { pageNumber, text } = page;
    const isEarly = pageCount >= LONG_DOCUMENT_PAGES && pageNumber <= EARLY_PAGES && !this.#hasShownMatches;
    if (!isEarly || !options.onPageProcessed) return;
    this.#lastPageSent = pageNumber;
    if (isLikelyCorruptHiddenPdfText(text)) {
      return this.#send(
        pageNumber,
        pageCount,
        '',
        [],
        '发现不可用文本层，正在继续提取；该页将用图片文字识别检查',
      );
    }
    const alone = joinPdfPages([page]);
    const { strategy } = engine.router.selectStrategy(text, fileName, options.overrideDocType);
    const found = await runStrategy(run, strategy, text, {
      pageNumber,
      canJoinStructuredValue: alone.isWithinSameCell,
    });
    const matches = locateTextPdfMatches(engine.applyWorkspaceForceSkip(found), alone).map((match) =>
      shiftMatch(match, offset),
    );
    this.#hasShownMatches = matches.length > 0;
    const status = this.#hasShownMatches
      ? `已显示第 ${pageNumber} 页首批高亮，正在继续识别全文`
      : `正在快速识别第 ${pageNumber} / ${pageCount} 页`;
    await this.#send(pageNumber, pageCount, text, matches, status);
  }

  /** Sends each page when the name model has passed its end. */
  followNameModel(pdf: PdfText, corruptPages: ReadonlySet<number>): NerProgressCallback {
    const { pages, index } = pdf;
    const seen = new Set<string>();
    const waiting = new Map<number, PIIMatch[]>();
    return async ({ matches, processedTextEnd }) => {
      throwIfCancelled(this.#run);
      for (const match of locateTextPdfMatches(this.#run.engine.applyWorkspaceForceSkip(matches), pdf)) {
        const pageNumber = pageNumberOf(match);
        const key = `${match.type}:${match.position.start}:${match.position.end}:${match.original}`;
        if (pageNumber <= this.#lastPageSent || seen.has(key)) continue;
        seen.add(key);
        waiting.set(pageNumber, [...(waiting.get(pageNumber) ?? []), match]);
      }
      while (index.pageEnds[this.#lastPageSent] <= processedTextEnd) {
        const { pageNumber, text } = pages[this.#lastPageSent++];
        const status = `正在识别并定位第 ${pageNumber} / ${pages.length} 页`;
        if (corruptPages.has(pageNumber)) await this.#send(pageNumber, pages.length, '', [], status);
        else await this.#send(pageNumber, pages.length, text, waiting.get(pageNumber) ?? [], status);
        waiting.delete(pageNumber);
      }
    };
  }

  async #send(pageNumber: number, totalPages: number, ocrText: string, matches: PIIMatch[], status: string) {
    await this.#run.options.onPageProcessed?.({
      pageNumber,
      totalPages,
      ocrText,
      matches,
      processingTime: elapsedOf(this.#run),
      phase: 'page',
      streamKind: 'page',
      streamProcessedPages: pageNumber,
      streamTotalPages: totalPages,
      streamStatusText: status,
    });
  }
}
