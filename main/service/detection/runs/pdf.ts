/*
 * Runs the detection of one PDF on an engine that the caller hands in, and passes progress and
 * pages on while the run goes on. Each page goes through the runtime rules and a set of keys that
 * holds back repeated findings, and its OCR data goes into the cache at once. After the engine
 * returns, the cache is completed from the engine's own pages, and that has to come before it is
 * read for the result. A second road looks for seals alone and shares the pause hook and the page
 * number filter.
 */
import type { DetectOnlyResult, SealCheckResult } from '#bridge/contract/detection.ts';
import type { StoredOcrPage } from '#main/ocr/pages/ocr-data-cache.ts';
import type { DesensitizationEngine } from '#main/pipelines/desensitization-engine.ts';
import type { PdfTask } from '#main/pipelines/document-options.ts';
import type { PdfResult } from '#main/pipelines/document-results.ts';
import type { PipelinePageEvent } from '#main/pipelines/pipeline-events.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { OcrPage, ReadPicture } from '#shared/ocr-page.ts';
import { type DetectionRunResult, type DetectionTask, documentOptions } from './detection-run.ts';

/** The road of one PDF, around the engine of its task. */
export interface PdfDetector {
  processPdf(task: PdfTask): Promise<PdfResult>;
  lookupOcrPagesForBuffer(bytes: Uint8Array): Promise<StoredOcrPage[] | null>;
  restoreCompletedSealPages(pageNumbers: readonly number[]): void;
  getSealProgress(): DetectOnlyResult['sealProgress'];
  pauseSealDetection(): void;
}

export async function detectPdf(task: DetectionTask, pdf: PdfDetector): Promise<DetectionRunResult> {
  const { running, events, fileName, bytes, request, ocr, ocrPagesKey } = task;
  // Set before the run starts, so that a pause that comes meanwhile finds the engine.
  running.pauseSealDetection = () => pdf.pauseSealDetection();
  if (Array.isArray(request.completedSealPages)) pdf.restoreCompletedSealPages(request.completedSealPages);
  const recognizedPages = new Set<number>();
  const sent = new Set<string>();
  events.progress({ fileName, type: 'start', stage: 'init', percent: 0, message: '开始分析PDF…' });
  const result = await pdf.processPdf({
    bytes,
    fileName,
    onProgress: (progress) => events.progress({ ...progress, fileName }),
    options: {
      ...documentOptions(task),
      mode: 'detect-only',
      pageNumbers: request.pageNumbers,
      earlierPages: earlierPagesOf(task),
      earlierPictures: earlierPicturesOf(task),
      manualPageRotations: request.manualPageRotations,
      onPageProcessed: (page) => {
        try {
          passPageOn(task, page, recognizedPages, sent);
        } catch {
          // The page's findings come with the answer as well.
        }
      },
    },
  });
  // A run with failed pages still ends as done at 100 percent, and only the message tells the
  // difference. A missing or empty list counts as complete.
  const failures = result.pdfOcrOutcome?.failures;
  events.progress({
    fileName,
    type: 'done',
    stage: 'finalize',
    percent: 100,
    message: failures?.length ? '部分图片页未完成，请查看失败页并重试' : 'PDF分析完成',
  });
  // Has to finish before the cache is read below, or the result would lack the pages that only the
  // engine knows.
  await keepRecognizedPages(task, pdf);
  const ocrPages = ocr?.pages.get(ocrPagesKey);
  return { result, ocrPages, recognizedPages, sealProgress: pdf.getSealProgress() };
}

/** What was read of a page before it was turned doesn't hold any more, and the request doesn't name it. */
function earlierPagesOf({ request, ocr, ocrPagesKey }: DetectionTask): OcrPage[] {
  const known = new Set(pageNumbersOf(request.recognizedPages));
  const pages = known.size > 0 ? (ocr?.pages.get(ocrPagesKey) ?? []) : [];
  // With pages 1 and 3 named and 1, 2 and 3 stored, where 3 has no lines, page 1 alone is
  // returned.
  return pages.filter((page): page is OcrPage => known.has(page.pageNumber) && page.lines !== undefined);
}

