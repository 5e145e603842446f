import { readFile } from 'node:fs/promises';
import { failedOcrResult, type OcrImageResult, ocrMetaOf } from '#main/ocr/ocr-result.ts';
import { openUprightImage } from '#main/ocr/runner/open-image.ts';
import { codeOf } from '#shared/errors.ts';
import type { Point } from '#shared/geometry/boxes.ts';
import { transformPointFromRotatedToOriginal } from '#shared/geometry/rotation.ts';
import { readLine, type TurnedLine } from './line-reading.ts';
import { loadOcrModels, type OcrModels, positiveSetting } from './models.ts';
import { inReadingOrder, joinSlices, quartersOfPage, slicesOf } from './page-order.ts';
import { type Raster, rowsOf, sizeOfQuad, toModelInput, turnedRaster } from './raster.ts';
import { findTextBoxes } from './text-boxes.ts';

const DEFAULT_DETECTION_LIMIT = 1280;
/** The longest lines tell how a page lies. */
const SAMPLED_LINES = 3;
const SURE_LINE = 0.9;
const DETECTION_STEP = 32;
const DETECTION_NORMALISATION = { mean: [0.485, 0.456, 0.406], std: [0.229, 0.224, 0.225] };

export interface RecognitionOptions {
  charBoxes?: boolean;
  onProgress?: (ratio: number, message: string) => void;
}

/** Finds the lines of an image and reads them. One is made for a process and serves all its images. */
export class OnnxOcrEngine {
  readonly #models: OcrModels;

  constructor(models: OcrModels) {
    this.#models = models;
  }

  static async create(modelFolder: string): Promise<OnnxOcrEngine> {
    return new OnnxOcrEngine(await loadOcrModels(modelFolder));
  }

  async recognizeImage(
    imagePath: string,
    { charBoxes = false, onProgress }: RecognitionOptions = {},
  ): Promise<OcrImageResult> {
    const startedAt = performance.now();
    let image: Raster;
    try {
      image = await decodeImage(await readFile(imagePath));
    } catch (error) {
      return failedOcrResult(imagePath, `无法读取图片: ${codeOf(error) ?? imagePath}`);
    }
    const slices = slicesOf(image.height);
    const found: TurnedLine[][] = [];
    for (const [top, bottom] of slices) {
      found.push(await this.#readTile(rowsOf(image, top, bottom), top, charBoxes));
      if (slices.length > 1)
        onProgress?.(found.length / slices.length, `slice ${found.length}/${slices.length}`);
    }
    const texts = inReadingOrder(joinSlices(found));
    onProgress?.(1, `${((performance.now() - startedAt) / 1000).toFixed(1)}s`);
    return { success: true, image_path: imagePath, texts, meta: ocrMetaOf(texts) };
  }

  async #readTile(tile: Raster, top: number, charBoxes: boolean): Promise<TurnedLine[]> {
    const read = async (image: Raster, boxes: Point[][], down: number) => {
      const lines: TurnedLine[] = [];
      for (const box of boxes) {
        const line = await readLine(this.#models, image, box, down, charBoxes);
        if (line) lines.push(line);
      }
      return lines;
    };
    const boxes = (await this.#findLines(tile)).sort((a, b) => lengthOf(b) - lengthOf(a));
    const longest = await read(tile, boxes.slice(0, SAMPLED_LINES), top);
    const quarters = quartersOfPage(longest);
    // An upright page may have a long line down its margin.
    if (quarters === 0 || longest.some((line) => line.quarters === 0 && line.confidence >= SURE_LINE)) {
      return [...longest, ...(await read(tile, boxes.slice(SAMPLED_LINES), top))];
    }
    // The detection model is at home with upright pages: on others it clips some lines and loses whole ones.
    let upright = tile;
    for (let turn = quarters; turn < 4; turn++) upright = turnedRaster(upright);
    const lines = await read(upright, await this.#findLines(upright), 0);
    return lines.map((line) => turnedBack(line, quarters, tile, top));
  }

  async #findLines(tile: Raster): Promise<Point[][]> {
    const limit = positiveSetting('MORVEK_OCR_ONNX_DET_LIMIT', DEFAULT_DETECTION_LIMIT);
    const ratio = Math.min(1, limit / Math.max(tile.width, tile.height));
    const inputLength = (length: number) =>
      Math.max(1, Math.round(Math.trunc(length * ratio) / DETECTION_STEP)) * DETECTION_STEP;
    const size = { width: inputLength(tile.width), height: inputLength(tile.height) };
    const { data } = await this.#models.detect(toModelInput(tile, size, DETECTION_NORMALISATION), size);
    return findTextBoxes({ data, ...size }, tile);
  }
}

function lengthOf(box: Point[]): number {
  const { width, height } = sizeOfQuad(box);
  return Math.max(width, height);
}

/** From the tile held upright to the image, in which it lies turned clockwise by `quarters`. */
function turnedBack(line: TurnedLine, quarters: number, { width, height }: Raster, top: number): TurnedLine {
  const inImage = (points: Point[]) =>
    points.map((point): Point => {
      const [x, y] = transformPointFromRotatedToOriginal(...point, 360 - 90 * quarters, width, height);
      return [x, y + top];
    });
  const corners = inImage(line.bbox);
  return {
    ...line,
    quarters: (line.quarters + quarters) % 4,
    bbox: [...corners.slice(4 - quarters), ...corners.slice(0, 4 - quarters)],
    ...(line.charBoxes && { charBoxes: line.charBoxes.map((box) => ({ ...box, bbox: inImage(box.bbox) })) }),
  };
}

async function decodeImage(bytes: Buffer): Promise<Raster> {
  const image = await openUprightImage(bytes);
  const { data, info } = await image
    .toColourspace('srgb')
    .removeAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  return { data, width: info.width, height: info.height };
}
