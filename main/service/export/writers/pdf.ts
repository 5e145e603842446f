// A PDF leaves as page pictures with the masks painted in, so that no text stays below them, or as plain text in a
// Word or Markdown file.

import { throwIfAborted } from '#main/base/abort-error.ts';
import { selectRichestCanonicalDocument } from '#main/canonical/sidecar/canonical-merge.ts';
import type { DesensitizationEngine } from '#main/pipelines/desensitization-engine.ts';
import { EngineFactory } from '#main/pipelines/engine-factory.ts';
import { isCancellationError } from '#main/service/tasks/task-cancellation.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { exportChannels } from '../export-channels.ts';
import { assertEntitiesLocated, assertPdfTextAnchors } from '../export-prechecks.ts';
import { exportService, type MarkdownExportRequest } from '../export-services.ts';
import { dropDuplicateBoxes } from './duplicate-boxes.ts';
import { exportAsMarkdown, isMarkdownOutput } from './markdown-export.ts';
import { withoutDeletedPages } from './pdf-pages.ts';
import { maskPlainText } from './plain-text.ts';
import { assignPseudonyms, savePseudonymTable } from './pseudonyms.ts';
import { type ApplyTask, type PreparedOutput, writeOutput } from './task.ts';

interface MaskedText {
  originalText: string;
  desensitizedText: string;
  canonicalDocument?: CanonicalDocumentSidecar;
}

interface ReviewedPdf {
  text: string;
  document?: CanonicalDocumentSidecar;
  matches: PIIMatch[];
}

export async function preparePdf(task: ApplyTask): Promise<PreparedOutput> {
  const { request, fileName } = task;
  const isTextExport = request._exportAsDocx === true || request._exportAsMarkdown === true;
  // Asked for first, so that nothing is stored for a document that can't be made.
  exportService(isTextExport ? 'markdown' : 'pdf');

  const reviewed = reviewedPdf(task, isTextExport);
  task.report({ fileName, type: 'start', stage: 'init', percent: 0, message: '开始处理PDF…' });
  const engine = isTextExport ? await new EngineFactory().forTask() : undefined;
  const text = engine && (await maskText(task, engine, reviewed));
  if (text && 'failure' in text) return text;

  const matches = request.enablePseudonymization ? assignPseudonyms(reviewed.matches) : reviewed.matches;
  if (!isTextExport) assertEntitiesLocated(matches, 'PDF 导出');
  const pseudonymTable = await savePseudonymTable(task, matches);
  const pdf = engine ? undefined : await renderSecurePdf(task, matches);

  return {
    matches,
    pseudonymTable,
    async write(outputPath) {
      if (pdf) {
        const message = '安全 PDF 已生成，正在写入文件…';
        return { outputPath: await writeOutput(task, outputPath, pdf, message) };
      }
      const document = reviewed.document ?? text?.canonicalDocument;
      if (isMarkdownOutput(request, outputPath)) {
        return exportAsMarkdown(task, outputPath, {
          sourceKind: sourceKindOf(request.pdfType, document),
          sourceBuffer: task.source.buffer,
          canonicalDocument: document,
          originalText: text?.originalText || document?.text || request.reviewDocumentText,
          matches,
        });
      }
      if (!engine || !request._exportAsDocx || !outputPath.toLowerCase().endsWith('.docx')) {
        const extension = request._exportAsDocx ? '.docx' : '.md';
        throw new Error(`导出的文件需要以 ${extension} 为扩展名，请重新选择文件名`);
      }
      const masked = assertPdfTextAnchors(text?.originalText ?? '', document, matches);
      const docx = await engine.generateDesensitizedDocx(masked);
      return { outputPath: await writeOutput(task, outputPath, docx, '正在写入脱敏文档…') };
    },
  };
}

