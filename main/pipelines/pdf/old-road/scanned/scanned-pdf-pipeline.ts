import { basename } from 'node:path';
import { inWorkFolder } from '#main/base/work-folders.ts';
import { resolveActiveOcrQualityPlan } from '#main/ocr/engines/engine-service.ts';
import { DetectionResultCache } from '#main/ocr/pages/detection-result-cache.ts';
import { throwIfOcrAborted } from '#main/ocr/runner/ocr-abort.ts';
import { getPdfTargetPageNumbers } from '#main/pdf/library/pdf-document.ts';
import { buildPdfFromImages } from '#main/pdf/render/page-images.ts';
import type { PdfOptions } from '#main/pipelines/document-options.ts';
import type { PdfResult } from '#main/pipelines/document-results.ts';
import type { EngineServices } from '#main/pipelines/engine-services.ts';
import type { PdfEngine } from '#main/pipelines/pdf/text/text-pdf-pipeline.ts';
import type { PipelineProgressCallback } from '#main/pipelines/pipeline-events.ts';
import { codedError, codeOf, messageOf } from '#shared/errors.ts';
import { scanPages, supplementPages } from './page-loop.ts';
import { ScannedPageReader } from './page-reader.ts';
import { describeDocument } from './scanned-result.ts';
import { offerPage, report, type ScannedPage, type ScannedRun } from './scanned-run.ts';

const DEFAULT_DPI = 150;
const DEFAULT_NAME = 'document.pdf';
const UNREADABLE_PICTURE = /unsupported image format/i;

/** Reads a PDF as pictures: every page is drawn, recognised, searched and, for an export, masked. */
export class ScannedPdfPipeline {
  readonly #engine: PdfEngine;
  readonly #services: EngineServices;

  constructor(engine: PdfEngine, services: EngineServices) {
    this.#engine = engine;
    this.#services = services;
  }

  /** Never throws: a failure and a cancellation are answered. */
  async processScannedPdf(
    bytes: Uint8Array,
    sourcePath?: string,
    onProgress?: PipelineProgressCallback,
    options: PdfOptions = {},
    kind: 'scanned' | 'hybrid' = 'scanned',
  ): Promise<PdfResult> {
    const startedAt = Date.now();
    const answer = () => ({
      fileName: DEFAULT_NAME,
      fileType: 'pdf',
      processingTime: Date.now() - startedAt,
    });
    try {
      const run = await this.#start(bytes, basename(sourcePath || DEFAULT_NAME), onProgress, options);
      const dpi = (await resolveActiveOcrQualityPlan(run.ocr.engine))?.dpi ?? DEFAULT_DPI;
      const pages = await readDocument(run, dpi);
      throwIfOcrAborted(options.cancelSignal);
      const pdfBuffer = run.isExport ? await writeMaskedPdf(run, pages) : undefined;
      const document = await describeDocument(run, pages, kind === 'hybrid' ? 'mixed' : 'scanned_pdf');
      const message = run.isExport ? '文件处理完成' : 'PDF检测完成';
      report(run, { type: 'done', stage: 'done', currentPage: pages.length, percent: 100, message });
      return { ...document, ...answer(), success: true, dpi_used: dpi, ...(pdfBuffer && { pdfBuffer }) };
    } catch (error) {
      const failure = { error: failureText(error), errorCode: codeOf(error) };
      return { ...answer(), success: false, matches: [], ...failure };
    }
  }

  async #start(
    bytes: Uint8Array,
    fileName: string,
    onProgress: PipelineProgressCallback | undefined,
    options: PdfOptions,
  ): Promise<ScannedRun> {
    const engine = this.#engine;
    const { cancelSignal, overrideDocType } = options;
    throwIfOcrAborted(cancelSignal);
    if (options.enablePseudonymization && (options.exportMapping || options.mappingOutputPath)) {
      throw codedError('PLAINTEXT_PSEUDONYM_EXPORT_DISABLED', '明文假名表导出已停用');
    }
    const targetPages = await getPdfTargetPageNumbers(bytes, options.pageNumbers);
    throwIfOcrAborted(cancelSignal);
    if (targetPages.length === 0) throw new Error('无法从 PDF 中提取页面，请确认文件未损坏');
    const documentPages = options.pdfDocumentTotalPages ?? targetPages.at(-1)!;
    engine.sealTask.setTargets(Array.from({ length: documentPages }, (_, index) => index + 1));
    return {
      ...this.#services,
      engine,
      bytes,
      bufferHash: DetectionResultCache.shared().calculateBufferHash(bytes),
      fileName,
      options,
      onProgress,
      targetPages,
      documentPages,
      isExport: options.mode !== 'detect-only',
      learned: {
        names: new Map(),
        organisations: new Map(),
        occurrences: new Map(),
        selection: overrideDocType && engine.router.selectStrategy('', fileName, overrideDocType),
        routeHint: options.hint,
        tokens: [],
        signatureCount: 0,
      },
    };
  }
}

async function readDocument(run: ScannedRun, dpi: number): Promise<ScannedPage[]> {
  report(run, { type: 'start', stage: 'init', currentPage: 0, percent: 0, message: '开始处理' });
  await offerPage(run, {
    pageNumber: run.targetPages[0],
    totalPages: run.documentPages,
    ocrText: '',
    matches: [],
    phase: 'ocr_plan',
    streamProcessedPages: 0,
    streamStatusText: `正在识别图片内容 0 / ${run.targetPages.length} 页`,
  });
  return inWorkFolder(async (tempDir) => {
    const reader = new ScannedPageReader(run, tempDir);
    await reader.open();
    const pages = await scanPages(run, reader, dpi);
    await supplementPages(run, pages);
    throwIfOcrAborted(run.options.cancelSignal);
    await reader.keep(pages.flatMap(({ record }) => record ?? []));
    return pages;
  });
}

function writeMaskedPdf(run: ScannedRun, pages: readonly ScannedPage[]): Promise<Uint8Array> {
  report(run, { stage: 'finalize', currentPage: pages.length, percent: 95, message: '生成 PDF 输出' });
  return buildPdfFromImages(pages.flatMap(({ output }) => output ?? []));
}

function failureText(error: unknown): string {
  const text = messageOf(error, '无法处理该 PDF 文件，请确认文件未损坏');
  // What has a code was written for the user, though it may quote the library.
  if (codeOf(error) || !UNREADABLE_PICTURE.test(text)) return text;
  return '当前环境缺少图片处理模块的 PDF 渲染支持，请确认该模块已正确安装，或联系管理员配置运行环境。';
}
