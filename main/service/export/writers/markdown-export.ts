// A picture, PDF or Word document that leaves as Markdown. The conversion belongs to the Markdown writer; here the
// destination is tried before any work, the user may try again, and what was made is written without being lost.

import type { MarkdownExportReport } from '#bridge/contract/export.ts';
import { isDataFolderCode } from '#main/base/data-folder.ts';
import { taskMetrics } from '#main/engine/diagnostic-counters.ts';
import type {
  MarkdownExportRequest,
  MarkdownExportResult,
  MarkdownExportStage,
  MaskedWordFile,
} from '#main/markdown/copy/records/export-request.ts';
import { markdownFailureReport, markdownWriteFailureReport } from '#main/markdown/copy/reports.ts';
import { normalizeReviewedMatchCoordinates } from '#main/markdown/copy/review/match-coordinates.ts';
import type { MarkdownExportWorkerClient } from '#main/markdown/copy/worker/markdown-export-worker-client.ts';
import {
  commitMarkdownBuffer,
  markdownFailedReport,
  preflightMarkdownDestination,
} from '#main/markdown/markdown-commit.ts';
import { escapeInlineText } from '#main/markdown/markdown-escapes.ts';
import type { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';
import type { OfficeSourcePage } from '#main/office/legacy/page-map.ts';
import { isCancellationError } from '#main/service/tasks/task-cancellation.ts';
import { showMessageBox } from '#platform/dialogs.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { codedError, codeOf, messageOf } from '#shared/errors.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { mergePdfRegionEvidence } from '#shared/pdf/region-amount-evidence.ts';
import { isPreflightBlock } from '../export-channels.ts';
import { classifyMarkdownExportFailures, logMarkdownCopy } from '../export-logs.ts';
import { assertReviewCurrent, hasReviewToCheck, regionEvidenceOf } from '../export-prechecks.ts';
import { maskTextCopy } from './confirmed-texts.ts';
import { withRestoreGroups } from './pseudonyms.ts';
import { reviewTargetsOf } from './review-targets.ts';
import { markdownCommitOptions, parentWindow } from './save-dialogs.ts';
import {
  type ApplyTask,
  type ExportFailure,
  type ExportWriter,
  keepTrackOf,
  type WrittenOutput,
  wrongExtension,
} from './task.ts';

/** Beside the text: headings, tables and page marks. */
const SPARE_BYTES = 65_536;

const STAGE_MESSAGES: Record<MarkdownExportStage, string> = {
  anchor: '正在定位审查文字…',
  render: '正在生成 Markdown…',
  verify: '正在核对完整性和脱敏结果…',
};

export type MarkdownExport = Pick<MarkdownExportWorkerClient, 'export'>;

export interface MarkdownExportInput {
  sourceKind: MarkdownExportRequest['sourceKind'];
  /** Word: it is read again. */
  sourceBuffer?: Uint8Array;
  maskedFile?: Promise<MaskedWordFile>;
  /** Word: what the user had removed. */
  removedRegions?: string[];
  canonicalDocument?: CanonicalDocumentSidecar;
  originalText?: string;
  /** Word: where its pages begin. */
  officeSourcePages?: OfficeSourcePage[];
  matches: PIIMatch[];
}

function stageReport(task: ApplyTask, stage: string, message: string): void {
  task.report({ fileName: task.fileName, type: 'stage', stage, message });
}

export function markdownCopyWriter(
  sourceKind: 'docx' | 'pdf' | 'image',
  prepare: ExportWriter['prepare'],
): ExportWriter {
  return {
    extension: '.md',
    async check(task, outputPath) {
      if (hasReviewToCheck(task.request)) {
        stageReport(task, 'review-check', '正在核对本次审查资料…');
        assertReviewCurrent(task.request, task.source.buffer);
      }
      await checkMarkdownDestination(task, outputPath);
    },
    async prepare(task) {
      const prepared = await prepare(task);
      if ('failure' in prepared) throw codedError('APPLY_RESULT_UNAVAILABLE', prepared.failure);
      return prepared;
    },
    failureReport(failure) {
      if (isPreflightBlock(failure)) return undefined;
      // It names the disk, of which no writer knows.
      if (isDataFolderCode(codeOf(failure))) return markdownFailedReport('MD-E105', messageOf(failure));
      return failure.markdownReport ?? markdownFailureReport([]);
    },
    log: logMarkdownCopy(sourceKind),
  };
}

/** Of a Markdown file in which reviewed texts have found no place. */
export function unplacedReport({ markdownReviewTargets }: ExportFailure): MarkdownExportReport | undefined {
  if (!markdownReviewTargets?.length) return undefined;
  const message = '系统自动安全处理后仍未通过检查。如确需继续，可导出待人工处理稿并逐项检查。';
  return { ...markdownFailedReport('MD-E101', message), title: 'Markdown 未生成' };
}

async function checkMarkdownDestination(task: ApplyTask, outputPath: string): Promise<void> {
  const { reviewDocumentText = '', _nonInteractiveSave } = task.request;
  if (!outputPath.toLowerCase().endsWith('.md')) throw wrongExtension('.md');
  stageReport(task, 'save-check', '正在检查保存位置…');
  try {
    await preflightMarkdownDestination(outputPath, {
      minimumBytes: Buffer.byteLength(reviewDocumentText) + SPARE_BYTES,
      rejectExisting: _nonInteractiveSave === true && outputPath === task.request.outputPath,
    });
  } catch (error) {
    throw withReport(error, markdownWriteFailureReport({ beforeConversion: true }));
  }
  throwIfAborted(task.signal);
}

function withReport(error: unknown, markdownReport: MarkdownExportReport): Error {
  return Object.assign(error instanceof Error ? error : new Error(String(error)), { markdownReport });
}

export function exportAsMarkdown(
  task: ApplyTask,
  outputPath: string,
  input: MarkdownExportInput,
  markdownExport: MarkdownExport,
): Promise<WrittenOutput> {
  return writeMarkdown(task, outputPath, startMarkdown(task, input, markdownExport));
}

/** A copy on its way. */
export interface StartedMarkdown {
  request: MarkdownExportRequest;
  answer: Promise<MarkdownExportResult>;
  markdownExport: MarkdownExport;
}

export function startMarkdown(
  task: ApplyTask,
  input: MarkdownExportInput,
  markdownExport: MarkdownExport,
): StartedMarkdown {
  const request = buildRequest(task, input);
  const answer = markdownExport.export(request);
  // It may fail before anybody waits for it.
  answer.catch(() => undefined);
  return { request, answer, markdownExport };
}

export async function writeMarkdown(
  task: ApplyTask,
  outputPath: string,
  started: StartedMarkdown,
): Promise<WrittenOutput> {
  const { request } = started;
  const { sourceKind } = request;
  const answer = await answerOf(task, started);
  taskMetrics.recordMarkdownExportTelemetry(answer);
  task.log.markdown = {
    ...task.log.markdown,
    sourceKind,
    ...classifyMarkdownExportFailures(answer),
    ...(answer.success && {
      renderer: answer.renderer,
      outputSha256: answer.safety?.outputSha256,
    }),
    durationMs: answer.durationMs,
    conversionDurationMs: answer.conversionDurationMs,
    peakMemoryBytes: answer.peakMemoryBytes,
    sanitization: answer.sanitization,
    diagnostics: answer.diagnostics,
  };
  if (!answer.success || answer.markdown === undefined) {
    const operationIds = answer.reviewOperationIds ?? answer.unresolvedOperationIds ?? [];
    throw codedError('MARKDOWN_EXPORT_BLOCKED', answer.report.message, {
      markdownReport: answer.report,
      markdownReviewTargets: reviewTargetsOf(request.matches, operationIds),
      markdownDraft: answer.draftMarkdown,
      markdownDraftIssueCodes: answer.draftIssueCodes ?? [],
    });
  }
  stageReport(task, 'write', '安全检查已通过，正在写入 Markdown 文件…');
  // The places of a Word file that carry no mark are among its matches.
  const { text: markdown, unmaskedFindings } =
    sourceKind === 'docx'
      ? { text: answer.markdown, unmaskedFindings: [] }
      : await maskTextCopy(task, answer.markdown, request.matches, escapeInlineText);
  return {
    outputPath: await commit(task, outputPath, markdown),
    matches: withRestoreGroups(request.matches, request.originalText),
    result: { markdownReport: answer.report, ...(unmaskedFindings.length > 0 && { unmaskedFindings }) },
  };
}

function buildRequest(task: ApplyTask, input: MarkdownExportInput): MarkdownExportRequest {
  const { request, fileName, signal } = task;
  const { sourceKind, matches } = input;
  const isPdf = sourceKind.endsWith('-pdf');
  let canonicalDocument = input.canonicalDocument;
  let originalText = input.originalText || canonicalDocument?.text || '';
  if (isPdf) {
    const merged = mergePdfRegionEvidence(canonicalDocument, regionEvidenceOf(matches));
    if (merged) {
      canonicalDocument = merged;
      originalText = merged.text;
    }
  }
  const isWord = sourceKind === 'docx';
  // The review holds the text of a PDF, but not the lines of its tables. A scan has none that could be read.
  const hasLines = isPdf && sourceKind !== 'scanned-pdf';
  return {
    sourceKind,
    fileName,
    sourceBuffer: input.sourceBuffer ?? (hasLines ? task.source.buffer : undefined),
    maskedFile: input.maskedFile,
    removedRegions: input.removedRegions,
    canonicalDocument,
    originalText,
    matches: isWord ? matches : normalizeReviewedMatchCoordinates(matches, originalText, canonicalDocument),
    ...(isPdf && { approvedConflicts: request.approvedConflicts }),
    preserveSourcePages: sourceKind !== 'image',
    ...(isWord && { officeSourcePages: input.officeSourcePages }),
    fullStar: request.pseudonymExportMode === 'full_star',
    allowExpandedRedaction: true,
    exemptedOriginals: (request.orgExemptionLedger ?? []).flatMap(({ text }) => (text ? [text] : [])),
    signal,
    onStage: (stage) => stageReport(task, `markdown-${stage}`, STAGE_MESSAGES[stage] ?? ''),
  };
}

/** The output can do without page numbers. */
export async function readSourcePages(
  task: ApplyTask,
  docx: Uint8Array,
  legacyOffice: Pick<LegacyOfficeService, 'readDocxSourcePages'>,
): Promise<OfficeSourcePage[] | undefined> {
  stageReport(task, 'markdown-pages', '正在核对原文页码与正文位置…');
  if (task.legacyOffice?.sourcePages) return task.legacyOffice.sourcePages;
  const { signal } = task;
  try {
    return await legacyOffice.readDocxSourcePages(docx, { signal });
  } catch (error) {
    if (isCancellationError(error)) throw error;
    return undefined;
  }
}

async function answerOf(
  task: ApplyTask,
  { request, answer: first, markdownExport }: StartedMarkdown,
): Promise<MarkdownExportResult> {
  for (let running = first; ; running = markdownExport.export(request)) {
    const answer = await running.catch(answerOfFailedWriter);
    throwIfAborted(task.signal);
    const isFinal =
      answer.success || task.request._nonInteractiveSave || answer.report.issueCode !== 'MD-E104';
    if (isFinal || !(await wantsRetry(task))) return answer;
  }
}

function answerOfFailedWriter(error: unknown): MarkdownExportResult {
  if (isCancellationError(error) || isPreflightBlock(error)) throw error;
  return {
    success: false,
    report: markdownFailureReport([]),
    error: messageOf(error),
    durationMs: 0,
    candidateFailures: [{ renderer: 'safe-flat', errors: [], reason: 'worker-unavailable' }],
  };
}

async function wantsRetry(task: ApplyTask): Promise<boolean> {
  const choice = await showMessageBox({
    type: 'warning',
    title: 'Markdown 转换未完成',
    message: '审查进度已保留，其他文件请以导出结果为准。',
    detail: '如果已经恢复转换环境，可以重试本次 Markdown；重试不会重新生成其他格式。',
    buttons: ['重试 Markdown', '返回审查'],
    defaultId: 1,
    cancelId: 1,
    parent: parentWindow(task),
  });
  throwIfAborted(task.signal);
  return choice === 0;
}

async function commit(task: ApplyTask, outputPath: string, markdown: string): Promise<string> {
  let finalPath: string;
  try {
    finalPath = await commitMarkdownBuffer(outputPath, Buffer.from(markdown), {
      requiredExtension: '.md',
      ...markdownCommitOptions(task),
    });
  } catch (error) {
    if (isCancellationError(error)) throw error;
    throw withReport(error, markdownWriteFailureReport({ beforeConversion: false }));
  }
  keepTrackOf(task, finalPath);
  throwIfAborted(task.signal);
  return finalPath;
}
