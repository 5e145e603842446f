// Reads the picture of a page or of a region: at full size, and once more smaller when that fails.
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import { inWorkFolder } from '#main/base/work-folders.ts';
import { codedError, codeOf, messageOf } from '#shared/errors.ts';
import type { Rect, Size, SourceCharBox } from '#shared/geometry/boxes.ts';
import { failedOcrResult, type OcrImageResult, ocrError } from '../ocr-result.ts';
import { prepareImageForOcr, rescaleOcrBoxes } from '../runner/image-preparation.ts';
import { rethrowCancellation, throwIfOcrAborted } from '../runner/ocr-abort.ts';
import type { OcrRunner } from '../runner/ocr-runner.ts';
import { computeOcrTimeoutMs } from '../runner/ocr-timeout.ts';
import { toOcrRect } from './ocr-items.ts';
import type { OcrPageImage } from './page-records.ts';

/** Of 255 greys. Even a pencil stroke differs more from its paper. */
const BLANK_GREY_SPAN = 8;

interface Attempt {
  ending: string;
  maxLongEdge: number;
  maxPixels: number;
  charBoxes: boolean;
}

const FULL: Attempt = { ending: '.ocr.png', maxLongEdge: 2200, maxPixels: 4_000_000, charBoxes: true };
const PAGE_RETRY: Attempt = {
  ending: '.ocr-lite.png',
  maxLongEdge: 1600,
  maxPixels: 2_560_000,
  charBoxes: false,
};
const REGION_RETRY: Attempt = {
  ending: '.lite.png',
  maxLongEdge: 1600,
  maxPixels: 2_000_000,
  charBoxes: true,
};

export type ImageRecognizer = Pick<OcrRunner, 'recognizeImage'>;

export interface PageRecognition {
  tempDir: string;
  skipBlankPageHeuristic?: boolean;
  cancelSignal?: AbortSignal;
  /** Also tries again after an answer that says it failed, not only after an error. */
  retryFailedResult?: boolean;
  onRetry?: () => void;
}

export interface OcrRegionLine {
  text: string;
  /** In pixels of the region's picture. */
  bbox: Rect;
  confidence: number;
  charBoxes?: SourceCharBox[];
}

/** By its pixels: the compressed bytes of a page with a single name on it can look like those of an empty one. */
export async function isBlankPage(png: Uint8Array): Promise<boolean> {
  try {
    const greys = await imageLibrary(png).flatten({ background: '#ffffff' }).greyscale().raw().toBuffer();
    return greys.every((grey) => Math.abs(grey - greys[0]) < BLANK_GREY_SPAN);
  } catch {
    return false;
  }
}

/** Throws only when it is cancelled, and leaves no file behind. Boxes are in pixels of the page's picture. */
export async function recognizePageImage(
  runner: ImageRecognizer,
  page: OcrPageImage,
  { tempDir, skipBlankPageHeuristic, cancelSignal, retryFailedResult, onRetry }: PageRecognition,
): Promise<OcrImageResult> {
  throwIfOcrAborted(cancelSignal);
  if (!skipBlankPageHeuristic && (await isBlankPage(page.buffer))) {
    return {
      success: true,
      image_path: '',
      texts: [],
      meta: { total_chars: 0, total_lines: 0, avg_confidence: 1 },
    };
  }
  const stem = join(tempDir, `page_${page.pageNumber}`);
  try {
    await writeFile(`${stem}.png`, page.buffer);
    try {
      const result = await recognizeFile(runner, stem, page, FULL, cancelSignal);
      if (result.success || !retryFailedResult) return result;
    } catch (error) {
      rethrowCancellation(error, cancelSignal);
    }
    onRetry?.();
    return await recognizeFile(runner, stem, page, PAGE_RETRY, cancelSignal);
  } catch (error) {
    rethrowCancellation(error, cancelSignal);
    return failedOcrResult(`${stem}.png`, messageOf(error), codeOf(error));
  } finally {
    await Promise.allSettled(['.png', FULL.ending, PAGE_RETRY.ending].map((ending) => rm(stem + ending)));
  }
}

export async function recognizePdfRegionForTools(
  runner: ImageRecognizer,
  png: Uint8Array,
  width: number,
  height: number,
): Promise<OcrRegionLine[]> {
  return inWorkFolder(async (folder) => {
    const stem = join(folder, 'region');
    const read = async (attempt: Attempt) => {
      const result = await recognizeFile(runner, stem, { width, height }, attempt);
      if (!result.success) throw ocrError(result, 'OCR_INCOMPLETE');
      return result.texts.filter(({ text }) => text.trim());
    };
    await writeFile(`${stem}.png`, png);
    const lines = await read(FULL).catch(() => read(REGION_RETRY));
    return lines.map(({ text, confidence, charBoxes, bbox: corners }) => {
      const bbox = toOcrRect(corners);
      if (!bbox) throw codedError('OCR_GEOMETRY_INCOMPLETE', 'OCR_GEOMETRY_INCOMPLETE');
      return { text, bbox, confidence, ...(charBoxes && { charBoxes }) };
    });
  });
}

async function recognizeFile(
  runner: ImageRecognizer,
  stem: string,
  { width, height }: Size,
  { ending, maxLongEdge, maxPixels, charBoxes }: Attempt,
  cancelSignal?: AbortSignal,
): Promise<OcrImageResult> {
  const input = await prepareImageForOcr(`${stem}.png`, stem + ending, width, height, maxLongEdge, maxPixels);
  throwIfOcrAborted(cancelSignal);
  const timeoutMs = computeOcrTimeoutMs(input.width, input.height);
  const result = await runner.recognizeImage(input.path, { timeoutMs, charBoxes, cancelSignal });
  throwIfOcrAborted(cancelSignal);
  return rescaleOcrBoxes(result, input.scaleX, input.scaleY);
}
