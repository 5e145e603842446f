import type { HiddenDataKind, UnexaminedContent, UnmaskedFinding } from '#shared/docx/masking-run.ts';
import type { DocxOcrImageInfo } from '#shared/docx/pictures.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import type { ReviewedPseudonymPlan } from '#shared/entities/reviewed-plan.ts';
import type { AmountDisplayOptions } from '#shared/export-gate/amount-display.ts';
import type { MarkdownSourceWriteReport } from '#shared/markdown/write-report.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import type { ExportMode, MaskStyle } from '#shared/profiles/desensitization-profile.ts';
import type { MarkdownReviewDraft } from '#shared/workspace/drafts.ts';
import type { Failure } from './envelope.ts';
import type { SourceRef } from './sources.ts';

/** An organisation whose name the user keeps. */
export interface OrgExemptionLedgerEntry {
  text?: string;
  category?: string;
  occurrences?: number;
  [field: string]: unknown;
}

/** Fingerprints of all that a Markdown export was reviewed with. */
export interface ReviewInputSnapshot {
  version: 1;
  sourceRefId: string;
  textSha256: string;
  canonicalSha256: string;
  scopeSha256: string;
}

/** Two reviewed operations that overlap, accepted as they are. */
export interface ApprovedConflict {
  key?: string;
  operationIds: string[];
  pageNumber?: number;
  relation?: 'contain' | 'overlap';
}

export interface DesensitizationApplyRequest {
  /** The same id never exports twice; a lost answer is fetched by it. */
  requestId?: string;
  sourceRef: SourceRef;
  fileName?: string;
  matches: PIIMatch[];
  reviewedPseudonymPlan?: ReviewedPseudonymPlan;
  pseudonymExportMode?: ExportMode;
  /** The back end chooses the pseudonyms; only without a reviewed plan. */
  enablePseudonymization?: boolean;
  maskStyle?: MaskStyle;
  outputDir?: string;
  outputPath?: string;
  /** This run has written there already. When it is missing now, its drive has gone. */
  existingFolder?: string;
  /** The user has agreed that a file at `outputPath` is replaced. Without it the new one gets a number. */
  replaceExisting?: boolean;
  /** What the file is named after in place of the source, whose name may tell the parties. */
  outputName?: string;
  exportMapping?: boolean;
  mappingOutputPath?: string;
  pseudonymTableName?: string;
  pseudonymTableScope?: 'single' | 'project';
  /** What the table of a project calls this document, where several have its name. */
  pseudonymSourceName?: string;
  skipInternalPseudonymMappingSave?: boolean;
  orgExemptionLedger?: OrgExemptionLedgerEntry[];
  amountTierDisplay?: Partial<AmountDisplayOptions>;

  // PDF
  pdfType?: string;
  removeSourceWatermarks?: boolean;
  pageRotations?: Record<number, number>;
  deletedPageNumbers?: number[];
  approvedConflicts?: ApprovedConflict[];
  _exportAsDocx?: boolean;

  // Word
  /** What was recognised in the pictures; of a reopened review the back end knows nothing else. */
  ocrImageInfos?: readonly DocxOcrImageInfo[];
  removeHeaderFooter?: boolean;
  removeImages?: boolean;
  removeComments?: boolean;
  commentHandlingMode?: 'keep' | 'remove' | 'anonymize';

  // Markdown, as the source or as the output
  _exportAsMarkdown?: boolean;
  markdownBlockerDecisions?: MarkdownReviewDraft['blockerDecisions'];
  markdownScanTextSha256?: string;
  reviewSnapshot?: ReviewInputSnapshot;

  // Pictures
  emptyIntersectionContext?: { route?: 'single' | 'batch'; session?: 'fresh_import' | 'restored' };

  reviewDocumentText?: string;
  /**
   * Word: the stretches of that text that stay readable although their text is masked elsewhere. With this list, also
   * an empty one, a match of the main text counts in paragraphs, tables and text boxes alike.
   */
  keptSpans?: TextSpan[];
  reviewCanonicalDocument?: CanonicalDocumentSidecar;
  /** PDF, pictures, Markdown: findings that the user deleted or exempted. Their places stay readable, whatever is masked elsewhere. */
  keptMatches?: PIIMatch[];
  /** No dialog: what would need one fails. */
  _nonInteractiveSave?: boolean;
}

export interface MarkdownFormatStatus {
  status?: 'preserved' | 'simplified' | 'plain-text';
  /** The share of the text that the output holds, from 0 to 1. */
  contentCoverage?: number;
  issues?: string[];
  [field: string]: unknown;
}

/** Whether the copy says where the pages of its source begin. */
export interface MarkdownSourcePagesStatus {
  status?: string;
  labeledPages?: number;
  message?: string;
  reasonCode?: string;
}

export interface MarkdownExportReport {
  status: 'success' | 'degraded' | 'failed';
  /** "MD-E" or "MD-W" and three digits. */
  issueCode?: string;
  diagnosticId: string;
  title: string;
  message: string;
  failedChecks?: string[];
  format?: MarkdownFormatStatus;
  sourcePages?: MarkdownSourcePagesStatus;
}

