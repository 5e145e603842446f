// What crosses the line between the back end and the thread that makes Markdown copies: plain data only.
import type { ApprovedConflict, MarkdownExportReport } from '#bridge/contract/export.ts';
import type { OfficeSourcePage } from '#main/office/legacy/page-map.ts';
import type { ConvertedWordFile, CroppedPicture } from '#shared/docx/masking-run.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import type { StructureLayoutBlock } from './structure-layout.ts';

export type MarkdownExportStage = 'anchor' | 'render' | 'verify';
export type MarkdownSourceKind = 'docx' | 'text-pdf' | 'scanned-pdf' | 'mixed-pdf' | 'image';
export type MarkdownRendererKind = 'legacy' | 'canonical-v2' | 'safe-flat' | 'markitdown';

interface SourcePageLabel {
  pageNumber: number;
  label: string | null;
}

export type MaskedWordFile = Pick<
  MarkdownExportRequest,
  'sanitizedSourceBuffer' | 'converted' | 'croppedPictures'
>;

export interface MarkdownExportRequest {
  sourceKind: MarkdownSourceKind;
  fileName: string;
  sourceBuffer?: Uint8Array;
  /** Word: the copy that the masking with formatting kept has written. */
  sanitizedSourceBuffer?: Uint8Array;
  /** Word: the same as Markdown, if the masking has written it. */
  converted?: ConvertedWordFile;
  /** Word: the pictures of which the masked copy holds only a part. */
  croppedPictures?: CroppedPicture[];
  /** Word: all three while the masking still runs. The work on the text needn't wait for it. */
  maskedFile?: Promise<MaskedWordFile>;
  /** Word: what the user had removed, by the region that the findings in it have. */
  removedRegions?: string[];
  canonicalDocument?: CanonicalDocumentSidecar;
  /** What the offsets of the matches refer to. */
  originalText: string;
  matches: PIIMatch[];
  approvedConflicts?: ApprovedConflict[];
  preserveSourcePages: boolean;
  officeSourcePages?: OfficeSourcePage[];
  fullStar: boolean;
  allowExpandedRedaction: boolean;
  /** Texts that the user chose to keep. */
  exemptedOriginals: string[];
  signal?: AbortSignal;
  onStage?: (stage: MarkdownExportStage) => void;

  // Found out on the way
  sourcePageLabels?: SourcePageLabel[];
  structureLayout?: StructureLayoutBlock[];
}

export interface MarkdownGateError {
  code: string;
  message: string;
  operationId?: string;
  pageNumber?: number;
}

export interface MarkdownCandidateFailure {
  renderer: MarkdownRendererKind;
  errors: MarkdownGateError[];
  /** A code, or what was thrown without one. */
  reason?: string;
}

export interface MarkdownSafetyResult {
  passed: boolean;
  operationCount: number;
  appliedOperationCount: number;
  coverage: number;
  outputSha256: string;
  deterministicSha256: string[];
  errors: MarkdownGateError[];
  warnings: string[];
  keptByDesignCount: number;
}

export interface MarkdownSanitizationSummary {
  mode: 'anchor-first' | 'safe-flat';
  operationCount: number;
  accountedOperationCount: number;
  overRedactedOperationCount: number;
  durationMs: number;
}

export interface MarkdownCandidateDiagnostics {
  renderer: MarkdownRendererKind;
  contentCoverage: number;
  missingUnitIndexes: number[];
  missingUnitCount: number;
  missingUnits: { index: number; pageNumber: number; start: number; end: number }[];
  errors: { code: string; pageNumber?: number; operationIndex?: number }[];
}

export interface MarkdownExportDiagnostics {
  unresolvedOperationIndexes: number[];
  unresolved: { operationIndex: number; pageNumber?: number; start?: number; end?: number; reason: string }[];
  candidates: MarkdownCandidateDiagnostics[];
  finalizationIssueCodes?: string[];
}

export interface MarkdownSafetyGateStats {
  mode: 'anchor-first' | 'legacy';
  evaluations: number;
  blocked: number;
  blockedByCode: Record<string, number>;
}

export interface MarkdownExportResult {
  success: boolean;
  report: MarkdownExportReport;
  renderer?: MarkdownRendererKind;
  markdown?: string;
  safety?: MarkdownSafetyResult;
  error?: string;
  candidateFailures: MarkdownCandidateFailure[];
  durationMs: number;
  conversionDurationMs?: number;
  peakMemoryBytes?: number;
  sanitization?: MarkdownSanitizationSummary;
  diagnostics?: MarkdownExportDiagnostics;
  unresolvedOperationIds?: string[];
  reviewOperationIds?: string[];
  /** The best of what was rejected, to be finished by hand. */
  draftMarkdown?: string;
  draftIssueCodes?: string[];
  safetyGateStats?: MarkdownSafetyGateStats;
}
