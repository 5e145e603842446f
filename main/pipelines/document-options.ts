import type { DocumentType } from '#shared/document-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { InputDocumentKind } from '#shared/file-kinds.ts';
import type { OcrPage, ReadPicture } from '#shared/ocr-page.ts';
import type { PipelinePageCallback, PipelineProgressCallback } from './pipeline-events.ts';

export type DocumentKind = Exclude<InputDocumentKind, 'unsupported'>;

export interface DocumentOptions {
  cancelSignal?: AbortSignal;
  overrideDocType?: DocumentType;
  hint?: string;
  mode?: string;
  enablePseudonymization?: boolean;
  exportMapping?: boolean;
  mappingOutputPath?: string;
}

export interface ImageOptions extends DocumentOptions {
  onProgress?: PipelineProgressCallback;
}

export interface DocxOptions extends DocumentOptions {
  onProgress?: PipelineProgressCallback;
  onPageProcessed?: PipelinePageCallback;
  skipImageOcr?: boolean;
  imageOcrOnly?: boolean;
  matches?: PIIMatch[];
  /** What `matches` are applied to lacks these: "header_footer", "comment". */
  removedRegions?: readonly string[];
}

export interface PdfOptions extends DocumentOptions {
  /** Of which findings are wanted. What they are depends on the whole text, so the text pipeline reads all the same. */
  pageNumbers?: number[];
  /** Pages that an earlier run has recognised. */
  earlierPages?: OcrPage[];
  /** Pictures that an earlier run has recognised, on whichever page. */
  earlierPictures?: ReadPicture[];
  manualPageRotations?: Record<number, number>;
  onPageProcessed?: PipelinePageCallback;
  /** Pages that look blank are recognised too. */
  skipBlankPageHeuristic?: boolean;
  pdfDocumentTotalPages?: number;
}

export interface PdfTask {
  bytes: Uint8Array;
  fileName: string | undefined;
  onProgress: PipelineProgressCallback | undefined;
  options: PdfOptions;
}
