// One PDF on its way through the scanned pipeline.
import type { LayoutToken } from '#main/canonical/document-tables/layout/layout-tokens.ts';
import type { NameRegistry } from '#main/engine/names/known/name-consistency.ts';
import type { StrategySelection } from '#main/engine/routing/document-type-router.ts';
import type { DocumentEntityRegistry } from '#main/entities/document-occurrences.ts';
import type { ScannedOrgRegistry } from '#main/entities/organisations/document-org-consistency.ts';
import type { ScannedPageContext } from '#main/ocr/pages/match-location.ts';
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import type { PdfOptions } from '#main/pipelines/document-options.ts';
import type { EngineServices } from '#main/pipelines/engine-services.ts';
import type { PdfEngine } from '#main/pipelines/pdf/text/text-pdf-pipeline.ts';
import type {
  PipelinePageEvent,
  PipelineProgress,
  PipelineProgressCallback,
} from '#main/pipelines/pipeline-events.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { OcrPage } from '#shared/ocr-page.ts';

export interface ScannedRun extends EngineServices {
  engine: PdfEngine;
  bytes: Uint8Array;
  bufferHash: string;
  /** Without its folder. */
  fileName: string;
  options: PdfOptions;
  onProgress: PipelineProgressCallback | undefined;
  targetPages: number[];
  documentPages: number;
  /** A masked PDF is wanted. */
  isExport: boolean;
  /** What the pages so far have taught. */
  learned: {
    names: NameRegistry;
    organisations: ScannedOrgRegistry;
    occurrences: DocumentEntityRegistry;
    selection?: StrategySelection;
    routeHint?: string;
    /** Of the page before: a table may go on from there. */
    tokens: LayoutToken[];
    signatureCount: number;
  };
}

/** A page that has been through the pipeline. */
export interface ScannedPage {
  pageNumber: number;
  text: string;
  /** With positions in the page's text. */
  matches: PIIMatch[];
  visualMatches: PIIMatch[];
  /** Neither is there for a page that could not be read. */
  context?: ScannedPageContext;
  record?: OcrPage;
  /** The masked picture, for an export. */
  output?: PdfPageImage;
}

export function report(run: ScannedRun, progress: Partial<PipelineProgress>): void {
  try {
    run.onProgress?.({
      fileName: run.fileName,
      type: 'page',
      totalPages: run.targetPages.length,
      ...progress,
    });
  } catch {
    // Nobody may be listening any more; the document is still wanted.
  }
}

/** The ordinal counts the target pages from 1. */
export function reportPageStage(run: ScannedRun, ordinal: number, stage: string, message: string): void {
  const done = stage === 'page-done' ? ordinal : ordinal - 1;
  report(run, {
    stage,
    message,
    currentPage: ordinal,
    percent: Math.floor((done / run.targetPages.length) * 100),
  });
}

export async function sendPage(run: ScannedRun, event: PipelinePageEvent): Promise<void> {
  await run.options.onPageProcessed?.({
    totalPages: run.targetPages.length,
    processingTime: 0,
    phase: 'page',
    streamKind: 'page',
    streamTotalPages: run.targetPages.length,
    ocrMode: 'required',
    ocrTargetPageNumbers: run.targetPages,
    ocrDocumentTotalPages: run.documentPages,
    ...event,
  });
}

/** For what comes again with the result. */
export function offerPage(run: ScannedRun, event: PipelinePageEvent): Promise<void> {
  return sendPage(run, event).catch(() => {});
}
