// Traces of exports that support can read without seeing a document: codes, counts and durations, one JSON record
// per line. A log that can't be written never disturbs the export.
import { appendFileSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type {
  ApplyResult,
  MarkdownExportReport,
  MarkdownFormatStatus,
  MarkdownSourcePagesStatus,
} from '#bridge/contract/export.ts';
import { getUserDataPath } from '#main/base/paths.ts';
import type {
  MarkdownCandidateFailure,
  MarkdownExportResult,
  MarkdownSanitizationSummary,
} from '#main/markdown/copy/records/export-request.ts';
import { app } from '#platform/app.ts';

export const MARKDOWN_EXPORT_LOG = 'markdown-export.log';
const DOCX_EXPORT_LOG = 'docx-export.log';
const SHOWN_DIGEST_LENGTH = 12;

const SOURCE_PAGE_STATES: readonly unknown[] = ['preserved', 'partial', 'unavailable'];
const SOURCE_PAGE_REASONS: readonly unknown[] = [
  'office-no-page-fields',
  'office-pagination-unavailable',
  'office-body-unverified',
  'source-provenance-unavailable',
  'page-spans-unavailable',
  'page-spans-invalid',
  'no-verifiable-labels',
];

function appendRecord(fileName: string, record: object): void {
  try {
    mkdirSync(getUserDataPath(), { recursive: true });
    appendFileSync(join(getUserDataPath(), fileName), `${JSON.stringify(record)}\n`);
  } catch {
    // See above.
  }
}

function shownDigest(sha256: string | undefined): string | undefined {
  return sha256 ? sha256.slice(0, SHOWN_DIGEST_LENGTH) : undefined;
}

// Markdown made from other documents

export interface MarkdownFailureClasses {
  failureCodes: string[];
  renderFailureKinds: string[];
  candidateFailureCodes: string[];
  candidateRenderFailureKinds: string[];
  safetyGateStats?: MarkdownExportResult['safetyGateStats'];
}

export interface MarkdownOutcomeContext extends Partial<MarkdownFailureClasses> {
  event?: 'manual-draft';
  cancelled?: boolean;
  sourceKind?: string;
  renderer?: string;
  stage?: string;
  reasonCode?: string;
  applyDurationMs?: number;
  durationMs?: number;
  conversionDurationMs?: number;
  peakMemoryBytes?: number;
  outputSha256?: string;
  sanitization?: MarkdownSanitizationSummary;
  diagnostics?: unknown;
}

type LoggedReport = Pick<MarkdownExportReport, 'status' | 'diagnosticId' | 'issueCode'> & {
  format?: MarkdownFormatStatus;
  sourcePages?: MarkdownSourcePagesStatus;
};

export function appendMarkdownExportOutcome(report: LoggedReport, context: MarkdownOutcomeContext): void {
  const { sanitization } = context;
  appendRecord(MARKDOWN_EXPORT_LOG, {
    timestamp: new Date().toISOString(),
    diagnosticId: report.diagnosticId,
    event: context.event ?? 'export-outcome',
    status: context.cancelled ? 'cancelled' : report.status,
    issueCode: context.cancelled ? undefined : report.issueCode,
    appVersion: app.version,
    sourceKind: context.sourceKind,
    renderer: context.renderer,
    failureCodes: context.failureCodes,
    renderFailureKinds: context.renderFailureKinds,
    candidateFailureCodes: context.candidateFailureCodes,
    candidateRenderFailureKinds: context.candidateRenderFailureKinds,
    stage: context.stage,
    reasonCode: context.reasonCode,
    applyDurationMs: context.applyDurationMs,
    durationMs: context.durationMs,
    conversionDurationMs: context.conversionDurationMs,
    peakMemoryBytes: context.peakMemoryBytes,
    outputSha256Prefix: shownDigest(context.outputSha256),
    sanitization: sanitization && {
      mode: sanitization.mode,
      operationCount: sanitization.operationCount,
      accountedOperationCount: sanitization.accountedOperationCount,
      overRedactedOperationCount: sanitization.overRedactedOperationCount,
      durationMs: sanitization.durationMs,
    },
    format: report.format,
    sourcePages: loggedSourcePages(report.sourcePages),
    diagnostics: context.diagnostics,
  });
}

function loggedSourcePages(pages: MarkdownSourcePagesStatus | undefined): object | undefined {
  if (!pages || !SOURCE_PAGE_STATES.includes(pages.status)) return undefined;
  const { status, labeledPages, reasonCode } = pages;
  return {
    status,
    labeledPages: Number.isSafeInteger(labeledPages) && labeledPages! >= 0 ? labeledPages : 0,
    reasonCode: SOURCE_PAGE_REASONS.includes(reasonCode) ? reasonCode : undefined,
  };
}

/** By the code of the failure. */
const RENDER_FAILURE_KINDS: ReadonlyMap<string, string> = new Map([
  ['visual-layout-reconstruction', 'layout-verification'],
  ['markitdown_conversion_aborted', 'aborted'],
  ['markitdown_conversion_timeout', 'timeout'],
  ['markitdown_memory_limit_exceeded', 'memory-limit'],
  ['markitdown_stdout_limit_exceeded', 'output-limit'],
  ['markitdown_bridge_missing', 'bridge-missing'],
  ['markitdown_invalid_response', 'invalid-document'],
]);

const distinct = (values: string[]): string[] => [...new Set(values)];

function codesOf(failures: readonly MarkdownCandidateFailure[]): string[] {
  return distinct(failures.flatMap(({ errors }) => errors.map(({ code }) => code)));
}

function kindsOf(failures: readonly MarkdownCandidateFailure[]): string[] {
  return distinct(
    failures.flatMap(({ reason }) => (reason ? (RENDER_FAILURE_KINDS.get(reason) ?? 'render-error') : [])),
  );
}

export function classifyMarkdownExportFailures(
  answer: Pick<MarkdownExportResult, 'success' | 'candidateFailures' | 'diagnostics' | 'safetyGateStats'>,
): MarkdownFailureClasses {
  const candidates = answer.candidateFailures;
  const finalIssues = answer.diagnostics?.finalizationIssueCodes ?? [];
  const final = answer.success || finalIssues.length > 0 ? [] : candidates.slice(-1);
  return {
    failureCodes: distinct([...codesOf(final), ...finalIssues]),
    renderFailureKinds: kindsOf(final),
    candidateFailureCodes: codesOf(candidates),
    candidateRenderFailureKinds: kindsOf(candidates),
    safetyGateStats: answer.safetyGateStats,
  };
}

// Markdown sources

export interface MarkdownSourceApplyRecord {
  status: 'success' | 'failed' | 'cancelled';
  reasonCode?: string;
  pseudonymMode?: string;
  rendererRequestedPseudonym?: boolean;
  mainProcessAppliedPseudonym?: boolean;
  inputMatchCount?: number;
  pseudonymMatchCount?: number;
  operationCount?: number;
  appliedOperationCount?: number;
  outputSha256?: string;
}

export function appendMarkdownSourceApplyRecord({
  outputSha256,
  ...record
}: MarkdownSourceApplyRecord): void {
  appendRecord(MARKDOWN_EXPORT_LOG, {
    timestamp: new Date().toISOString(),
    appVersion: app.version,
    event: 'source-apply',
    sourceKind: 'markdown',
    ...record,
    outputSha256Prefix: shownDigest(outputSha256),
  });
}

// Word

export interface DocxExportRecord {
  status: 'preserved' | 'degraded' | 'failed';
  route?: 'docx-input' | 'pdf-to-docx';
  reasonCode?: string;
  attempts?: number;
  inputBytes?: number;
  entityCount?: number;
  imageCount?: number;
  idleTimeoutMs?: number;
  hardTimeoutMs?: number;
}

export function appendDocxExportRecord(record: DocxExportRecord): void {
  appendRecord(DOCX_EXPORT_LOG, {
    timestamp: new Date().toISOString(),
    appVersion: app.version,
    ...record,
  });
}

// Any export, as its writer has it logged

/** What a writer notes on its way. */
export interface ExportNotes {
  docx?: Omit<DocxExportRecord, 'status'>;
  markdown?: MarkdownOutcomeContext;
}

export interface ExportEnd {
  status: 'written' | 'failed' | 'cancelled';
  notes: ExportNotes;
  stage: string;
  durationMs: number;
  /** Why nothing was written. */
  reasonCode?: string;
  /** Of what was written. */
  result?: ApplyResult;
  markdownReport?: MarkdownExportReport;
}

export const logWordExport =
  (route: NonNullable<DocxExportRecord['route']>) =>
  ({ status, notes, reasonCode, result }: ExportEnd): void => {
    if (status === 'failed') appendDocxExportRecord({ status, ...notes.docx, route, reasonCode });
    // A PDF has no Word layout that could be lost.
    if (!result || route === 'pdf-to-docx') return;
    const { _formatPreserved, _formatPreserveErrorType } = result;
    appendDocxExportRecord({
      status: _formatPreserved ? 'preserved' : 'degraded',
      ...notes.docx,
      reasonCode: _formatPreserveErrorType ?? (_formatPreserved ? undefined : 'FALLBACK_GENERATED_DOCX'),
    });
  };

export const logMarkdownCopy =
  (sourceKind: string) =>
  ({ status, notes, stage, durationMs, reasonCode, markdownReport }: ExportEnd): void => {
    if (!markdownReport) return;
    const isCancelled = status === 'cancelled';
    const end =
      status === 'written'
        ? { stage: 'completed', applyDurationMs: durationMs }
        : { stage, reasonCode: isCancelled ? 'TASK_CANCELLED' : reasonCode, cancelled: isCancelled };
    appendMarkdownExportOutcome(markdownReport, { sourceKind, ...notes.markdown, ...end });
  };

/** The writer itself notes what it has written. */
export function logMarkdownSource(end: ExportEnd): void {
  const { status, reasonCode } = end;
  if (status === 'written') logMarkdownCopy('markdown')(end);
  else
    appendMarkdownSourceApplyRecord({
      status,
      reasonCode: reasonCode === 'APPLY_EXCEPTION' ? 'MARKDOWN_SOURCE_APPLY_FAILED' : reasonCode,
    });
}
