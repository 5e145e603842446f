// Reads the text in the pictures of a page, and never the same pixels twice.
import { createHash } from 'node:crypto';
import type { PdfOcrFailureReason } from '#bridge/contract/pdf-detection.ts';
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import { partJoinedNumbers } from '#main/canonical/joined-numbers.ts';
import { mapTextPdfImageRegionToPixels } from '#main/canonical/pdf/image-ocr-plan.ts';
import type { PdfOcrLine } from '#main/canonical/pdf/source-pages.ts';
import type { CellFinder } from '#main/canonical/pdf/table-cells.ts';
import { buildOcrPageForManualRotation } from '#main/ocr/pages/page-records.ts';
import { isPoorlyRead } from '#main/ocr/pages/poor-reading.ts';
import { withoutFalseTables } from '#main/ocr/pages/text-in-cells.ts';
import { isTooSmallToRead } from '#main/pdf/render/page-images.ts';
import type { PdfRenderer } from '#main/pdf/render/pdf-render-client.ts';
import type { AnalyzedPdfPage, PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import { areUpright, ideographsOf, pictureCellFinder } from '#main/pdf/ruled-tables/picture-cells.ts';
import type { PdfOptions } from '#main/pipelines/document-options.ts';
import type { PdfSourceStats } from '#main/pipelines/document-results.ts';
import { turnSize } from '#main/pipelines/turned-back.ts';
import { intersectionArea, isValidRect, scaleRect } from '#shared/geometry/box-math.ts';
import type { PixelRect, Point, Rect, Size, SourceCharBox } from '#shared/geometry/boxes.ts';
import type { OcrPage, ReadPicture } from '#shared/ocr-page.ts';
import type { TextPdfImageOcrPlan } from '#shared/pdf/image-ocr-plan.ts';
import {
  IDENTITY_TRANSFORM,
  PDF_SOURCE_PIPELINE_VERSION,
  readTransform6,
} from '#shared/pdf/page-geometry.ts';
import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import { boxOfItem } from '#shared/pdf/text-item-roles.ts';
import { type GreyRegion, greyRegionOf } from './grey-region.ts';
import { accountsForInk, readHiddenLayer } from './hidden-layer.ts';
import { alignToPrint, type LayerLine } from './layer-alignment.ts';
import { confirmsLayer, takeLayerSample } from './layer-sample.ts';
import { joinStackedLines } from './stacked-lines.ts';
import { textLineCache } from './text-line-cache.ts';

const OCR_DPI = 150;
const MAX_OWN_REGIONS = 32;

/** Who read the last region of a page. */
export type RecognitionSource = 'text-layer' | 'engine';

export interface RegionRecognizer {
  /** Tells apart the engines and models whose lines may differ; empty when that is not known. */
  cacheNamespace(): Promise<string>;
  /** `isFallback`: another engine than the chosen one read it. */
  recognize(png: Uint8Array, size: Size): Promise<{ lines: PdfOcrLine[]; isFallback: boolean }>;
  /** Always with the built-in engine, the quickest for a few words. Nothing when it can't run on this machine. */
  recognizeSample(png: Uint8Array, size: Size): Promise<PdfOcrLine[] | undefined>;
}

type Timer = 'analysisMs' | 'rasterMs' | 'ocrMs' | 'fusionMs';

export async function timed<T>(stats: PdfSourceStats, timer: Timer, work: () => T | Promise<T>): Promise<T> {
  const startedAt = Date.now();
  try {
    return await work();
  } finally {
    stats[timer] += Date.now() - startedAt;
  }
}

/** Of one extraction. */
export class PagePictures {
  readonly sources = new Map<number, RecognitionSource>();
  /**
   * Pages with a picture that was not read: it could not be decoded or drawn large enough, is too blurred, or this machine
   * reads none.
   */
  readonly incompletePages = new Map<number, PdfOcrFailureReason>();
  /** The same for pages whose regions show the same pixels at the same places. */
  readonly looks = new Map<number, string>();
  /** By page: what a later run need not read again. */
  readonly finished = new Map<number, ReadPicture[]>();
  readonly #client: PdfRenderer;
  readonly #recognizer: RegionRecognizer;
  readonly #stats: PdfSourceStats;
  readonly #earlierPages: ReadonlyMap<number, OcrPage>;
  readonly #earlierPictures: ReadonlyMap<string, PdfOcrLine[]>;
  /** Oldest first. */
  readonly #regions = new Map<string, PdfOcrLine[]>();
  /** By their keys: pictures that were read, but perhaps not by the chosen engine. */
  readonly #substituted = new Set<string>();
  #namespace: Promise<string> | undefined;
  #lastImage: PdfPageImage | undefined;

  /** @param earlier What an earlier run has read, which may have been before the application was started. */
  constructor(
    client: PdfRenderer,
    recognizer: RegionRecognizer,
    stats: PdfSourceStats,
    { earlierPages = [], earlierPictures = [] }: Pick<PdfOptions, 'earlierPages' | 'earlierPictures'>,
  ) {
    this.#client = client;
    this.#recognizer = recognizer;
    this.#stats = stats;
    this.#earlierPages = new Map(earlierPages.map((page) => [page.pageNumber, page]));
    const sound = earlierPictures.filter(({ lines }) => lines.every(isSoundLine));
    this.#earlierPictures = new Map(sound.map(({ key, lines }) => [key, lines]));
  }

  /** The lines in the space of the structure, which `rotation` has turned upright. A turned page is read whole. */
  async read(
    structure: PdfPageStructure,
    plan: TextPdfImageOcrPlan,
    rotation: number,
  ): Promise<PdfOcrLine[]> {
    const { pageNumber, width, height } = structure;
    const regions = plan.mode === 'regions' ? plan.regions : [{ x: 0, y: 0, width, height }];
    const layer = rotation === 0 ? readHiddenLayer(structure, regions) : [];
    const lines: PdfOcrLine[] = [];
    const image = await this.render(structure);
    const isKeptAsPage = rotation === 0 && showsOnlyPicture(structure, plan);
    const earlier = isKeptAsPage ? this.#earlierLinesOf(pageNumber, image) : undefined;
    if (image.lacksPicture || isTooSmallToRead(image, OCR_DPI))
      this.incompletePages.set(pageNumber, 'render');
    const seen: unknown[] = [image.width, image.height];
    const finished: ReadPicture[] = [];
    for (const [index, region] of regions.entries()) {
      const box =
        plan.mode === 'regions'
          ? mapTextPdfImageRegionToPixels(plan, region, image.width, image.height)
          : { left: 0, top: 0, width: image.width, height: image.height };
      // What a layer says is not kept by pixels: it need not be true of another page that looks the same.
      const offered = layer[index];
      const ofLayer = offered && (await this.#readLayer(offered, structure, image, box));
      this.sources.set(pageNumber, ofLayer ? 'text-layer' : 'engine');
      if (ofLayer) {
        this.#stats.ocrCalls += 1;
        lines.push(...ofLayer);
        continue;
      }
      const upright = turnSize(image, rotation);
      const png = await cropRegion(image, box, rotation);
      const key = await this.#keyOf(png, rotation);
      seen.push(box, key);
      const read = await this.#readRegion(png, key, turnSize(box, rotation), earlier);
      if (!this.#substituted.has(key)) finished.push({ key, lines: read });
      // Whoever turns a page by hand has looked at it.
      if (rotation === 0 && isPoorlyRead(read)) this.incompletePages.set(pageNumber, 'recognition');
      for (const line of read)
        lines.push(toPageSpace(line, box, width / upright.width, height / upright.height));
    }
    if (!image.lacksPicture && seen.length === 2 + 2 * regions.length)
      this.looks.set(pageNumber, JSON.stringify(seen));
    if (!isKeptAsPage && !this.incompletePages.has(pageNumber)) this.finished.set(pageNumber, finished);
    this.#lastImage = image;
    return lines;
  }

  /**
   * Finds the table cell of a text on the page that was read last, by the lines that its picture shows.
   * @param upright The page and the lines read in it, turned clockwise by `rotation`.
   */
  async findCells(
    { structure, lines }: { structure: AnalyzedPdfPage; lines: readonly PdfOcrLine[] },
    rotation: number,
  ): Promise<CellFinder | undefined> {
    const image = this.#lastImage;
    if (image?.pageNumber !== structure.pageNumber || !areUpright(lines)) return undefined;
    if (rotation === 0 && !mayShowTable(structure, lines)) return undefined;
    // A plan of a building has no other lines than those that the file draws.
    if (structure.ruledTables.length > 0 && !structure.imagePlan?.detectedImageCount) return undefined;
    const { buffer, width, height } = await buildOcrPageForManualRotation(image, rotation);
    const scale = width / structure.width;
    const { greys } = await greyRegionOf(buffer, { left: 0, top: 0, width, height }, scale);
    const texts = lines.map(({ bbox }) => bbox);
    const firstTableId = structure.ruledTables.length;
    const cellOf = pictureCellFinder(
      greys,
      { width, height },
      scale,
      texts,
      ideographsOf(lines),
      firstTableId,
    );
    return withoutFalseTables(lines, cellOf);
  }

  /** In the picture. */
  #earlierLinesOf(pageNumber: number, image: PdfPageImage): PdfOcrLine[] | undefined {
    const page = this.#earlierPages.get(pageNumber);
    if (!page?.pageWidth || !page.pageHeight) return undefined;
    const whole = { left: 0, top: 0, width: image.width, height: image.height };
    const [scaleX, scaleY] = [image.width / page.pageWidth, image.height / page.pageHeight];
    return page.lines.flatMap(({ bbox, ...line }) =>
      bbox && isValidRect(bbox) ? toPageSpace({ ...line, bbox }, whole, scaleX, scaleY) : [],
    );
  }

  /** Nothing for a layer that can't be trusted. */
  async #readLayer(
    layer: readonly LayerLine[],
    structure: PdfPageStructure,
    image: PdfPageImage,
    box: PixelRect,
  ): Promise<PdfOcrLine[] | undefined> {
    const region = await greyRegionOf(image.buffer, box, image.width / structure.width);
    if (!accountsForInk(layer, region)) return undefined;
    // Where nothing can be read, the layer is all that there is.
    if ((await this.#isShown(layer, region, structure)) === false) return undefined;
    return layer.map((line) => alignToPrint(line, region));
  }

  async #isShown(
    lines: readonly LayerLine[],
    region: GreyRegion,
    structure: PdfPageStructure,
  ): Promise<boolean | undefined> {
    const sample = await takeLayerSample(lines, region, structure);
    const read = sample && (await this.readSample(sample));
    return sample && read && confirmsLayer(sample, read);
  }

  /** Nothing on a machine that can't read. */
  readSample({ png, width, height }: Size & { png: Uint8Array }): Promise<PdfOcrLine[] | undefined> {
    return timed(this.#stats, 'ocrMs', () => this.#recognizer.recognizeSample(png, { width, height }));
  }

  /** @param onlyOperator The place of a backdrop in the page's operator list, to be drawn without all else. */
  async render({ pageNumber }: PdfPageStructure, onlyOperator?: number): Promise<PdfPageImage> {
    const image = await timed(this.#stats, 'rasterMs', () =>
      this.#client.request({
        method: 'render',
        pageNumber,
        dpi: OCR_DPI,
        omitWatermarks: true,
        mayShrink: true,
        ...(onlyOperator !== undefined && { onlyOperator }),
      }),
    );
    if (!image.buffer?.length || !(image.width > 0 && image.height > 0)) throw new Error('PDF 页面图像无效');
    return image;
  }

  async #keyOf(png: Uint8Array, rotation: number): Promise<string> {
    this.#namespace ??= this.#recognizer.cacheNamespace();
    return createHash('sha256')
      .update(`${PDF_SOURCE_PIPELINE_VERSION}${await this.#namespace}${rotation}`)
      .update(png)
      .digest('hex');
  }

  async #readRegion(png: Uint8Array, key: string, size: Size, earlier?: PdfOcrLine[]): Promise<PdfOcrLine[]> {
    const namespace = await this.#namespace;
    const known =
      this.#regions.get(key) ??
      (namespace ? (textLineCache.get(key) ?? this.#earlierPictures.get(key)) : undefined) ??
      earlier;
    if (known) {
      this.#stats.reusedRegions += 1;
      return known;
    }
    const read = await timed(this.#stats, 'ocrMs', () => this.#recognizer.recognize(png, size));
    this.#stats.ocrCalls += 1;
    if (read.lines.some(({ text, bbox }) => text.trim() !== '' && !isValidRect(bbox))) {
      throw new Error('图片识别定位不完整');
    }
    const lines = joinStackedLines(read.lines.map(withSoundCharBoxes)).map(partJoinedNumbers);
    this.#regions.set(key, lines);
    if (this.#regions.size > MAX_OWN_REGIONS) this.#regions.delete(this.#regions.keys().next().value!);
    if (namespace && !read.isFallback) textLineCache.set(key, lines);
    else this.#substituted.add(key);
    return lines;
  }
}

/** A page is kept with its own text, so only one that has none tells what was read in the picture. */
function showsOnlyPicture({ items }: PdfPageStructure, { mode }: TextPdfImageOcrPlan): boolean {
  return mode === 'full-page' && !items.some(({ role, str }) => role !== 'hidden_ocr' && str.trim() !== '');
}

/** Cells keep texts apart: a logo with one line needs none. */
function mayShowTable(
  { imagePlan, items, viewportTransform }: PdfPageStructure,
  lines: readonly PdfOcrLine[],
) {
  if (imagePlan?.mode !== 'regions') return true;
  const toViewport = readTransform6(viewportTransform) ?? IDENTITY_TRANSFORM;
  const isInPicture = (box: Rect) => imagePlan.regions.some((region) => intersectionArea(region, box) > 0);
  const ownTexts = items.filter((item) => isInPicture(boxOfItem(item, toViewport)));
  return lines.length + ownTexts.length >= 2;
}

async function cropRegion(image: PdfPageImage, box: PixelRect, rotation: number): Promise<Uint8Array> {
  const isWhole = box.width === image.width && box.height === image.height;
  const crop = isWhole ? image.buffer : await imageLibrary(image.buffer).extract(box).png().toBuffer();
  return rotation === 0 ? crop : imageLibrary(crop).rotate(rotation).png().toBuffer();
}

function isSoundCharBox({ char, bbox }: SourceCharBox): boolean {
  const isPoint = (point: Point) => Number.isFinite(point?.[0]) && Number.isFinite(point?.[1]);
  return typeof char === 'string' && Array.isArray(bbox) && bbox.length >= 4 && bbox.every(isPoint);
}

const isSoundLine = ({ text, bbox, charBoxes = [] }: PdfOcrLine): boolean =>
  text.trim() !== '' && isValidRect(bbox) && charBoxes.every(isSoundCharBox);

function withSoundCharBoxes({ charBoxes, ...line }: PdfOcrLine): PdfOcrLine {
  return charBoxes?.every(isSoundCharBox) ? { ...line, charBoxes } : line;
}

function toPageSpace(line: PdfOcrLine, { left, top }: PixelRect, scaleX: number, scaleY: number): PdfOcrLine {
  const { bbox, charBoxes } = line;
  const toPage = ([x, y]: Point): Point => [(x + left) * scaleX, (y + top) * scaleY];
  return {
    ...line,
    bbox: scaleRect({ ...bbox, x: bbox.x + left, y: bbox.y + top }, scaleX, scaleY),
    ...(charBoxes && { charBoxes: charBoxes.map(({ char, bbox }) => ({ char, bbox: bbox.map(toPage) })) }),
  };
}
