// What a road tells while it works.
import type { DesensitizationProgressEvent } from '#bridge/contract/detection.ts';
import type { PdfPageEventFields } from '#bridge/contract/pdf-detection.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

export interface PipelineProgress extends DesensitizationProgressEvent {
  pdfType?: string;
}

export type PipelineProgressCallback = (progress: PipelineProgress) => void;

/** A partial result of one page or stage; the service layer hands it on to the page. */
export interface PipelinePageEvent extends PdfPageEventFields {
  pageNumber: number;
  matches: PIIMatch[];
  totalPages?: number;
  ocrText?: string;
  processingTime?: number;
  phase?: string;
  [field: string]: unknown;
}

export type PipelinePageCallback = (event: PipelinePageEvent) => void | Promise<void>;
