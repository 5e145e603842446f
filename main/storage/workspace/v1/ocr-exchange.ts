// Recognised pages travel between a plain workspace file and the cache that region searches use.

import { sha256 } from '#main/base/sha256.ts';
import { restoreOcrCachePages, serializeOcrCachePages } from '#shared/ocr-cache-pages.ts';
import type { OcrPage } from '#shared/ocr-page.ts';
import type { PdfOcrProgress, WorkspaceDocument } from '#shared/workspace/documents.ts';
import { normalizePdfOcrProgress } from '#shared/workspace/validate-progress.ts';

/** Recognised pages by file name. */
export interface OcrPageCache {
  /**
   * The key is a file name. Pages may come back in any order, since the merge sorts them.
   */
  get(key: string): readonly { pageNumber: number }[] | undefined;
  set(key: string, pages: OcrPage[]): void;
}

/** The cache knows only names, and every client has a "scan.pdf": this is the content that a page was read from. */
const contentOfPage = new WeakMap<object, string>();

/**
 * Puts a document's saved pages into the cache when its file is opened, each marked with the hash
 * of the source it belongs to.
 */
export function cacheOcrPages(document: WorkspaceDocument, source: Uint8Array, cache: OcrPageCache): void {
  if (document.fileKind === 'markdown') return;
  const pages = restoreOcrCachePages(document.detection.ocrCachePages);
  if (pages.length === 0) return;
  const content = sha256(source);
  // The mark hangs on the page object itself, so it is found again only if the cache gives back
  // the same objects.
  for (const page of pages) contentOfPage.set(page, content);
  cache.set(document.fileName, pages);
}

/** Changes the documents in place: each gets the pages that were recognised since its snapshot was made. */
export function mergeOcrPages(
  documents: readonly WorkspaceDocument[],
  sources: ReadonlyMap<string, Uint8Array>,
  cache: OcrPageCache,
): void {
  const namesakes = new Map<string, number>();
  for (const { fileName } of documents) namesakes.set(fileName, (namesakes.get(fileName) ?? 0) + 1);
  for (const document of documents) {
    if (document.fileKind === 'markdown') continue;
    const { detection, fileName } = document;
    // If two documents of the project share a name, neither gets cached pages, as the name can't
    // tell whose they are.
    const cached = (namesakes.get(fileName) === 1 && cache.get(fileName)) || [];
    const content = cached.length > 0 ? sha256(sources.get(document.id) ?? '') : '';
    // A page without a mark is accepted as this document's; a marked one must come from the same
    // bytes.
    const own = cached.filter((page) => (contentOfPage.get(page) ?? content) === content);
    // Later pairs win: saved pages 1 and 2 with cached pages 3 and 1 give the new 1, the saved 2
    // and the new 3.
    const byNumber = new Map(
      [...restoreOcrCachePages(detection.ocrCachePages), ...own].map((page) => [page.pageNumber, page]),
    );
    // Sorted as numbers, because the default order compares text and would put 10 before 2.
    const numbers = [...byNumber.keys()]
      .filter((number) => Number.isInteger(number) && number > 0)
      .sort((a, b) => a - b);
    if (numbers.length > 0)
      detection.ocrCachePages = serializeOcrCachePages(numbers.map((number) => byNumber.get(number)));
    else delete detection.ocrCachePages;
    if (document.fileKind === 'pdf' && detection.pdfOcrProgress) {
      detection.pdfOcrProgress = progressAfter(detection.pdfOcrProgress, numbers);
    }
  }
}

/**
 * Works out the progress anew from the pages at hand. With targets 1 and 3, pages 1 and 2 leave it
 * incomplete, and page 3 completes it.
 */
function progressAfter(progress: PdfOcrProgress, pageNumbers: readonly number[]): PdfOcrProgress {
  const { totalPages } = progress;
  const completed = new Set(pageNumbers.filter((number) => number <= totalPages));
  // An absent or empty target list means all pages from 1 to `totalPages`.
  const targets = progress.targetPageNumbers?.length
    ? [...new Set(progress.targetPageNumbers)].sort((a, b) => a - b)
    : Array.from({ length: totalPages }, (_, index) => index + 1);
  const isComplete = targets.every((number) => completed.has(number));
  return normalizePdfOcrProgress({
    ...progress,
    status: isComplete ? 'complete' : 'incomplete',
    controlState: isComplete ? 'complete' : (progress.controlState ?? 'running'),
    targetPageNumbers: targets,
    completedPageNumbers: [...completed],
    updatedAt: new Date().toISOString(),
  });
}
