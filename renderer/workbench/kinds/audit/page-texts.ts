// The text of a PDF file's pages, and the size of a picture, without a view.
import { remainingPageNumbers } from '#renderer/review/pages/geometry/page-numbers.ts';
import type { MetricsByPage, PageMetrics, TextPlace } from '#renderer/review/pages/surface-contract.ts';
import { openPdfFile } from '#renderer/views/pdf-review/surface/pdf-file.ts';
import { DocumentText } from '#renderer/views/pdf-review/surface/text/document-text.ts';
import { withPrintPlaces } from '#renderer/views/pdf-review/surface/text/print-places.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { readItemSource } from '#renderer/workbench/documents/source-bytes.ts';
import { keptOcrPagesOf } from '../pages/kept-ocr-pages.ts';

/**
 * The outcome of one search. A failed page doesn't reject the search but is counted, so the caller
 * can report the gap.
 */
export interface SearchedPages {
  metrics: MetricsByPage;
  places: TextPlace[];
  failedPages: number;
  /** Their own text says nothing, so that they have to be recognised. */
  garbledPages: number[];
}

/** A document's own text, opened for one search or for many. */
export interface OwnText {
  search(text: string): Promise<SearchedPages>;
  /**
   * Ends searches still running and the opened file; the text can't be searched afterwards.
   */
  close(): void;
}

export async function openPdfTextLayer(
  item: BatchItem,
  deletedPages: readonly number[],
  signal?: AbortSignal,
): Promise<OwnText> {
  const life = new AbortController();
  // Either the caller's abort or close ends the work.
  const ending = signal ? AbortSignal.any([signal, life.signal]) : life.signal;
  try {
    const file = await openPdfFile(await readItemSource(item), ending);
    // This object and garbledPages are filled while pages are read and shared by the results of
    // all searches.
    const metrics: Record<number, PageMetrics> = {};
    const garbledPages: number[] = [];
    const watermarks =
      item.pages.watermarks && new Map(item.pages.watermarks.pages.map((page) => [page.pageNumber, page]));
    const pages = new DocumentText({
      async read(pageNumber) {
        metrics[pageNumber] = await file.metrics(pageNumber);
        // If no watermarks were noted for the item, none is looked for; if some were, a page
        // missing from the notes is examined now.
        const watermark =
          watermarks && (watermarks.get(pageNumber) ?? (await file.findWatermark(pageNumber)));
        const read = await file.text(pageNumber, watermark);
        // Only after size, watermark and text are read, as all three need the page.
        file.release(pageNumber);
        return withPrintPlaces(read, () => keptOcrPagesOf(item));
      },
      versionOf: () => '',
      onGarbled: (pageNumber) => garbledPages.push(pageNumber),
    });
    const pageNumbers = remainingPageNumbers(file.pageCount, deletedPages);
    return {
      async search(text) {
        const { places, failedPages } = await pages.search(text, pageNumbers, ending);
        return { metrics, places, failedPages, garbledPages };
      },
      close: () => life.abort(),
    };
  } catch (error) {
    // Nobody gets a close to call after a failure, so what was opened is ended here.
    life.abort();
    throw error;
  }
}

/** The browser turns it by its EXIF orientation, as the view does. */
export async function measurePicture(item: BatchItem): Promise<MetricsByPage> {
  const picture = await createImageBitmap(new Blob([(await readItemSource(item)) as BlobPart]));
  const { width, height } = picture;
  // Size is read first, because a closed bitmap reports 0 by 0.
  picture.close();
  return { 1: { width, height } };
}
