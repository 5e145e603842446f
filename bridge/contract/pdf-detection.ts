// What the detection of a PDF tells about its pages and about the recognition of their pictures.
import type { OcrPage } from '#shared/ocr-page.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import type { RepeatedImageGroup } from '#shared/workspace/documents.ts';

export type PdfOcrFailureReason = 'recognition' | 'render' | 'timeout' | 'unavailable';

export interface PdfOcrOutcome {
  /** The pages that had to be recognised. */
  targetPageNumbers: number[];
  completedPageNumbers: number[];
  failures: { pageNumber: number; reason: PdfOcrFailureReason }[];
}

export interface OcrWorkCount {
  total: number;
  completed: number;
  samples: number;
  elapsedMs: number;
}

/** From which the page works out how long the pictures in a text PDF will still take. */
export interface OcrWorkProgress {
  /** `superseded`: regions whose pages were all recognised whole. */
  region: OcrWorkCount & { superseded: number };
  fullPage: OcrWorkCount;
  /** Pages and regions that need no recognition of their own. */
  reuse: { total: number; completed: number };
  /** A page is being drawn. */
  preparing: boolean;
}

/** What the page events of a PDF carry besides their findings. */
export interface PdfPageEventFields {
  streamKind?: 'page' | 'supplement';
  streamProcessedPages?: number;
  streamTotalPages?: number;
  streamStatusText?: string;
  /** "required": pages come with their pictures recognised; "supplement": the pictures follow the text. */
  ocrMode?: 'required' | 'supplement';
  ocrCompleted?: boolean;
  ocrCachePage?: OcrPage;
  /** All text of the cached page is the file's own; none was read from a picture. */
  hasOnlyOwnText?: boolean;
  ocrFailureReason?: PdfOcrFailureReason;
  ocrTargetPageNumbers?: number[];
  ocrDocumentTotalPages?: number;
  ocrPlanKind?: 'region-first' | 'full-page';
  ocrEstimatedWorkUnits?: number;
  ocrPlannedRegionCount?: number;
  ocrRepeatedImageGroups?: RepeatedImageGroup[];
  ocrWorkProgress?: OcrWorkProgress;
  watermarks?: CanonicalDocumentSidecar['watermarks'];
}
