import type { OcrWorkProgress, PdfOcrOutcome } from '#bridge/contract/pdf-detection.ts';
import type { CanonicalSidecarSummary } from '#main/canonical/sidecar/sidecar-builder.ts';
import type { MaterialRoute } from '#main/engine/routing/material-route.ts';
import type { UnexaminedContent } from '#shared/docx/masking-run.ts';
import type { DocxImageScan, DocxOcrImageInfo } from '#shared/docx/pictures.ts';
import type { DocxStructuredInput } from '#shared/docx/structured-input.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import type { RepeatedImageGroup } from '#shared/workspace/documents.ts';

export interface CanonicalSidecarDebug {
  cachePath: string;
  summary: CanonicalSidecarSummary;
}

/** What every document pipeline answers, whatever the kind of its document. */
export interface DocumentResult {
  fileName: string;
  fileType: string;
  success: boolean;
  matches: PIIMatch[];
  processingTime: number;
  error?: string;
  errorCode?: string;
  originalText?: string;
  desensitizedText?: string;
  route?: MaterialRoute;
  canonicalDocument?: CanonicalDocumentSidecar;
  canonicalDocumentDebug?: CanonicalSidecarDebug;
}

export interface ImageResult extends DocumentResult {
  /** The masked picture as PNG, under the field name that all masked files share. */
  pdfBuffer?: Uint8Array;
  /** These checks failed, so the picture may hold such marks although none was found. */
  uncheckedVisualTypes?: ('seal' | 'signature')[];
}

/** The work that went into reading the pages of a PDF. */
export interface PdfSourceStats {
  version: string;
  pages: number;
  analyzedPages: number;
  sampledPages: number;
  ocrPages: number;
  /** Regions that no cache knew, whoever answered them. */
  ocrCalls: number;
  reusedRegions: number;
  hiddenItems: number;
  watermarkItems: number;
  annotations: number;
  signatures: number;
  analysisMs: number;
  rasterMs: number;
  ocrMs: number;
  fusionMs: number;
  canonicalFallbacks: number;
}

export interface PdfResult extends DocumentResult {
  pdfBuffer?: Uint8Array;
  pages_total?: number;
  pages_processed?: number;
  dpi_used?: number;
  signature_seal_count?: number;
  ocr_similarity?: number;
  ocrRepeatedImageGroups?: RepeatedImageGroup[];
  ocrWorkProgress?: OcrWorkProgress;
  pdfOcrOutcome?: PdfOcrOutcome;
  pdfSourceStats?: PdfSourceStats;
}

export interface DocxResult extends DocumentResult {
  hasHeaderFooter?: boolean;
  docxStructuredInput?: DocxStructuredInput;
  docxImageScan?: DocxImageScan;
  unexaminedContent?: UnexaminedContent;
  docxAdapterShadow?: unknown;
  _ocrImageInfos?: DocxOcrImageInfo[];
  _readPicturePaths?: string[];
}