/** Of every page: they are known by their pixels, so one that was turned since has others. */
function earlierPicturesOf({ ocr, ocrPagesKey }: DetectionTask): ReadPicture[] {
  return (ocr?.pages.get(ocrPagesKey) ?? []).flatMap(({ pictures = [] }) => pictures);
}

/** The tables and the text as a whole bring again what their pages have brought. */
function isSentFirst({ type, original, position, meta }: PIIMatch, sent: Set<string>): boolean {
  // The same name at two positions makes two keys. The masked text is no part of the key, so a
  // repeat with another replacement is still held back.
  const key = JSON.stringify([type, original, position, meta.pageNumber, meta.bboxes ?? meta.bbox]);
  // Adding returns the set, which is truthy, so the first call with a key both records it and
  // answers true.
  return !sent.has(key) && !!sent.add(key);
}

function passPageOn(
  task: DetectionTask,
  event: PipelinePageEvent,
  recognizedPages: Set<number>,
  sent: Set<string>,
): void {
  const { rules, events, fileName, ocr, ocrPagesKey } = task;
  const { ocrCachePage, ...page } = event;
  const matches = rules.applyToStreamed(page.matches).filter((match) => isSentFirst(match, sent));
  if (ocrCachePage && page.ocrMode === 'required') {
    // A number that can't be parsed becomes NaN, fails the comparison and isn't recorded.
    const pageNumber = Number(page.pageNumber ?? ocrCachePage.pageNumber);
    if (pageNumber > 0) recognizedPages.add(Math.floor(pageNumber));
  }
  // Page by page, so that a cancelled run keeps what it has recognised.
  if (typeof ocrCachePage?.pageNumber === 'number') ocr?.pages.put(ocrPagesKey, ocrCachePage);
  events.page({
    ...page,
    fileName,
    matches,
    ocrCompleted: ocrCachePage !== undefined,
    ...(ocrCachePage && { ocrCachePage }),
  });
}

/** The engine may know pages of earlier runs. Those of this one have been kept as they came. */
async function keepRecognizedPages(
  { bytes, ocr, ocrPagesKey }: DetectionTask,
  pdf: PdfDetector,
): Promise<void> {
  if (!ocr) return;
  try {
    const pages = await pdf.lookupOcrPagesForBuffer(bytes);
    if (!pages?.length) return;
    // Stored pages come last in the map below and win: engine pages 1 and 2 with stored 2 and 5
    // give 1, the stored 2, and 5.
    const stored = ocr.pages.get(ocrPagesKey) ?? [];
    const byNumber = new Map([...pages, ...stored].map((page) => [page.pageNumber, page]));
    ocr.pages.set(
      ocrPagesKey,
      [...byNumber.values()].sort((a, b) => a.pageNumber - b.pageNumber),
    );
  } catch {
    // Review then recognises what is missing.
  }
}

function pageNumbersOf(values: unknown): number[] {
  // For example, [1, '2', 0, 2.5, 3] becomes [1, 3], and a value that is no array becomes an empty
  // list.
  return Array.isArray(values) ? values.filter((value) => Number.isInteger(value) && value > 0) : [];
}

export async function detectMissingSeals(
  task: DetectionTask,
  seals: Pick<DesensitizationEngine, 'pauseSealDetection' | 'detectPdfSealsOnly'>,
): Promise<SealCheckResult> {
  const { running, events, request, fileName, bytes, cancelSignal } = task;
  running.pauseSealDetection = () => seals.pauseSealDetection();
  const result = await seals.detectPdfSealsOnly({
    bytes,
    completedPages: pageNumbersOf(request.completedSealPages),
    excludedPages: pageNumbersOf(request.excludedSealPages),
    pageNumbers: request.pageNumbers,
    cancelSignal,
    onStatus: (message) => events.progress({ fileName, type: 'page', stage: 'finalize', message }),
  });
  // A cancelled check ends here with an error, even when the engine has returned a result.
  throwIfAborted(cancelSignal);
  return result;
}
