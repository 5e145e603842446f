// How far the pages of a PDF file, or a picture, have been read. Replaced whole, like the other fields of a document.
import type { SealProgress } from '#bridge/contract/detection.ts';
import type { VisualType } from '#bridge/contract/visual-check.ts';
import type { PdfType } from '#renderer/review/pages/page-review-contract.ts';
import { pendingRecognitionPages } from '#renderer/review/policy/recognition-progress.ts';
import type { OcrCachePage } from '#shared/ocr-cache-pages.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import type { RepeatedImageGroup } from '#shared/workspace/documents.ts';

export interface PageReading {
  pdfType?: PdfType;
  /** 0 until it is known. */
  totalPages: number;
  /** The pages that have to be recognised, and those of them that were. */
  targetPages: readonly number[];
  completedPages: readonly number[];
  /** Their text, or some of it, was read from a picture. */
  recognizedPages: readonly number[];
  mode?: 'required' | 'supplement';
  cachePages: readonly OcrCachePage[];
  repeatedImageGroups: RepeatedImageGroup[];
  watermarks?: CanonicalDocumentSidecar['watermarks'];
  sealProgress?: SealProgress;
  /** The wanted checks that have not looked at every page. Of a PDF file, `sealProgress` tells about the seals. */
  uncheckedVisualTypes: readonly VisualType[];
  /** Of the run that is going on, in pages or in parts of a long picture. */
  stream: { processed: number; total: number; isSupplement: boolean };
  /** Runs that went on where an earlier one had ended. */
  retryCount: number;
}

export const NOTHING_READ: PageReading = {
  totalPages: 0,
  targetPages: [],
  completedPages: [],
  recognizedPages: [],
  cachePages: [],
  repeatedImageGroups: [],
  uncheckedVisualTypes: [],
  stream: { processed: 0, total: 0, isSupplement: false },
  retryCount: 0,
};

/** Nothing could read it. */
export const UNREAD_PICTURE: PageReading = { ...NOTHING_READ, targetPages: [1] };
export const UNCLEAR_PICTURE: PageReading = { ...UNREAD_PICTURE, recognizedPages: [1] };

export const unreadPagesOf = (
  { completedPages, targetPages, totalPages }: PageReading,
  deleted: readonly number[] = [],
): number[] => pendingRecognitionPages(completedPages, targetPages, totalPages, deleted, true);

/** Those of them that were recognised, but too blurred for it. Another run would read them no better. */
export function unclearPagesOf(reading: PageReading, deleted?: readonly number[]): number[] {
  const recognized = new Set(reading.recognizedPages);
  return unreadPagesOf(reading, deleted).filter((page) => recognized.has(page));
}

export const hasSourceWatermarks = ({ watermarks }: PageReading): boolean =>
  watermarks?.pages.some(({ operators }) => operators.length > 0) ?? false;
