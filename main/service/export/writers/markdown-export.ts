// A picture, PDF or Word document that leaves as Markdown. The conversion belongs to the Markdown writer; here the
// destination is tried before any work, the user may try again, and what was made is written without being lost.
import { join } from 'node:path';
import type { MarkdownExportReport } from '#bridge/contract/export.ts';
import { throwIfAborted } from '#main/base/abort-error.ts';
import { taskMetrics } from '#main/engine/diagnostic-counters.ts';
import { commitMarkdownBuffer, preflightMarkdownDestination } from '#main/markdown/markdown-commit.ts';
import { codedError } from '#main/service/coded-error.ts';
import { isCancellationError } from '#main/service/tasks/task-cancellation.ts';
import { showMessageBox } from '#platform/dialogs.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { mergePdfRegionEvidence } from '#shared/pdf/region-amount-evidence.ts';
import { exportChannels } from '../export-channels.ts';
import { classifyMarkdownExportFailures } from '../export-logs.ts';
import { regionEvidenceOf } from '../export-prechecks.ts';
import {
  exportService,
  findExportService,
  type MarkdownExportRequest,
  type MarkdownExportResult,
  type MarkdownExportStage,
} from '../export-services.ts';
import { withRestoreGroups } from './pseudonyms.ts';
import { reviewTargetsOf } from './review-targets.ts';
import { markdownCommitOptions, parentWindow } from './save-dialogs.ts';
import { type ApplyTask, keepTrackOf, type WrittenOutput } from './task.ts';

/** Beside the text: headings, tables and page marks. */
const SPARE_BYTES = 65_536;

const STAGE_MESSAGES: Record<MarkdownExportStage, string> = {
  anchor: '正在定位审查文字…',
  render: '正在生成 Markdown…',
  verify: '正在核对完整性和脱敏结果…',
};

export interface MarkdownExportInput {
  sourceKind: MarkdownExportRequest['sourceKind'];
  sourceBuffer: Uint8Array;
  sanitizedSourceBuffer?: Uint8Array;
  canonicalDocument?: CanonicalDocumentSidecar;
  originalText?: string;
  matches: PIIMatch[];
}

export function isMarkdownOutput(request: ApplyTask['request'], outputPath: string): boolean {
  return request._exportAsMarkdown === true && outputPath.toLowerCase().endsWith('.md');
}

function stageReport(task: ApplyTask, stage: string, message: string): void {
  task.report({ fileName: task.fileName, type: 'stage', stage, message });
}

export async function checkMarkdownDestination(task: ApplyTask): Promise<void> {
  const { outputPath, outputDir, reviewDocumentText = '', _nonInteractiveSave } = task.request;
  const destination = outputPath || (outputDir && join(outputDir, 'export.md'));
  if (!destination) return;
  stageReport(task, 'save-check', '正在检查保存位置…');
  try {
    await preflightMarkdownDestination(destination, {
      minimumBytes: Buffer.byteLength(reviewDocumentText) + SPARE_BYTES,
      rejectExisting: _nonInteractiveSave === true && !!outputPath,
    });
  } catch (error) {
    throw withReport(error, exportService('markdown').markdownWriteFailureReport({ beforeConversion: true }));
  }
  throwIfAborted(task.signal);
}

function withReport(error: unknown, markdownReport: MarkdownExportReport): Error {
  return Object.assign(error instanceof Error ? error : new Error(String(error)), { markdownReport });
}

export async function exportAsMarkdown(
  task: ApplyTask,
  outputPath: string,
  input: MarkdownExportInput,
): Promise<WrittenOutput> {
  const request = await buildRequest(task, input);
  const answer = await convert(task, request);
  taskMetrics.recordMarkdownExportTelemetry(answer);
  task.log.markdown = {
    ...task.log.markdown,
    sourceKind: input.sourceKind,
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
  return {
    outputPath: await commit(task, outputPath, answer.markdown),
    matches: withRestoreGroups(request.matches, request.originalText),
    result: { markdownReport: answer.report },
  };
}

async function buildRequest(task: ApplyTask, input: MarkdownExportInput): Promise<MarkdownExportRequest> {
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
  return {
    sourceKind,
    fileName,
    sourceBuffer: input.sourceBuffer,
    sanitizedSourceBuffer: input.sanitizedSourceBuffer,
    canonicalDocument,
    originalText,
    matches: isWord
      ? matches
      : exportService('markdown').normalizeReviewedMatchCoordinates(matches, originalText, canonicalDocument),
    ...(isPdf && { approvedConflicts: request.approvedConflicts }),
    preserveSourcePages: sourceKind !== 'image',
    ...(isWord && { officeSourcePages: await readSourcePages(task, input.sourceBuffer) }),
    fullStar: request.pseudonymExportMode === 'full_star',
    allowExpandedRedaction: true,
    exemptedOriginals: (request.orgExemptionLedger ?? []).flatMap(({ text }) => (text ? [text] : [])),
    signal,
    onStage: (stage) => stageReport(task, `markdown-${stage}`, STAGE_MESSAGES[stage] ?? ''),
  };
}

/** The output can do without page numbers. */
async function readSourcePages(task: ApplyTask, docx: Uint8Array): Promise<unknown> {
  stageReport(task, 'markdown-pages', '正在核对原文页码与正文位置…');
  if (task.legacyOffice?.sourcePages) return task.legacyOffice.sourcePages;
  const { signal } = task;
  try {
    return await findExportService('legacyOffice')?.readDocxSourcePages(docx, { signal });
  } catch (error) {
    if (isCancellationError(error)) throw error;
    return undefined;
  }
}

async function convert(task: ApplyTask, request: MarkdownExportRequest): Promise<MarkdownExportResult> {
  for (;;) {
    throwIfAborted(task.signal);
    const answer = await exportChannels.markdown(request).catch(answerOfFailedWriter);
    const isFinal =
      answer.success || task.request._nonInteractiveSave || answer.report.issueCode !== 'MD-E104';
    if (isFinal || !(await wantsRetry(task))) return answer;
  }
}

function answerOfFailedWriter(error: unknown): MarkdownExportResult {
  if (isCancellationError(error)) throw error;
  return {
    success: false,
    report: exportService('markdown').markdownFailureReport([]),
    error: error instanceof Error ? error.message : String(error),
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
    throw withReport(
      error,
      exportService('markdown').markdownWriteFailureReport({ beforeConversion: false }),
    );
  }
  keepTrackOf(task, finalPath);
  throwIfAborted(task.signal);
  return finalPath;
}