/** A reviewed match that stopped a Markdown export. */
export interface MarkdownReviewTarget {
  entityId: string;
  pageNumber?: number;
  start?: number;
  end?: number;
}

export type AmountAction = 'full_star' | 'amount_range' | 'amount_fuzz';

export interface ApplyResult extends DocxNotices {
  amountTierPolicy?: {
    policyVersion: 'a2-v1';
    action: Record<AmountAction, number>;
    display: AmountDisplayOptions;
    summary: { count: number; fallbackCount: number; unchangedCount: number };
  };
  orgExemption?: {
    policyVersion: 'orgcat-v2';
    totalKept: number;
    byCategory: Record<string, { entities: number; occurrences: number }>;
  };
  textLayerNotDeleted: false;
  /** Places that were masked because they show a confirmed text, though no mask of the review covered them. */
  addedMasks?: number;
  /** It isn't known what stands on some of the pages, so their masks could not be held against it. */
  hasUncheckedMasks?: true;
  /** Word: whether the layout was kept, else why not. */
  _formatPreserved: boolean;
  _formatPreserveError: string | null;
  _formatPreserveErrorType: string | null;
  /** Those that were written, unless they are just those of the request. */
  matches?: PIIMatch[];
  pseudonymMapping?: { tableName: string; mappingCount: number };
  markdownReport?: MarkdownExportReport;
  markdownSourceWriteReport?: MarkdownSourceWriteReport;
  legacyOfficeExport?: {
    extension: '.doc' | '.wps';
    engine: string;
    durationMs: number;
    verificationDurationMs: number;
  };
  /** A clean-up after a cancelled batch must leave the file: it took the place of an earlier one. */
  preserveOnCancel?: true;
}

export interface ApplySuccess {
  success: true;
  result: ApplyResult;
  /** Where the file is; not always where it was wanted. */
  outputPath: string;
  pseudonymMappingPath?: string;
}

export interface ApplyFailure {
  success: false;
  error: string;
  errorCode?: string;
  unclassifiedCode?: string;
  canceled?: true;
  /** What was written all the same, and could not or must not be deleted. */
  leftPaths?: string[];
  /** The folder that could not take the file. */
  targetFolder?: string;
  markdownReport?: MarkdownExportReport;
  markdownReviewTargets?: MarkdownReviewTarget[];
  /** Text that failed the checks, to be finished by hand. */
  markdownDraft?: string;
  markdownDraftIssueCodes?: string[];
}

export type ApplyAnswer = ApplySuccess | ApplyFailure;

export type ApplyResultAnswer =
  { state: 'unknown' | 'running' } | { state: 'completed'; receipt: ApplyAnswer };

export interface MarkdownExportStats {
  counts: { success: number; simplified: number; failed: number; cancelled: number; drafts: number };
  failures: { sourceKind: string; issueCode: string; count: number }[];
  /** Exports that succeeded after a first attempt had failed. */
  recoveredCount: number;
  ignoredLegacyCount: number;
  truncated: boolean;
}

interface SaveFileRequest {
  outputDir: string;
  fileName: string;
  content: string | Uint8Array;
  type?: string;
}

interface SaveReportRequest {
  outputDir: string;
  fileName: string;
  content: string;
}

export interface SaveMarkdownDraftRequest {
  requestId?: string;
  outputPath: string;
  content: string;
}

export type SaveFileAnswer = { success: true; outputPath: string } | Failure;
export type SaveReportAnswer = { success: true; reportPath: string } | Failure;

export interface ExportRequests {
  'desensitization:apply'(request: DesensitizationApplyRequest): ApplyAnswer;
  'desensitization:get-apply-result'(request: { requestId: string }): ApplyResultAnswer;
  'desensitization:cleanup-paths'(request: { paths: string[] }): { success: true; cleaned: number };
  'desensitization:get-markdown-export-stats'(): MarkdownExportStats;
  'desensitization:save-file'(request: SaveFileRequest): SaveFileAnswer;
  'desensitization:save-report'(request: SaveReportRequest): SaveReportAnswer;
  'desensitization:save-markdown-draft'(request: SaveMarkdownDraftRequest): SaveFileAnswer;
  'desensitization:get-markdown-draft-result'(request: { requestId: string }): SaveFileAnswer | null;
}

/** What the user has to be shown of a masked Word file. Each is there only when there is something to say. */
export interface DocxNotices {
  /** The file must not go out before these are dealt with. */
  unmaskedFindings?: UnmaskedFinding[];
  /** Pictures in the output that nobody has looked at; they may show what the text hides. */
  uncheckedImages?: number;
  keptComments?: number;
  /** Who is still named as the author of one. */
  commentAuthors?: string[];
  unexaminedContent?: UnexaminedContent;
  /** Embedded files that could not be searched and lost their content for it. */
  emptiedFiles?: number;
  /** Of `keptSpans`, those that could not be found in the file, and so were not spared. */
  unsparedPlaces?: number;
  /** The hosts to which links in the file lead. */
  linkedSites?: string[];
  removedHiddenData?: HiddenDataKind[];
}
