import type { DetectOnlyRequest, DetectOnlyResult, SealCheckResult } from '#bridge/contract/detection.ts';
import type { StoredOcrPage } from '#main/ocr/pages/ocr-data-cache.ts';
import type { DocumentKind } from '#main/pipelines/document-options.ts';
import type { DocumentResult, DocxResult, ImageResult, PdfResult } from '#main/pipelines/document-results.ts';
import type { SourceOcrServices } from '#main/service/sources/source-ocr-pages.ts';
import type { RunningRequest } from '#main/service/tasks/long-tasks.ts';
import type { DocumentType } from '#shared/document-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { MarkdownSourceSidecar } from '#shared/markdown/source-sidecar.ts';
import type { PreparedEngine, TaskEvents } from '../detection-task.ts';

/** One document on its way through the engine. */
export interface DetectionTask extends PreparedEngine {
  request: Partial<DetectOnlyRequest>;
  running: RunningRequest;
  events: TaskEvents;
  fileName: string;
  bytes: Buffer;
  cancelSignal: AbortSignal;
  /** Where recognised pages are kept for later requests, and under which key. */
  ocr: SourceOcrServices | null;
  ocrPagesKey: string;
}

type EngineResult = DocumentResult &
  Partial<Omit<PdfResult & DocxResult & ImageResult, keyof DocumentResult | 'docxStructuredInput'>> &
  Pick<DocxResult, 'docxStructuredInput'>;

export interface DetectionRunResult {
  result: EngineResult;
  /** PDF, of which each run may read some pages: those recognised so far, and those that this run had to recognise. */
  ocrPages?: StoredOcrPage[];
  recognizedPages?: ReadonlySet<number>;
  /** PDF: a later run goes on with the other pages. */
  sealProgress?: DetectOnlyResult['sealProgress'];
  /** A Markdown file is masked in its source, which holds more than the text that is searched. */
  markdown?: {
    source: string;
    sidecar: MarkdownSourceSidecar;
    /** Parts findings that no single piece of the source can hold, and places them all in the source. */
    anchor(matches: PIIMatch[]): PIIMatch[];
  };
}

export interface DetectionRuns
  extends Record<DocumentKind, (task: DetectionTask) => Promise<DetectionRunResult>> {
  /** Searches the pages of a PDF whose seals an earlier run left. */
  missingSeals(task: DetectionTask): Promise<SealCheckResult>;
}

export function documentOptions({ request, cancelSignal }: DetectionTask) {
  const { overrideDocType, hint } = request;
  return { overrideDocType: overrideDocType as DocumentType | undefined, hint, cancelSignal };
}
