// Which way a PDF goes.

import { basename } from 'node:path';
import type { PdfTypeClassification, PdfTypeClassifier } from '#main/pdf/text/pdf-type-classifier.ts';
import { TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import { normalizeRotation } from '#shared/geometry/rotation.ts';
import type { PdfOptions } from '../document-options.ts';
import type { PdfResult } from '../document-results.ts';
import type { PipelinePageCallback, PipelineProgressCallback } from '../pipeline-events.ts';

/** The two ways that a PDF can go, and what decides between them. */
export interface PdfRoads {
  pdfClassifier: PdfTypeClassifier;
  checkOcrAvailability(): Promise<boolean>;
  processTextPdf(
    bytes: Uint8Array,
    fileName: string | undefined,
    onProgress: PipelineProgressCallback | undefined,
    options: PdfOptions,
  ): Promise<PdfResult>;
  processScannedPdf(
    bytes: Uint8Array,
    useOcr: boolean,
    fileName: string | undefined,
    onProgress: PipelineProgressCallback | undefined,
    options: PdfOptions,
    kind: 'scanned' | 'hybrid',
  ): Promise<PdfResult>;
}

export interface PdfTask {
  bytes: Uint8Array;
  useOcr: boolean;
  fileName: string | undefined;
  onProgress: PipelineProgressCallback | undefined;
  options: PdfOptions;
}

/**
 * Every PDF takes the text pipeline, which has the pages and regions without text recognised. The old way, by the
 * class of the whole document, can still be switched on.
 */
export async function processPdf(roads: PdfRoads, task: PdfTask): Promise<PdfResult> {
  const { bytes, fileName, onProgress, options } = task;
  throwIfAborted(options.cancelSignal, TASK_CANCELLED_TEXT);
  if (process.env.MORVEK_PDF_PIPELINE === 'legacy') return processPdfByClass(roads, task);
  return roads.processTextPdf(bytes, fileName, onProgress, { ...options, pdfClassificationType: 'hybrid' });
}

async function processPdfByClass(roads: PdfRoads, task: PdfTask): Promise<PdfResult> {
  const { bytes, useOcr, fileName, onProgress, options } = task;
  const { type, details } = await roads.pdfClassifier.classify(bytes);
  throwIfAborted(options.cancelSignal, TASK_CANCELLED_TEXT);
  announce(type, details.totalPages, fileName, onProgress);
  const withPageCount = { ...options, pdfDocumentTotalPages: details.totalPages };
  if (type !== 'scanned' && !hasRotatedPage(options)) {
    return roads.processTextPdf(bytes, fileName, onProgress, {
      ...withPageCount,
      pdfClassificationType: type,
    });
  }
  const canRecognise = await roads.checkOcrAvailability();
  throwIfAborted(options.cancelSignal, TASK_CANCELLED_TEXT);
  const kind = type === 'hybrid' ? 'hybrid' : 'scanned';
  if (!canRecognise) throw new Error(missingOcrText(fileName, kind));
  return roads.processScannedPdf(bytes, useOcr, fileName, onProgress, withPageCount, kind);
}

function announce(
  pdfType: PdfTypeClassification['type'],
  totalPages: number,
  fileName: string | undefined,
  onProgress: PipelineProgressCallback | undefined,
): void {
  try {
    onProgress?.({
      fileName: basename(fileName || 'document.pdf'),
      type: 'page',
      currentPage: 0,
      totalPages,
      percent: 1,
      stage: 'init',
      pdfType,
      message: `PDF共 ${totalPages} 页，正在分析…`,
    });
  } catch {
    // Nobody may be listening any more; the document is still wanted.
  }
}

function hasRotatedPage({ manualPageRotations = {} }: PdfOptions): boolean {
  return Object.values(manualPageRotations).some((rotation) => normalizeRotation(rotation) !== 0);
}

function missingOcrText(fileName: string | undefined, kind: 'scanned' | 'hybrid'): string {
  const name = fileName ? basename(fileName) : '该文件';
  return [
    `"${name}"是${kind === 'hybrid' ? '混合' : '扫描'}型文档，需要 OCR 识别功能，但当前 OCR 组件不可用。`,
    '',
    '请尝试以下步骤：',
    '1. 从官方渠道获取安装包，在原位置重新安装；无需先删除审查文件',
    '2. 检查杀毒软件是否拦截了本应用的进程',
    '3. 如仍无法解决，请联系技术支持',
  ].join('\n');
}

/** Recognises pages that the user asked for, blank-looking ones too. */
export function processPdfWithForcedOcr(
  roads: Pick<PdfRoads, 'processScannedPdf'>,
  bytes: Uint8Array,
  fileName?: string,
  onPageProcessed?: PipelinePageCallback,
  pageNumbers?: number[],
): Promise<PdfResult> {
  const options: PdfOptions = {
    mode: 'detect-only',
    onPageProcessed,
    pageNumbers,
    skipBlankPageHeuristic: true,
  };
  return roads.processScannedPdf(bytes, true, fileName, undefined, options, 'scanned');
}

/** Only a "yes" is remembered: components can be installed while the application runs. */
export function rememberOcrAvailability(askOcrRunner: () => Promise<boolean>): () => Promise<boolean> {
  let available = false;
  return async () => {
    available ||= await askOcrRunner().catch(() => false);
    return available;
  };
}

/** The text by which a PDF is routed: the beginning of its first page, where it has a text of its own. */
export async function readPdfRouteText(
  reader: {
    pdfClassifier: PdfTypeClassifier;
    extractTextOnly(
      bytes: Uint8Array,
      limits: { maxPages: number; maxChars: number },
    ): Promise<{ fullText?: string }>;
  },
  bytes: Uint8Array,
  maxChars: number,
): Promise<string> {
  const { type } = await reader.pdfClassifier.classify(bytes);
  if (type !== 'text') return '';
  return (await reader.extractTextOnly(bytes, { maxPages: 1, maxChars })).fullText ?? '';
}
