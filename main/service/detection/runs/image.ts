import { lookupOcrPagesForBuffer } from '#main/ocr/pages/detection-result-cache.ts';
import type { ImagePipeline } from '#main/pipelines/pictures/image-pipeline.ts';
import { countImageParts } from '#main/pipelines/pictures/reading/long-image-progress.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { clamp } from '#shared/numbers.ts';
import { type DetectionRunResult, type DetectionTask, documentOptions } from './detection-run.ts';

const SECONDS_PER_PAGE = 10;

const isCount = (value: unknown, least: number): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value >= least;

export async function detectImage(task: DetectionTask, image: ImagePipeline): Promise<DetectionRunResult> {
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
  // The road answers a cancellation as a failure.
  throwIfAborted(task.cancelSignal);
  events.progress({ fileName, type: 'done', stage: 'finalize', percent: 100, message: '图片分析完成' });
  try {
    const pages = lookupOcrPagesForBuffer(bytes, (await ocr?.cacheScope())?.keySuffix);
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
    return countImageParts((await sharp(bytes).metadata()).autoOrient.height);
  } catch {
    return 1;
  }
}
