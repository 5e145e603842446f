import type { Rect } from '#shared/geometry/boxes.ts';
import type { RegionAmountCandidate } from '#shared/pdf/region-amount-candidate.ts';

export interface RegionAmountRequest {
  requestId: string;
  /** "source:" and the id of the source, or the key of a document that has none. */
  ocrCacheKey: string;
  pageNumber: number;
  /** In shares of the page, 0 to 1. */
  region: Rect;
  /** Watermarks that the page has confirmed for the document. */
  watermarkHints?: string[];
  /** For a document that isn't registered, or no longer. */
  pdfBuffer?: Uint8Array | ArrayBuffer;
}

export interface RegionAmountResult {
  pageNumber: number;
  pageWidth: number;
  pageHeight: number;
  candidates: RegionAmountCandidate[];
  usedCropOcr: boolean;
  warning?: 'ocr_unavailable';
  failureCode?: string;
}

export interface PdfReviewRequests {
  'pdf-review:region-amounts'(
    request: RegionAmountRequest,
  ): { success: true; result: RegionAmountResult } | { success: false; code: string };
  'pdf-review:cancel-region-amounts'(requestId: string): void;
}
