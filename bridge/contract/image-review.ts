import type { PageBox, PlacedBox } from '#shared/geometry/boxes.ts';
import type { OcrCachePage } from '#shared/ocr-cache-pages.ts';
import type { OcrPage } from '#shared/ocr-page.ts';

export interface OcrPagesRequest {
  fileName: string;
  /** "source:" and the id of the source; the file name when absent. */
  ocrCacheKey?: string;
  /** Sent when the back end had none: it keeps the pages of some documents only. */
  keptPages?: readonly OcrCachePage[];
}

export interface OcrSearchRequest extends OcrPagesRequest {
  searchText: string;
  /** Counted from 0; all pages when absent. */
  pageIndex?: number;
}

export interface OcrSearchHit extends PlacedBox {
  /** Of a text that runs over several lines: its box on each. */
  bboxes?: PageBox[];
  ocrImageWidth?: number;
  ocrImageHeight?: number;
  matchedLine: string;
  matchedLineSearchStart: number;
  matchedLineSearchEnd: number;
}

/** In pixels of the canvas on which the page is drawn. */
export interface OcrRegionRequest extends OcrPagesRequest {
  pageNumber: number;
  canvasX: number;
  canvasY: number;
  canvasW: number;
  canvasH: number;
  canvasWidth: number;
  canvasHeight: number;
}

export interface OcrPageRequest extends OcrPagesRequest {
  pageNumber: number;
  /** With it, a page that is missing is recognised now. */
  pdfBuffer?: Uint8Array | ArrayBuffer;
  totalPages?: number;
  pageNumbers?: number[];
}

export interface ImageReviewRequests {
  'image-review:batch-search'(
    request: OcrSearchRequest,
  ):
    | { success: true; results: OcrSearchHit[]; checkedPageNumbers: number[] }
    | { success: false; error: string; errorCode?: 'OCR_PAGES_MISSING' };
  'image-review:get-ocr-page'(
    request: OcrPageRequest,
  ): { success: true; page: OcrPage } | { success: false; page: null };
  'image-review:ocr-region'(
    request: OcrRegionRequest,
  ): { success: true; text: string; ocrBbox: PageBox | null } | { success: false; text: '' };
  'image-review:clear-ocr-cache'(ocrCacheKey?: string): { success: true };
}
