import type {
  ApprovedConflict,
  MarkdownExportReport,
  MarkdownReviewTarget,
} from '#bridge/contract/export.ts';
import type { SafetyGateStats } from '#main/engine/diagnostic-counters.ts';
import type { PipelineProgressCallback } from '#main/pipelines/pipeline-services.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { codedError } from '../coded-error.ts';

/*
 * The writers that exports call and that other subsystems own. Each is plugged in by the start-up code with
 * `plugInExportServices`. An export whose writer isn't there is refused before anything is written.
 */

// Protected pseudonym tables

export interface PseudonymTableRequest {
  matches: PIIMatch[];
  sourceFile: string;
  sourceFiles?: string[];
  tableName?: string;
  scope: 'single' | 'project';
}

export interface SavedPseudonymTable {
  filePath: string;
  tableName: string;
  mappingCount: number;
}

/** Several pseudonyms that were written as one, and the text that they cover together. */
export interface PseudonymGroup {
  token: string;
  original: string;
}

export interface PseudonymTableServices {
  /** Tables are stored encrypted under it. */
  keyHierarchy: { status(): { configured: boolean } | Promise<{ configured: boolean }> };
  save(table: PseudonymTableRequest): Promise<SavedPseudonymTable>;
  /** Replaces the occurrences of a saved table by those that the export really wrote. */
  updateOccurrences(tablePath: string, occurrences: readonly PseudonymGroup[]): Promise<void>;
  findOverlappingPseudonymGroups(text: string, matches: readonly PIIMatch[]): PseudonymGroup[];
}

// PDF and pictures

export interface SecurePdfOptions {
  dpi?: number;
  adaptiveDpi?: boolean;
  pdfType?: string;
  pageRotations?: Record<number, number>;
  deletedPageNumbers?: number[];
  addWatermark?: boolean;
  removeSourceWatermarks?: boolean;
  enablePseudonymization?: boolean;
  maskStyle?: string;
  onProgress?: PipelineProgressCallback;
  cancelSignal?: AbortSignal;
}

export interface SecurePdfServices {
  /** A new PDF of page pictures with the masks painted in. */
  renderSecure(
    bytes: Uint8Array,
    matches: readonly PIIMatch[],
    options: SecurePdfOptions,
  ): Promise<Uint8Array>;
}

export interface ImageMaskBox {
  x: number;
  y: number;
  width: number;
  height: number;
  shape: 'circle' | 'rect';
  type?: string;
}

export interface ImageMaskOptions {
  maskStyle?: string;
  cancelSignal?: AbortSignal;
  emptyIntersectionContext?: { route?: string; session?: string };
}

/** Both answer a PNG. */
export interface ImageMaskServices {
  applyMasksToImage(
    image: Uint8Array,
    boxes: readonly ImageMaskBox[],
    options: ImageMaskOptions,
  ): Promise<Uint8Array>;
  applyMasksToImageWithPseudonyms(
    image: Uint8Array,
    matches: readonly PIIMatch[],
    options: ImageMaskOptions,
  ): Promise<Uint8Array>;
}

// Markdown made from other documents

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

export interface SanitizedCanonicalDocument {
  /** false: some match has no certain place. */
  complete: boolean;
  document: { text: string };
  operations: { operationId: string; pageNumber?: number }[];
  ledger: { entries: { status: string; operationIds: string[] }[] };
}

export interface MarkdownExportServices {
  export(request: MarkdownExportRequest): Promise<MarkdownExportResult>;
  normalizeReviewedMatchCoordinates(
    matches: readonly PIIMatch[],
    text: string,
    document: CanonicalDocumentSidecar | undefined,
  ): PIIMatch[];
  sanitizeCanonicalForMarkdown(input: {
    sourceKind: MarkdownExportRequest['sourceKind'];
    fileName: string;
    originalText: string;
    canonicalDocument: CanonicalDocumentSidecar;
    matches: PIIMatch[];
  }): SanitizedCanonicalDocument;
  markdownFailureReport(failures: readonly MarkdownCandidateFailure[]): MarkdownExportReport;
  markdownWriteFailureReport(options: { beforeConversion: boolean }): MarkdownExportReport;
}

// Old Word and WPS files

export interface LegacyOfficeExport {
  buffer: Uint8Array;
  engine: string;
  durationMs: number;
  verificationDurationMs: number;
}

export interface LegacyOfficeExportServices {
  exportDocxToLegacy(
    docx: Uint8Array,
    fileName: string,
    extension: '.doc' | '.wps',
    options: { preferredEngine?: string; signal?: AbortSignal },
  ): Promise<LegacyOfficeExport>;
  readDocxSourcePages(docx: Uint8Array, options: { signal?: AbortSignal }): Promise<unknown>;
}

// Spreadsheets

export interface TableOutput {
  pkg: unknown;
  filePath: string;
  entities: unknown;
  format: unknown;
  consent?: unknown;
  csvUtf8?: boolean;
}

export interface TableExportServices {
  writeTableOutput(output: TableOutput): Promise<void>;
}

export interface ExportServices {
  pseudonymTables: PseudonymTableServices;
  pdf: SecurePdfServices;
  images: ImageMaskServices;
  markdown: MarkdownExportServices;
  legacyOffice: LegacyOfficeExportServices;
  tables: TableExportServices;
}

export type ExportServiceName = keyof ExportServices;

const NOT_WRITTEN = '本次未生成任何文件，审查进度已保留。';

const MISSING_SERVICE_TEXTS: Record<ExportServiceName, string> = {
  pseudonymTables: `当前版本还不能保存受保护的假名表，假名化文档将无法还原，已停止导出。${NOT_WRITTEN}请改用遮盖（* 号）方式导出。`,
  pdf: `当前版本还不能导出脱敏 PDF。${NOT_WRITTEN}`,
  images: `当前版本还不能导出脱敏图片。${NOT_WRITTEN}`,
  markdown: `当前版本还不能把该文件导出为 Markdown 或 Word 文本。${NOT_WRITTEN}请选择原文件格式导出。`,
  legacyOffice: `当前版本还不能生成 DOC/WPS 文件。${NOT_WRITTEN}请用 Word 或 WPS 把原文另存为 .docx 后重新导入。`,
  tables: `当前版本还不能导出表格。${NOT_WRITTEN}`,
};

const plugged: Partial<ExportServices> = {};

/** Called once by the start-up code; a later call replaces the parts that it names. */
export function plugInExportServices(services: Partial<ExportServices>): void {
  Object.assign(plugged, services);
}

export function findExportService<Name extends ExportServiceName>(
  name: Name,
): ExportServices[Name] | undefined {
  return plugged[name] as ExportServices[Name] | undefined;
}

export function exportService<Name extends ExportServiceName>(name: Name): ExportServices[Name] {
  const service = findExportService(name);
  if (!service) throw codedError('EXPORT_SERVICE_MISSING', MISSING_SERVICE_TEXTS[name]);
  return service;
}