/** What review left: without duplicate boxes, and without the pages that the user deleted. */
function reviewedPdf({ request, canonicalDocument }: ApplyTask, isTextExport: boolean): ReviewedPdf {
  const deletedPages = request.deletedPageNumbers ?? [];
  const matches = dropDuplicateBoxes(request.matches);
  const text = typeof request.reviewDocumentText === 'string' ? request.reviewDocumentText : '';
  const candidate = request.reviewCanonicalDocument ?? canonicalDocument;
  const selection = selectRichestCanonicalDocument([{ document: candidate, source: 'review' }], {
    sourceText: text,
  });
  const document = selection.document ?? undefined;
  if (deletedPages.length === 0) return { text, document, matches };
  if (isTextExport) {
    const remaining = withoutDeletedPages(document, text, matches, deletedPages);
    return { text: remaining.document.text, ...remaining };
  }
  const isOnDeletedPage = (match: PIIMatch) =>
    deletedPages.includes(match.pageNumber ?? match.meta?.pageNumber ?? match.meta?.bbox?.pageNumber ?? 0);
  return { text, document, matches: matches.filter((match) => !isOnDeletedPage(match)) };
}

async function maskText(
  task: ApplyTask,
  engine: DesensitizationEngine,
  { text, document, matches }: ReviewedPdf,
): Promise<MaskedText | { failure: string }> {
  const { fileName, source, signal } = task;
  let reviewed: Omit<MaskedText, 'desensitizedText'> = { originalText: text, canonicalDocument: document };
  if (text.trim()) {
    task.report({
      fileName,
      type: 'page',
      stage: 'mask',
      percent: 70,
      message: '正在生成文本导出内容…',
    });
  } else {
    const read = await engine.processPdf(
      source.buffer,
      false,
      fileName,
      (progress) => task.report({ ...progress, fileName }),
      { cancelSignal: signal },
    );
    throwIfAborted(signal);
    if (!read.success || !read.originalText) return { failure: read.error || '脱敏失败' };
    reviewed = { originalText: read.originalText, canonicalDocument: read.canonicalDocument };
  }
  return { ...reviewed, desensitizedText: maskPlainText(reviewed.originalText, matches) };
}

async function renderSecurePdf(task: ApplyTask, matches: PIIMatch[]): Promise<Uint8Array> {
  const { request, fileName, source, signal } = task;
  try {
    const pdf = await exportChannels.pdf({
      buffer: source.buffer,
      matches,
      options: {
        dpi: 150,
        adaptiveDpi: true,
        ...(request.pdfType && { pdfType: request.pdfType }),
        pageRotations: request.pageRotations,
        deletedPageNumbers: request.deletedPageNumbers,
        addWatermark: false,
        removeSourceWatermarks: request.removeSourceWatermarks === true,
        enablePseudonymization: request.enablePseudonymization,
        maskStyle: request.maskStyle,
        onProgress: (progress) => task.report({ ...progress, fileName }),
        cancelSignal: signal,
      },
    });
    throwIfAborted(signal);
    task.report({
      fileName,
      type: 'done',
      stage: 'finalize',
      percent: 100,
      message: '脱敏PDF生成完成',
    });
    return pdf;
  } catch (error) {
    throwIfAborted(signal);
    if (isCancellationError(error)) throw error;
    const reason = error instanceof Error && error.message ? `原因：${error.message}` : '';
    throw new Error(`安全 PDF 生成失败，已停止导出，未生成保留文本层的文件。${reason}`, { cause: error });
  }
}

function sourceKindOf(
  pdfType: string | undefined,
  document: CanonicalDocumentSidecar | undefined,
): MarkdownExportRequest['sourceKind'] {
  if (pdfType === 'scanned') return 'scanned-pdf';
  if (pdfType === 'hybrid') return 'mixed-pdf';
  if (document?.fileType === 'scanned_pdf') return 'scanned-pdf';
  return document?.fileType === 'mixed' ? 'mixed-pdf' : 'text-pdf';
}
