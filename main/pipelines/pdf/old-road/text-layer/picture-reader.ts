// Recognises what the plans ask for: region by region where it can, and a picture that repeats only once.
import type { OcrWorkCount, OcrWorkProgress, PdfOcrFailureReason } from '#bridge/contract/pdf-detection.ts';
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import { taskPowerState } from '#main/base/task-power-state.ts';
import { mapTextPdfImageRegionToPixels } from '#main/canonical/pdf/image-ocr-plan.ts';
import { ocrError, ocrFailureReason } from '#main/ocr/ocr-result.ts';
import type { OcrItem } from '#main/ocr/pages/ocr-items.ts';
import { type ImageRecognizer, recognizePageImage } from '#main/ocr/pages/page-recognition.ts';
import type { OcrPageImage } from '#main/ocr/pages/page-records.ts';
import { rethrowCancellation, throwIfOcrAborted } from '#main/ocr/runner/ocr-abort.ts';
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import type { PixelRect, Size } from '#shared/geometry/boxes.ts';
import type { OcrPage } from '#shared/ocr-page.ts';
import type { TextPdfImageOcrPlan } from '#shared/pdf/image-ocr-plan.ts';
import { buildTextPdfImageRegionCacheKey, translateTextPdfRegionOcrTextsToPage } from './picture-work.ts';

/** At which the work is counted before any page is drawn. */
const PLANNING_DPI = 150;

export type PageFrame = Omit<PdfPageImage, 'buffer'>;

export interface PictureReading {
  /** The picture of the page in whose pixels the lines stand; none when it could not be drawn. */
  frame?: PageFrame;
  /** After a failure, those of the regions that could be read. */
  lines: OcrItem[];
  failure?: PdfOcrFailureReason;
}

export interface PictureTools {
  runner: ImageRecognizer;
  renderPage(pageNumber: number): Promise<PdfPageImage | undefined>;
  tempDir: string;
  cancelSignal?: AbortSignal;
}

const isByRegions = ({ mode, regions }: TextPdfImageOcrPlan) => mode === 'regions' && regions.length > 0;

function regionsOn(plan: TextPdfImageOcrPlan, { width, height }: Size): { box: PixelRect; key: string }[] {
  return plan.regions.map((region) => {
    const box = mapTextPdfImageRegionToPixels(plan, region, width, height);
    return { box, key: buildTextPdfImageRegionCacheKey(region, box) };
  });
}

function provisionalFrame(plan: TextPdfImageOcrPlan): PageFrame {
  const { pageNumber, pageWidth, pageHeight, cropBoxX, cropBoxY, cropBoxWidthPts, cropBoxHeightPts } = plan;
  const [width, height] = [pageWidth, pageHeight].map((points) => Math.ceil((points * PLANNING_DPI) / 72));
  return { pageNumber, width, height, cropBoxX, cropBoxY, cropBoxWidthPts, cropBoxHeightPts };
}

export class PictureReader {
  readonly progress: OcrWorkProgress;
  /** Another engine than the chosen one has read something. */
  usedFallback = false;
  readonly #tools: PictureTools;
  readonly #cached: ReadonlyMap<number, OcrPage>;
  /** In pixels of the region. */
  readonly #results = new Map<string, OcrItem[]>();
  readonly #pagesOfKey = new Map<string, Set<number>>();
  readonly #superseded = new Set<string>();
  readonly #wholePages = new Set<number>();

