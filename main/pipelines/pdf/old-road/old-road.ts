// The way of a PDF under MORVEK_PDF_PIPELINE=legacy, where the class of the whole document decides. A scan, or one with
// a page that the user turned, is read as pictures (scanned/); any other has its text layer searched first and its
// pictures afterwards (text-layer/).
import { basename } from 'node:path';
import { type PdfTypeClassification, PdfTypeClassifier } from '#main/pdf/text/pdf-type-classifier.ts';
import type { PdfOptions, PdfTask } from '#main/pipelines/document-options.ts';
import type { PdfResult } from '#main/pipelines/document-results.ts';
import type { EngineServices } from '#main/pipelines/engine-services.ts';
import { TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import { normalizeRotation } from '#shared/geometry/rotation.ts';
import { type PdfEngine, TextPdfPipeline } from '../text/text-pdf-pipeline.ts';
import { ScannedPdfPipeline } from './scanned/scanned-pdf-pipeline.ts';
import { readTextLayerFirst } from './text-layer/text-layer-first.ts';

export async function processPdfByClass(
  engine: PdfEngine,
  services: EngineServices,
  { bytes, fileName, onProgress, options }: PdfTask,
): Promise<PdfResult> {
  const { type, details } = await new PdfTypeClassifier().classify(bytes);
  throwIfAborted(options.cancelSignal, TASK_CANCELLED_TEXT);
  announce(type, details.totalPages, fileName, onProgress);
  const withPageCount = { ...options, pdfDocumentTotalPages: details.totalPages };
  if (type !== 'scanned' && !hasRotatedPage(options)) {
    const pipeline = new TextPdfPipeline(engine, services, { isOld: true, read: readTextLayerFirst });
    return pipeline.processTextPdf(bytes, fileName, onProgress, withPageCount);
  }
  const canRecognise = await services.ocr.runner.checkAvailability().catch(() => false);
  throwIfAborted(options.cancelSignal, TASK_CANCELLED_TEXT);
  const kind = type === 'hybrid' ? 'hybrid' : 'scanned';
  if (!canRecognise) throw new Error(missingOcrText(fileName, kind));
  return new ScannedPdfPipeline(engine, services).processScannedPdf(
    bytes,
    fileName,
    onProgress,
    withPageCount,
    kind,
  );
}

function announce(
  pdfType: PdfTypeClassification['type'],
  totalPages: number,
  fileName: string | undefined,
  onProgress: PdfTask['onProgress'],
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
