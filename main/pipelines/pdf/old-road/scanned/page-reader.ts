// The recognised items of each page: from the page cache where it has them, else from the OCR engine.

import { normalizeOcrDetectionText } from '#main/canonical/ocr-whitespace.ts';
import { propagateDocumentNameConsistency } from '#main/engine/names/known/name-consistency.ts';
import { runNerDirectPass } from '#main/engine/ner/ner-direct.ts';
import { supplementScannedOrgConsistency } from '#main/entities/organisations/document-org-consistency.ts';
import type { ScannedPageContext } from '#main/ocr/pages/match-location.ts';
import type { OcrItem } from '#main/ocr/pages/ocr-items.ts';
import { getOcrCache, setOcrCache } from '#main/ocr/pages/page-cache.ts';
import { recognizePageImage } from '#main/ocr/pages/page-recognition.ts';
import {
  buildOcrCachePage,
  buildOcrPageForManualRotation,
  linesInPicture,
  normalizeManualRotation,
  transformOcrCachePageFromRotatedToOriginal,
} from '#main/ocr/pages/page-records.ts';
import { buildScannedPdfOcrPageText } from '#main/ocr/pages/page-text.ts';
import { rethrowCancellation, throwIfOcrAborted } from '#main/ocr/runner/ocr-abort.ts';
import { renderPageImages } from '#main/pdf/render/page-images.ts';
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import { environment } from '#platform/environment.ts';
import type { OcrPage } from '#shared/ocr-page.ts';
import { report, reportPageStage, type ScannedRun } from './scanned-run.ts';

/**
 * Turns page pictures, one at a time, into recognised lines, a context for placing findings and a
 * record for the cache. `open` has to run before `read`, since it fills the map of cached pages
 * that `read` looks in, and `keep` comes last with the records that the caller collected. Two
 * flags gathered while reading decide whether `keep` stores them. An optional pass in `open` reads
 * the pages ahead, which fills the cache and gives the run its names and organisations before the
 * first page is searched.
 */
const PREWARM_DPI = 150;

/**
 * A recognition that reports no success comes back as an `error` text and isn't thrown, so callers
 * have to test which form they got.
 */
export type PageReading =
  { context: ScannedPageContext; record: OcrPage; confidence: number } | { error: string };

export class ScannedPageReader {
  readonly #run: ScannedRun;
  readonly #tempDir: string;
  /** The cache holds whole documents as they lie. */
  readonly #usesCache: boolean;
  #cached = new Map<number, OcrPage>();
  #hasNewPages = false;
  /**
   * Never reset: one page read by a fallback engine keeps the records of the whole document out of
   * the cache.
   */
  #hasFallenBack = false;

  constructor(run: ScannedRun, tempDir: string) {
    const { pageNumbers, manualPageRotations = {} } = run.options;
    this.#run = run;
    this.#tempDir = tempDir;
    // A list of page numbers, or a single rotation that doesn't normalise to zero, rules out both
    // looking up and storing. The map of cached pages then stays empty.
    this.#usesCache =
      !pageNumbers?.length && !Object.values(manualPageRotations).some(normalizeManualRotation);
  }