  constructor(
    plans: readonly TextPdfImageOcrPlan[],
    cached: ReadonlyMap<number, OcrPage>,
    tools: PictureTools,
  ) {
    this.#tools = tools;
    this.#cached = cached;
    const open = plans.filter(({ pageNumber }) => !cached.has(pageNumber));
    const byRegions = open.filter(isByRegions);
    let placements = 0;
    for (const plan of byRegions) {
      for (const { key } of regionsOn(plan, provisionalFrame(plan))) this.#noteKey(key, plan.pageNumber);
      placements += plan.regions.length;
    }
    const count = (total: number) => ({ total, completed: 0, samples: 0, elapsedMs: 0 });
    this.progress = {
      region: { ...count(this.#pagesOfKey.size), superseded: 0 },
      fullPage: count(open.length - byRegions.length),
      reuse: { total: plans.length - open.length + placements - this.#pagesOfKey.size, completed: 0 },
      preparing: false,
    };
  }

  /** Fails only when it is cancelled. */
  async read(plan: TextPdfImageOcrPlan, onRecognizing: () => void): Promise<PictureReading> {
    const known = this.#readKnown(plan);
    if (known) {
      onRecognizing();
      return known;
    }
    let image: PdfPageImage | undefined;
    this.progress.preparing = true;
    try {
      image = await this.#tools.renderPage(plan.pageNumber);
    } catch (error) {
      rethrowCancellation(error, this.#tools.cancelSignal);
      if (ocrFailureReason(error) === 'timeout') return { lines: [], failure: 'timeout' };
    } finally {
      this.progress.preparing = false;
    }
    if (!image) return { lines: [], failure: 'render' };
    onRecognizing();
    const { buffer: _buffer, ...frame } = image;
    return {
      frame,
      ...(await (isByRegions(plan) ? this.#readRegions(plan, image) : this.#readWhole(image))),
    };
  }

  #readKnown(plan: TextPdfImageOcrPlan): PictureReading | undefined {
    const frame = provisionalFrame(plan);
    const page = this.#cached.get(plan.pageNumber);
    if (page) {
      this.progress.reuse.completed += 1;
      return {
        frame: { ...frame, width: page.pageWidth ?? 0, height: page.pageHeight ?? 0 },
        lines: page.lines,
      };
    }
    const regions = isByRegions(plan) ? regionsOn(plan, frame) : [];
    if (regions.length === 0 || regions.some(({ key }) => !this.#results.has(key))) return undefined;
    this.progress.reuse.completed += regions.length;
    const lines = regions.flatMap(({ key, box }) =>
      translateTextPdfRegionOcrTextsToPage(this.#results.get(key)!, box),
    );
    return { frame, lines };
  }

  async #readRegions(plan: TextPdfImageOcrPlan, image: PdfPageImage): Promise<PictureReading> {
    const { cancelSignal } = this.#tools;
    const lines: OcrItem[] = [];
    let isComplete = true;
    for (const { key, box } of regionsOn(plan, image)) {
      throwIfOcrAborted(cancelSignal);
      try {
        lines.push(...translateTextPdfRegionOcrTextsToPage(await this.#readRegion(image, key, box), box));
      } catch (error) {
        rethrowCancellation(error, cancelSignal);
        isComplete = false;
      }
    }
    if (isComplete) return { lines };
    this.progress.fullPage.total += 1;
    const whole = await this.#readWhole(image);
    if (whole.failure) return { ...whole, lines };
    this.#supersedeRegionsOf(plan.pageNumber);
    return whole;
  }

  async #readRegion(image: PdfPageImage, key: string, box: PixelRect): Promise<OcrItem[]> {
    const { region, reuse } = this.progress;
    const known = this.#results.get(key);
    if (known) {
      reuse.completed += 1;
      return known;
    }
    this.#noteKey(key, image.pageNumber);
    region.total = this.#pagesOfKey.size;
    const buffer = await imageLibrary(image.buffer).extract(box).png({ compressionLevel: 6 }).toBuffer();
    const lines = await this.#recognize({ pageNumber: image.pageNumber, buffer, ...box }, region);
    this.#results.set(key, lines);
    this.#superseded.delete(key);
    region.superseded = this.#superseded.size;
    return lines;
  }

  async #readWhole(image: PdfPageImage): Promise<PictureReading> {
    try {
      return { lines: await this.#recognize(image, this.progress.fullPage) };
    } catch (error) {
      rethrowCancellation(error, this.#tools.cancelSignal);
      return { lines: [], failure: ocrFailureReason(error) };
    }
  }

  async #recognize(picture: OcrPageImage, count: OcrWorkCount): Promise<OcrItem[]> {
    const { runner, tempDir, cancelSignal } = this.#tools;
    const startedAt = taskPowerState.awakeNow();
    const options = { tempDir, cancelSignal, skipBlankPageHeuristic: true, retryFailedResult: true };
    const result = await recognizePageImage(runner, picture, options);
    count.elapsedMs += taskPowerState.awakeNow() - startedAt;
    if (!result.success) throw ocrError(result);
    count.completed += 1;
    count.samples += 1;
    this.usedFallback ||= result.engineFallback !== undefined;
    return result.texts;
  }

  #noteKey(key: string, pageNumber: number): void {
    this.#pagesOfKey.set(key, (this.#pagesOfKey.get(key) ?? new Set<number>()).add(pageNumber));
  }

  #supersedeRegionsOf(pageNumber: number): void {
    this.#wholePages.add(pageNumber);
    for (const [key, pages] of this.#pagesOfKey) {
      if (!pages.has(pageNumber) || this.#results.has(key)) continue;
      if ([...pages].every((page) => this.#wholePages.has(page))) this.#superseded.add(key);
    }
    this.progress.region.superseded = this.#superseded.size;
  }
}
