import type { DocumentType, MaterialRouteRecord } from '#shared/document-type.ts';
import type { UnexaminedContent } from '#shared/docx/masking-run.ts';
import type { DocxImageScan, DocxOcrImageInfo } from '#shared/docx/pictures.ts';
import type { DocxStructuredInput } from '#shared/docx/structured-input.ts';
import type { KnownName, NameInText } from '#shared/entities/known-names.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { MarkdownBlocker, MarkdownSourceSidecar } from '#shared/markdown/source-sidecar.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import type { RuleSetV1, WorkspaceCorrection } from '#shared/user-rules/rule-set.ts';
import type { RepeatedImageGroup } from '#shared/workspace/documents.ts';
import type { OcrWorkProgress, PdfOcrOutcome, PdfPageEventFields } from './pdf-detection.ts';
import type { SourceRef } from './sources.ts';

interface EngineRequest {
  requestId?: string;
  sourceRef: SourceRef;
  /** Shown in place of the registered name. */
  fileName?: string;
  /** Groups the requests that one rule update reaches. */
  sessionId?: string;
  enabledRules: string[];
  overrideDocType?: DocumentType;
  materialRouteKey?: string;
  /** null: no rule set; absent: the active one. */
  ruleSetSnapshot?: RuleSetV1 | null;
  workspaceCorrections?: WorkspaceCorrection[];
}

export interface DetectOnlyRequest extends EngineRequest {
  /** "screenshot" marks pictures of a screen. */
  hint?: string;
  /** When the name model fails, the findings of the rules will do: somebody reviews them. */
  acceptsRulesAlone?: boolean;
  /** PDF: the pages whose findings and visual checks are wanted; all when absent. */
  pageNumbers?: number[];
  /** PDF: pages that an earlier run has read. What is stored of them need not be recognised again. */
  recognizedPages?: number[];
  /** PDF: degrees by page number. */
  manualPageRotations?: Record<number, number>;
  /** PDF: pages whose seals were found before. */
  completedSealPages?: number[];
  excludedSealPages?: number[];
  /** PDF: only looks for the seals that are missing. */
  sealsOnly?: boolean;
  recognizeDocxImages?: boolean;
}

export interface DetectionFailure {
  success: false;
  error: string;
  errorCode?: string;
  canceled?: true;
}

/** Present while the application runs from its sources, to explain a result. */
interface DetectionDiagnostics {
  minimalDetectionResult?: unknown;
  matchIntegrityReport?: unknown;
  canonicalDocumentDebug?: unknown;
}

export interface DetectOnlyResult extends DetectionDiagnostics {
  success: boolean;
  error?: string;
  errorCode?: string;
  originalText?: string;
  matches: PIIMatch[];
  route?: MaterialRouteRecord;
  fileName: string;
  /** Rules of the administrator that should be in force and could not be read: their texts were not looked for. */
  missingRulePacks?: string[];
  /** The name model has failed: people, organisations and addresses were found by rules alone. */
  hasOnlyRules?: true;
  /** Of all runs of this source so far. */
  canonicalDocument?: CanonicalDocumentSidecar;

  // PDF
  pdfOcrOutcome?: PdfOcrOutcome;
  sealProgress?: SealProgress;
  ocrRepeatedImageGroups?: RepeatedImageGroup[];
  ocrWorkProgress?: OcrWorkProgress;

  // Pictures
  /** These checks failed: the user has to look for such marks himself. */
  uncheckedVisualTypes?: ('seal' | 'signature')[];

  // Word
  hasHeaderFooter?: boolean;
  docxStructuredInput?: DocxStructuredInput;
  docxImageScan?: DocxImageScan;
  unexaminedContent?: UnexaminedContent;
  ocrImageInfos: DocxOcrImageInfo[];

  // Markdown
  markdownSource?: string;
  markdownSourceSidecar?: MarkdownSourceSidecar;
  markdownBlockers: MarkdownBlocker[];
}

export interface SealProgress {
  status: 'deferred' | 'complete';
  completedPageNumbers: number[];
  /** Of those that are left: no check can find all seals on pages so large. */
  oversizePageNumbers?: number[];
}

/** Of a request with `sealsOnly`. */
export interface SealCheckResult {
  success?: boolean;
  matches: PIIMatch[];
  sealProgress?: SealProgress;
  sealWarning?: string;
}

export type RecognizeDocxImagesRequest = EngineRequest;

export interface DocxImageResult extends Omit<DetectionDiagnostics, 'minimalDetectionResult'> {
  success: true;
  originalText?: string;
  matches: PIIMatch[];
  fileName: string;
  route?: MaterialRouteRecord;
  docxStructuredInput: DocxStructuredInput | null;
  canonicalDocument: CanonicalDocumentSidecar | null;
  docxImageScan?: DocxImageScan;
  ocrImageInfos: DocxOcrImageInfo[];
}

export interface DetectRouteRequest {
  sourceRef: SourceRef;
  fileName?: string;
  overrideDocType?: DocumentType;
}

export interface DetectRouteAnswer {
  success: boolean;
  route?: MaterialRouteRecord;
  error?: string;
  errorCode?: string;
}