  async open(): Promise<void> {
    const run = this.#run;
    const { pageNumbers, cancelSignal } = run.options;
    // An entry ends the opening even if it lacks some pages, because `read` recognises those
    // itself.
    if (this.#usesCache && (await this.#lookUp())) return;
    const message = pageNumbers?.length ? '正在继续识别未完成页面…' : '正在启动OCR引擎，首次识别可能稍慢…';
    report(run, { type: 'start', stage: 'warmup', currentPage: 0, percent: 0, message });
    if (!this.#usesCache || run.targetPages.length < 2 || environment.MORVEK_SCANNED_PREWARM !== '1') return;
    await prewarmScannedPdfOcrAndSeeds(run, this.#tempDir).catch((error) =>
      rethrowCancellation(error, cancelSignal),
    );
    // Loads what the pass has just stored, so that `read` needn't run the engine again on the same
    // pages.
    await this.#lookUp();
  }

  async #lookUp(): Promise<boolean> {
    const { ocr, bufferHash, fileName } = this.#run;
    const entry = await getOcrCache(ocr.engine, bufferHash, fileName);
    // Without an entry the map is built from undefined and is empty, so later lookups miss and the
    // engine reads the page.
    this.#cached = new Map(entry?.pages.map((page) => [page.pageNumber, page]));
    return entry !== null;
  }

  async read(image: PdfPageImage, ordinal: number): Promise<PageReading> {
    const run = this.#run;
    const { manualPageRotations, skipBlankPageHeuristic, cancelSignal } = run.options;
    const { pageNumber } = image;
    const rotation = normalizeManualRotation(manualPageRotations?.[pageNumber]);
    const turned = await buildOcrPageForManualRotation(image, rotation);
    const cached = this.#cached.get(pageNumber);
    // A cached page counts only if its lines can be had for this picture. An empty list still
    // counts, since an array is truthy.
    const lines = cached && linesInPicture(cached, image);
    if (lines) {
      reportPageStage(run, ordinal, 'cache', `从缓存加载第 ${pageNumber} 页`);
      const confidence =
        lines.reduce((sum, line) => sum + (line.confidence ?? 0), 0) / Math.max(1, lines.length);
      return { ...describePage(image, turned, rotation, lines), confidence };
    }
    reportPageStage(run, ordinal, 'ocr', `OCR 第 ${pageNumber} 页`);
    const result = await recognizePageImage(run.ocr.runner, turned, {
      tempDir: this.#tempDir,
      skipBlankPageHeuristic,
      cancelSignal,
      onRetry: () => reportPageStage(run, ordinal, 'ocr', `第 ${pageNumber} 页 OCR 降档识别`),
    });
    // Noted before the test for success, so a fallback counts even when the page then fails.
    this.#hasFallenBack ||= result.engineFallback !== undefined;
    if (!result.success) return { error: result.error || '未知错误' };
    this.#hasNewPages = true;
    return { ...describePage(image, turned, rotation, result.texts), confidence: result.meta.avg_confidence };
  }

  async keep(records: OcrPage[]): Promise<void> {
    if (!this.#usesCache || !this.#hasNewPages || this.#hasFallenBack) return;
    const { ocr, bufferHash, fileName } = this.#run;
    await setOcrCache(ocr.engine, bufferHash, fileName, records);
  }
}

function describePage(
  image: PdfPageImage,
  turned: PdfPageImage,
  rotation: number,
  items: readonly OcrItem[],
) {
  // Without the picture: the context is kept to the end of the document.
  const { buffer: _buffer, ...page } = image;
  // The items lie in the turned picture, so the context carries that picture's size as its
  // coordinate size. Only the record is turned back, because the cache holds pages as they lie.
  const pageText = buildScannedPdfOcrPageText(items);
  const record = buildOcrCachePage(turned, items, pageText.text);
  return {
    context: {
      ...pageText,
      items,
      rotation,
      page,
      coordinateWidth: turned.width,
      coordinateHeight: turned.height,
    },
    record: transformOcrCachePageFromRotatedToOriginal(record, rotation, page.width, page.height),
  };
}

/** Reads all pages ahead, so that the names of the last page are known when the first one is searched. */
async function prewarmScannedPdfOcrAndSeeds(run: ScannedRun, tempDir: string): Promise<void> {
  const { ocr, targetPages, learned } = run;
  const { skipBlankPageHeuristic, cancelSignal } = run.options;
  const records: OcrPage[] = [];
  let isFitForCache = true;
  let ordinal = 0;
  for await (const image of renderPageImages(run.bytes, {
    pageNumbers: targetPages,
    dpi: PREWARM_DPI,
    cancelSignal,
  })) {
    reportPageStage(run, ++ordinal, 'ocr', `预读全文第 ${image.pageNumber} 页（提升同名实体识别）`);
    const how = { tempDir, skipBlankPageHeuristic, cancelSignal, retryFailedResult: true };
    const { success, texts, engineFallback } = await recognizePageImage(ocr.runner, image, how);
    // One failed page or one fallback keeps the whole set out of the cache, but the pages that
    // could be read still feed the names below.
    isFitForCache &&= success && !engineFallback;
    if (success) records.push(buildOcrCachePage(image, texts, buildScannedPdfOcrPageText(texts).text));
  }
  // An abort has to stop here, before a set that may be incomplete is stored as the whole
  // document.
  throwIfOcrAborted(cancelSignal);
  if (isFitForCache) await setOcrCache(ocr.engine, run.bufferHash, run.fileName, records);
  for (const { pageNumber, ocrText = '' } of records) {
    if (!ocrText.trim()) continue;
    const text = normalizeOcrDetectionText(ocrText).text || ocrText;
    const found = await runNerDirectPass(text);
    throwIfOcrAborted(cancelSignal);
    // The findings themselves are dropped after this loop. What lasts are the run's own stores of
    // names and organisations, which both calls receive.
    propagateDocumentNameConsistency(text, found, learned.names, pageNumber);
    supplementScannedOrgConsistency(text, found, learned.organisations, pageNumber);
  }
}
