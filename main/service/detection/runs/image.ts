import type { DocumentOptions } from '#main/pipelines/document-options.ts';
import type { ImageResult } from '#main/pipelines/document-results.ts';
import type { PipelineProgressCallback } from '#main/pipelines/pipeline-events.ts';
import type { StoredOcrPage } from '#main/service/sources/source-ocr-pages.ts';
import { clamp } from '#shared/numbers.ts';
import { type DetectionRunResult, type DetectionTask, documentOptions } from './detection-run.ts';

const SECONDS_PER_PAGE = 10;
/** A picture taller than this is a scroll of pages. */
const MAX_SINGLE_PAGE_HEIGHT = 4_000;
const SCROLLED_PAGE_HEIGHT = 2_920;

const isCount = (value: unknown, least: number): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value >= least;

/** The road of one picture, around the engine of its task. */
export interface ImageDetector {
  processImage(
    bytes: Uint8Array,
    useOcr: boolean,
    fileName: string,
    options: DocumentOptions & { onProgress?: PipelineProgressCallback },
  ): Promise<ImageResult>;
  lookupOcrPagesForBuffer(bytes: Uint8Array): Promise<StoredOcrPage[] | null>;
}

export async function detectImage(task: DetectionTask, image: ImageDetector): Promise<DetectionRunResult> {
  const { events, fileName, bytes, ocr, ocrPagesKey } = task;
  const estimatedPages = await estimateImagePages(bytes);
  const etaSeconds = Math.max(1, SECONDS_PER_PAGE * estimatedPages);
  events.progress({
    fileName,
    type: 'start',
    stage: 'warmup',
    percent: 0,
    currentPage: 0,
    totalPages: estimatedPages,
    etaSeconds,
    message: '正在启动OCR引擎，首次识别可能稍慢…',
  });
  const result = await image.processImage(bytes, true, fileName, {
    ...documentOptions(task),
    mode: 'detect-only',
    onProgress: (progress) => {
      const totalPages = isCount(progress.totalPages, 1) ? Math.floor(progress.totalPages) : estimatedPages;
      const currentPage = isCount(progress.currentPage, 0)
        ? Math.floor(progress.currentPage)
        : pageAt(progress.percent ?? 0, totalPages);
      events.progress({ ...progress, fileName, etaSeconds, totalPages, currentPage });
    },
  });
  events.progress({ fileName, type: 'done', stage: 'finalize', percent: 100, message: '图片分析完成' });
  try {
    const pages = await image.lookupOcrPagesForBuffer(bytes);
    if (pages?.length) ocr?.pages.set(ocrPagesKey, pages);
  } catch {
    // Review then recognises the picture once more.
  }
  return { result };
}

function pageAt(percent: number, totalPages: number): number {
  if (percent <= 0) return 0;
  return clamp(Math.round((percent / 100) * totalPages), 1, totalPages);
}

export async function estimateImagePages(bytes: Uint8Array): Promise<number> {
  try {
    const { default: sharp } = await import('sharp');
    const { width = 0, height = 0 } = await sharp(bytes).metadata();
    return width > 0 && height > MAX_SINGLE_PAGE_HEIGHT ? Math.ceil(height / SCROLLED_PAGE_HEIGHT) : 1;
  } catch {
    return 1;
  }
}
