// What the export of a document as Markdown needs of the conversion.
import type {
  ApprovedConflict,
  MarkdownExportReport,
  MarkdownReviewTarget,
} from '#bridge/contract/export.ts';
import type { SafetyGateStats } from '#main/engine/diagnostic-counters.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';

export type MarkdownExportStage = 'anchor' | 'render' | 'verify';

export interface MarkdownExportRequest {
  sourceKind: 'docx' | 'text-pdf' | 'scanned-pdf' | 'mixed-pdf' | 'image';
  fileName: string;
  sourceBuffer?: Uint8Array;
  /** Word: the copy that the masking with formatting kept has written. */
  sanitizedSourceBuffer?: Uint8Array;
  canonicalDocument?: CanonicalDocumentSidecar;
  /** What the offsets of the matches refer to. */
  originalText: string;
  matches: PIIMatch[];
  approvedConflicts?: ApprovedConflict[];
  preserveSourcePages: boolean;
  officeSourcePages?: unknown;
  fullStar: boolean;
  allowExpandedRedaction: boolean;
  /** Texts that the user chose to keep. */
  exemptedOriginals: string[];
  signal?: AbortSignal;
  onStage?: (stage: MarkdownExportStage) => void;
}

export interface MarkdownCandidateFailure {
  renderer?: string;
  errors?: { code: string }[];
  reason?: string;
}

export interface MarkdownExportResult {
  success: boolean;
  report: MarkdownExportReport;
  markdown?: string;
  renderer?: string;
  error?: string;
  durationMs: number;
  conversionDurationMs?: number;
  peakMemoryBytes?: number;
  safety?: { outputSha256?: string };
  sanitization?: MarkdownSanitization;
  diagnostics?: { finalizationIssueCodes?: string[]; [field: string]: unknown };
  candidateFailures?: MarkdownCandidateFailure[];
  safetyGateStats?: SafetyGateStats;
  reviewTargets?: MarkdownReviewTarget[];
  reviewOperationIds?: string[];
  unresolvedOperationIds?: string[];
  draftMarkdown?: string;
  draftIssueCodes?: string[];
}

export interface MarkdownSanitization {
  mode: string;
  operationCount: number;
  accountedOperationCount: number;
  overRedactedOperationCount: number;
  durationMs: number;
}

export interface MarkdownConverter {
  export(request: MarkdownExportRequest): Promise<MarkdownExportResult>;
  normalizeReviewedMatchCoordinates(
    matches: readonly PIIMatch[],
    text: string,
    document: CanonicalDocumentSidecar | undefined,
  ): PIIMatch[];
  markdownFailureReport(failures: readonly MarkdownCandidateFailure[]): MarkdownExportReport;
  markdownWriteFailureReport(options: { beforeConversion: boolean }): MarkdownExportReport;
}