/** A file that is detected and masked in one go. */
export interface ProcessFileRequest {
  filePath: string;
  enabledRules: string[];
  enableOCR: boolean;
  outputDir?: string;
  mode?: string;
  matches?: PIIMatch[];
  overrideDocType?: DocumentType;
  hint?: string;
  enablePseudonymization?: boolean;
  exportMapping?: boolean;
  mappingOutputPath?: string;
  /** Entity types of which every character is hidden. */
  fullRedactRules?: string[];
}

export interface ProcessedFile {
  fileName: string;
  fileType: string;
  success: boolean;
  matches: PIIMatch[];
  originalFilePath: string;
  error?: string;
  originalText?: string;
  desensitizedText?: string;
  /** The masked file of a PDF or picture. */
  pdfBuffer?: Uint8Array;
  matchIntegrityReport?: unknown;
  __restricted?: {
    detected: boolean;
    reason: 'none' | 'encrypted' | 'permission-limited';
    strategy: 'none' | 'screenshot-rerender';
    dpi_used?: number;
  };
}

export type ProcessFileAnswer =
  { success: true; result: ProcessedFile } | { success: false; error: string; result?: ProcessedFile };

interface RuntimeRuleRequest {
  requestId?: string;
  sessionId?: string;
  entityType: string;
  pattern: string;
  scope?: 'project' | 'spot' | 'file';
  ruleType?: 'whitelist' | 'blacklist';
}

export type RuntimeRuleAnswer =
  | { success: false; error: string }
  | {
      success: true;
      requestId: string;
      sessionId: string;
      scope: 'project' | 'spot' | 'file';
      ruleType: 'whitelist' | 'blacklist';
      appliedToTasks: number;
      added?: boolean;
      whitelistApplied?: number;
      deprecated?: true;
      immediateOnly?: true;
    };

export type CancelAnswer =
  { success: true; canceled: boolean; requestId: string } | { success: false; error: string };

export interface ResourceDiagnostics {
  sourceRefs: number;
  canonicalDocuments: number;
  managedSourcePaths: string[];
  engineOcrCache: { files: number; estimatedBytes: number; maxBytes: number };
  ocrDataCache?: { files: number; estimatedBytes: number; maxBytes: number };
}

export interface DetectionRequests {
  'desensitization:detect-only'(
    request: DetectOnlyRequest,
  ): DetectOnlyResult | SealCheckResult | DetectionFailure;
  'desensitization:recognize-docx-images'(
    request: RecognizeDocxImagesRequest,
  ): DocxImageResult | DetectionFailure;
  'desensitization:detect-route-only'(request: DetectRouteRequest): DetectRouteAnswer;
  'desensitization:find-known-names'(request: {
    texts: readonly string[];
    known: readonly KnownName[];
  }): NameInText[][];
  /** `names` are those of files and folders, without their extensions. */
  'desensitization:find-names-in-file-names'(
    request: Pick<EngineRequest, 'materialRouteKey' | 'ruleSetSnapshot' | 'workspaceCorrections'> & {
      names: readonly string[];
    },
  ): KnownName[];
  'desensitization:process-file-main'(request: ProcessFileRequest): ProcessFileAnswer;
  'desensitization:pause-seals'(request: {
    requestId: string;
  }): { success: true } | { success: false; error: string };
  'desensitization:cancel'(request: { requestId: string }): CancelAnswer;
  'desensitization:update-runtime-rules'(request: RuntimeRuleRequest): RuntimeRuleAnswer;
  'desensitization:get-resource-diagnostics'(): ResourceDiagnostics;
}

/** In pixels of the upright picture. */
export interface ImagePreviewBox {
  id: string;
  type: string;
  text: string;
  x: number;
  y: number;
  width: number;
  height: number;
  source: 'progress';
}

/** How far a long request is. Pipelines add fields of their own. */
export interface DesensitizationProgressEvent {
  requestId?: string;
  fileName?: string;
  type: string;
  stage?: string;
  percent?: number;
  message?: string;
  currentPage?: number;
  totalPages?: number;
  etaSeconds?: number;

  /** Long pictures: what was found in the part that was read last. */
  previewBBoxes?: ImagePreviewBox[];

  // Exports
  sequence?: number;
  heartbeatAt?: number;

  // Markdown: the document before anything is found in it, then the findings as they come
  markdownSource?: string;
  markdownScanText?: string;
  markdownSourceSidecar?: MarkdownSourceSidecar;
  markdownBlockers?: MarkdownBlocker[];
  processedTextEnd?: number;
  totalTextLength?: number;
  matches?: PIIMatch[];
}

/** The findings of one page or stage while the rest is still being read. */
export interface PageProcessedEvent extends PdfPageEventFields {
  requestId?: string;
  fileName: string;
  pageNumber: number;
  matches: PIIMatch[];
  totalPages?: number;
  ocrText?: string;
  phase?: string;
  processingTime?: number;
  [field: string]: unknown;
}

export interface DetectionEvents {
  'desensitization:progress': DesensitizationProgressEvent;
  'desensitization:page-processed': PageProcessedEvent;
}
