// Cuts blocks out of a rendered page and has their lines read.
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import type { OcrImageResult, OcrRecognizeOptions } from '#main/ocr/ocr-result.ts';
import { toOcrRect } from '#main/ocr/pages/ocr-items.ts';
import { bottomOf } from '#shared/geometry/box-math.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import type { PdfSourcePage, PdfTextBlock } from '#shared/pdf/source-page.ts';
import { isHtmlTableBlock } from '../location/reanchor-approximate-boxes.ts';
import type { RecognizedLine } from './line-matcher.ts';
import { cropRectToPage, padCropRect, pageRectToRaster } from './raster-geometry.ts';

/**
 * How far the proportions of a rendering may differ from those of its page, as a share.
 */
const RATIO_TOLERANCE = 0.02;
/**
 * Height on the base rendering below which a block is cut from the finer one, if the GLM channel
 * is on.
 */
const THIN_BLOCK_PX = 64;
const MIN_CROP_PX = 8;

interface Raster extends Size {
  buffer: Uint8Array;
}

export interface BlockRefineServices {
  renderPage(pageNumber: number, dpi: number): Promise<Raster | null | undefined>;
  /**
   * Results are matched to paths by position, so they must come back in the order of the paths.
   */
  recognizeImages(paths: string[], options: OcrRecognizeOptions): Promise<OcrImageResult[]>;
  /** The caller makes and removes it. */
  tempDir: string;
  cancelSignal?: AbortSignal;
}

/**
 * `padPx` counts pixels of whichever rendering is cut, so the same padding covers less of the page
 * on the finer one.
 */
export interface CropOptions {
  dpi: number;
  padPx: number;
  tableDpiScale: number;
  glmChannel: boolean;
}

/**
 * The rectangle is in page units and spans all the blocks of the unit.
 */
interface CropUnit {
  blocks: PdfTextBlock[];
  rect: Rect;
}

/**
 * Here the rectangle is in pixels and includes the padding. The raster width is kept for each crop
 * because crops of one page may come from renderings of two resolutions.
 */
interface Crop {
  unit: CropUnit;
  path: string;
  rect: Rect;
  rasterWidth: number;
}

/** Blocks that were cut out together share one list. A block that could not be read has none. */
export async function readBlockLines(
  page: PdfSourcePage,
  blocks: readonly PdfTextBlock[],
  services: BlockRefineServices,
  options: CropOptions,
): Promise<Map<PdfTextBlock, RecognizedLine[]>> {
  const linesOfBlock = new Map<PdfTextBlock, RecognizedLine[]>();
  const { cancelSignal } = services;
  const crops = await writeCrops(page, cropUnits(blocks, options.glmChannel), services, options);
  // After a cancellation the reading is skipped, but control still reaches the removal of the
  // crops below.
  if (crops.length > 0 && !cancelSignal?.aborted) {
    const paths = crops.map(({ path }) => path);
    // The findings then keep the boxes that they have.
    const results = await services
      .recognizeImages(paths, { concurrency: 2, charBoxes: true, cancelSignal })
      .catch((): OcrImageResult[] => []);
    for (const [index, crop] of crops.entries()) {
      // The blocks of a failed crop get no entry, while a crop read without finding text gives
      // them an empty list.
      if (!results[index]?.success) continue;
      const lines = linesOnPage(results[index], crop, page.pageWidth);
      for (const block of crop.unit.blocks) linesOfBlock.set(block, lines);
    }
  }
  // A file that can't be removed doesn't reject the call, so the lines already read are still
  // returned.
  await Promise.allSettled(crops.map(({ path }) => rm(path)));
  return linesOfBlock;
}

/** GLM-OCR delivers a paragraph as stacked blocks of one width. */
function cropUnits(blocks: readonly PdfTextBlock[], joinStacked: boolean): CropUnit[] {
  const units: CropUnit[] = [];
  // Sorting from top to bottom means that a block need only be compared with the latest unit.
  for (const block of joinStacked ? blocks.toSorted((a, b) => a.y - b.y) : blocks) {
    const { x, y, width, height } = block;
    const last = joinStacked ? units.at(-1) : undefined;
    if (last && isStackedBelow(block, last.rect)) {
      last.blocks.push(block);
      // The height is measured from the unit's top to the new block's bottom: a unit at y 10 that
      // takes in a block at y 30.5 of height 20 becomes 40.5 high.
      last.rect = { ...last.rect, width: Math.max(width, last.rect.width), height: y + height - last.rect.y };
    } else units.push({ blocks: [block], rect: { x, y, width, height } });
  }
  return units;
}

