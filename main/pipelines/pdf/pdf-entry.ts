// Which way a PDF goes, and what can be asked of one without reading its pages.
import { basename } from 'node:path';
import { throwIfTaskCancelled } from '#main/engine/cancellation.ts';
import { normalizePageNumberList } from '#shared/geometry/mask-geometry.ts';
import type { DesensitizationEngine } from '../desensitization-engine.ts';
import {
  type PdfClassification,
  type PdfOptions,
  type PdfResult,
  type PipelinePageCallback,
  type PipelineProgressCallback,
  pipelineService,
} from '../pipeline-services.ts';
import { askPdf } from './pdf-document.ts';

type PdfHost = Pick<
  DesensitizationEngine,
  'whenReady' | 'pdfClassifier' | 'processTextPdf' | 'processScannedPdf' | 'checkOcrAvailability'
>;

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
export async function processPdf(engine: PdfHost, task: PdfTask): Promise<PdfResult> {
  const { bytes, fileName, onProgress, options } = task;
  await engine.whenReady();
  throwIfTaskCancelled(options.cancelSignal);
  if (process.env.MORVEK_PDF_PIPELINE === 'legacy') return processPdfByClass(engine, task);
  return engine.processTextPdf(bytes, fileName, onProgress, { ...options, pdfClassificationType: 'hybrid' });
}

async function processPdfByClass(engine: PdfHost, task: PdfTask): Promise<PdfResult> {
  const { bytes, useOcr, fileName, onProgress, options } = task;
  const { type, details } = await engine.pdfClassifier.classify(bytes);
  throwIfTaskCancelled(options.cancelSignal);
  announce(type, details.totalPages, fileName, onProgress);
  const withPageCount = { ...options, pdfDocumentTotalPages: details.totalPages };
  if (type !== 'scanned' && !hasRotatedPage(options)) {
    return engine.processTextPdf(bytes, fileName, onProgress, {
      ...withPageCount,
      pdfClassificationType: type,
    });
  }
  const canRecognise = await engine.checkOcrAvailability();
  throwIfTaskCancelled(options.cancelSignal);
  const kind = type === 'hybrid' ? 'hybrid' : 'scanned';
  if (!canRecognise) throw new Error(missingOcrText(fileName, kind));
  return engine.processScannedPdf(bytes, useOcr, fileName, onProgress, withPageCount, kind);
}

function announce(
  pdfType: PdfClassification['type'],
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
  const { normalizeManualRotation } = pipelineService('ocr');
  return Object.values(manualPageRotations).some((rotation) => normalizeManualRotation(rotation) !== 0);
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
  engine: Pick<PdfHost, 'processScannedPdf'>,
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
  return engine.processScannedPdf(bytes, true, fileName, undefined, options, 'scanned');
}

/** Only a "yes" is remembered: components can be installed while the application runs. */
export async function checkOcrAvailability(
  engine: Pick<DesensitizationEngine, 'ocrAvailable'>,
): Promise<boolean> {
  if (engine.ocrAvailable) return true;
  const available = await askOcrRunner();
  engine.ocrAvailable = available || null;
  return available;
}

async function askOcrRunner(): Promise<boolean> {
  try {
    return await pipelineService('ocr').checkAvailability();
  } catch {
    return false;
  }
}

/** The wanted pages that the document has, or all of them when none is named. */
export function chooseTargetPages(pageCount: number, pageNumbers?: readonly number[] | null): number[] {
  if (pageNumbers?.length) return normalizePageNumberList(pageNumbers, pageCount);
  return Array.from({ length: pageCount }, (_, index) => index + 1);
}

export function getPdfTargetPageNumbers(bytes: Uint8Array, pageNumbers?: number[] | null): Promise<number[]> {
  return askPdf(bytes, ({ numPages }) => chooseTargetPages(numPages, pageNumbers));
}

/** What the author of a PDF allows, or null when the file can't tell. */
export async function tryGetPdfPermissions(bytes: Uint8Array): Promise<{ permissions?: number[] } | null> {
  try {
    return await askPdf(bytes, async (document) => {
      const permissions = await document.getPermissions().catch(() => null);
      return permissions ? { permissions } : {};
    });
  } catch {
    return null;
  }
}