/**
 * In page units. The small negative gap lets blocks that overlap slightly still count as stacked.
 */
function isStackedBelow(block: Rect, above: Rect): boolean {
  const gap = block.y - bottomOf(above);
  const isAligned = Math.abs(block.x - above.x) <= 0.75 && Math.abs(block.width - above.width) <= 0.75;
  return isAligned && gap >= -0.75 && gap <= 1.5;
}

async function writeCrops(
  { pageNumber, pageWidth, pageHeight }: PdfSourcePage,
  units: readonly CropUnit[],
  services: BlockRefineServices,
  { dpi, padPx, tableDpiScale, glmChannel }: CropOptions,
): Promise<Crop[]> {
  const size = { width: pageWidth, height: pageHeight };
  const render = async (resolution: number) => {
    const raster = await services.renderPage(pageNumber, resolution).catch(() => undefined);
    if (!raster?.buffer.length) return undefined;
    // A page of 300 by 400 rendered at 660 by 800 gives 0.825 / 0.75 = 1.1 and is refused, because
    // boxes are later scaled back with the horizontal scale alone.
    const distortion = raster.width / raster.height / (pageWidth / pageHeight);
    return Math.abs(distortion - 1) <= RATIO_TOLERANCE ? raster : undefined;
  };
  const base = await render(dpi);
  if (!base) return [];
  // A block 20 high on a page 800 high is 50 pixels on a base rendering of 2000, so it counts as
  // thin.
  const needsFine = ({ blocks, rect }: CropUnit) =>
    blocks.some(isHtmlTableBlock) ||
    (glmChannel && tableDpiScale > 1 && (rect.height * base.height) / pageHeight < THIN_BLOCK_PX);
  // Rendered at most once for the page, and only if some unit needs it. If it fails, those units
  // are cut from the base rendering.
  const fine = units.some(needsFine) ? await render(Math.round(dpi * tableDpiScale)) : undefined;
  const crops: Crop[] = [];
  for (const unit of units) {
    if (services.cancelSignal?.aborted) break;
    const raster = fine && needsFine(unit) ? fine : base;
    const onRaster = pageRectToRaster(unit.rect, raster, size);
    const rect = onRaster && padCropRect(onRaster, raster, padPx);
    if (!rect || Math.min(rect.width, rect.height) < MIN_CROP_PX) continue;
    // The number counts written crops, not units, so after a failed write the next unit gets the
    // same name.
    const path = join(services.tempDir, `p${pageNumber}-b${crops.length + 1}.png`);
    try {
      const piece = { left: rect.x, top: rect.y, width: rect.width, height: rect.height };
      await imageLibrary(raster.buffer).extract(piece).png().toFile(path);
      // Listed only once the file is written, as the caller reads and removes just the listed
      // crops.
      crops.push({ unit, path, rect, rasterWidth: raster.width });
    } catch {
      // A failed write may leave part of a file, which the caller wouldn't know to remove.
      await rm(path, { force: true }).catch(() => {});
    }
  }
  return crops;
}

function linesOnPage({ texts }: OcrImageResult, crop: Crop, pageWidth: number): RecognizedLine[] {
  // With a page 300 wide and a raster of 600 the scale is 0.5: a corner at x 40 in a crop that
  // starts at 100 lands at (100 + 40) * 0.5 = 70.
  const scale = pageWidth / Math.max(1, crop.rasterWidth);
  return texts
    .flatMap(({ text, bbox, charBoxes }): RecognizedLine[] => {
      const rect = toOcrRect(bbox);
      if (!rect || !text.trim()) return [];
      return [
        {
          text,
          rect: cropRectToPage(rect, crop.rect, crop.rasterWidth, pageWidth),
          charBoxes: charBoxes?.map(({ char, bbox: corners }) => ({
            char,
            bbox: corners.map(([x, y]) => [(crop.rect.x + x) * scale, (crop.rect.y + y) * scale]),
          })),
        },
      ];
    })
    .sort((a, b) => a.rect.y - b.rect.y);
}
