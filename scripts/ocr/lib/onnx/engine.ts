import { readFile } from 'node:fs/promises';
import { failedOcrResult, type OcrImageResult, ocrMetaOf } from '#main/ocr/ocr-result.ts';
import { isPoorlyRead } from '#main/ocr/pages/poor-reading.ts';
import { openUprightImage } from '#main/ocr/runner/open-image.ts';
import { decodeViews, viewsOf } from '#main/ocr/runner/red-glass.ts';
import { codeOf } from '#shared/errors.ts';
import { cornersOf } from '#shared/geometry/box-math.ts';
import type { Point } from '#shared/geometry/boxes.ts';
import { transformPointFromRotatedToOriginal } from '#shared/geometry/rotation.ts';
import { type BentLine, isScrapOf, straightenedLine, unreadParts } from './bent-lines.ts';
import { readLine, type TurnedLine } from './line-reading.ts';
import { loadOcrModels, type OcrModels, positiveSetting } from './models.ts';
import {
  byLength,
  inReadingOrder,
  joinReadings,
  joinSlices,
  quartersOfPage,
  skewOfPage,
  slicesOf,
} from './page-order.ts';
import {
  darkInk,
  inGreys,
  type Raster,
  rowsOf,
  sizeOfQuad,
  straightened,
  toModelInput,
  turnedRaster,
} from './raster.ts';
import { findTextBoxes, growthOf, type TextBoxes } from './text-boxes.ts';
import { withWholeInk } from './whole-ink.ts';

const DEFAULT_DETECTION_LIMIT = 1280;
/** The longest lines tell how a page lies. */
const SAMPLED_LINES = 3;
const SURE_LINE = 0.9;
/** In radians. A page that lies askew by less, as in most photos, is read whole as it is. */
const MAX_SKEW = 0.25;
/** Blurred type of a few pixels is often read better with still fewer of them. */
const COARSER = 0.75;
/** Seals and drawings bend too, and are read as something. */
const LEAST_SURE_BENT = 0.7;
const DETECTION_STEP = 32;
/** In pixels of the detection model's input. Beside lines this thin others go unseen, and so do the names in them. */
const TINY_LINE = 15;
const TINY_SHARE = 0.1;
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

  /** @param picture Its path, or its bytes, which then needn't lie on the disk. */
  async recognizeImage(
    picture: string | Buffer,
    { charBoxes = false, onProgress }: RecognitionOptions = {},
  ): Promise<OcrImageResult> {
    const startedAt = performance.now();
    const imagePath = typeof picture === 'string' ? picture : '';
    let image: Raster;
    try {
      image = await decodeImage(typeof picture === 'string' ? await readFile(picture) : picture);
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
    const read = async (image: Raster, boxes: Point[][], scale?: number) => {
      const lines: TurnedLine[] = [];
      for (const box of boxes) {
        const line = await readLine(this.#models, image, box, charBoxes, scale);
        if (line) lines.push(line);
      }
      return lines;
    };
    const readAll = async (image: Raster) => read(image, (await this.#findLines(image)).boxes);
    const found = await this.#findLines(tile);
    const boxes = byLength(found.boxes);
    const longest = await read(tile, boxes.slice(0, SAMPLED_LINES));
    // An upright page may have a long line down its margin.
    const isUpright = longest.some((line) => line.quarters === 0 && line.confidence >= SURE_LINE);
    const quarters = isUpright ? 0 : quartersOfPage(longest);
    const skew = skewOfPage(longest, quarters);

    // The detection model is at home with upright pages: on others it clips some lines and loses whole ones.
    let upright = tile;
    for (let turn = quarters; turn % 4 > 0; turn++) upright = turnedRaster(upright);
    const seen = quarters > 0 ? await this.#findLines(upright) : found;
    const lines =
      quarters > 0
        ? await read(upright, seen.boxes)
        : [...longest, ...(await read(tile, boxes.slice(SAMPLED_LINES)))];
    const again: TurnedLine[] = [];
    if (isPoorlyRead(lines)) {
      const unclear = lines.map(({ bbox }) => bbox);
      again.push(...(await read(upright, unclear, COARSER)));
    }
    if (Math.abs(skew) > MAX_SKEW) {
      const { image, inPage } = straightened(upright, skew);
      again.push(...(await readAll(image)).map((line) => moved(line, inPage)));
    }
    if (found.isOverlaid) again.push(...(await readAll(darkInk(inGreys(upright)))));
    const joined = again.length > 0 ? joinReadings([...lines, ...again], found.isOverlaid) : lines;
    const whole = await this.#withBent(upright, joined, seen.bent, charBoxes);
    return whole.map((line) => turnedBack(line, quarters, tile, top));
  }

  /** Where nothing else was read. */
  async #withBent(
    image: Raster,
    read: TurnedLine[],
    bent: readonly BentLine[],
    charBoxes: boolean,
  ): Promise<TurnedLine[]> {
    const found: TurnedLine[] = [];
    const dropped = new Set<TurnedLine>();
    for (const whole of bent) {
      const scraps = read.filter(({ bbox }) => isScrapOf(whole, bbox));
      const boxes = read.flatMap((line) => (scraps.includes(line) ? [] : [line.bbox]));
      for (const part of unreadParts(whole, boxes)) {
        const line = await this.#readBentLine(image, part, charBoxes);
        if (!line) continue;
        for (const scrap of scraps) if (isScrapOf(part, scrap.bbox)) dropped.add(scrap);
        found.push(line);
      }
    }
    return [...read.filter((line) => !dropped.has(line)), ...found];
  }

  async #readBentLine(image: Raster, bent: BentLine, charBoxes: boolean): Promise<TurnedLine | undefined> {
    const growth = growthOf(bent.middles.length, bent.thickness);
    const margin = Math.ceil(growth);
    const reach = { atEnds: growth + margin, besideLine: bent.thickness / 2 + growth + margin };
    const straight = straightenedLine(image, bent, reach);
    const { width, height } = straight.image;
    const box = { x: margin, y: margin, width: width - 2 * margin, height: height - 2 * margin };
    const whole = withWholeInk(straight.image, cornersOf(box));
    // What can't be read costs nothing but itself.
    const line = await readLine(this.#models, straight.image, whole, charBoxes).catch(() => undefined);
    const isText = line && line.confidence >= LEAST_SURE_BENT && line.text.trim().length > 1;
    if (!isText || line.quarters !== 0) return undefined;
    return { ...moved(line, straight.inPage), bbox: straight.around(line.bbox) };
  }

  async #findLines(image: Raster): Promise<TextBoxes> {
    // In colour the model finds every word of a seal, and loses lines below it.
    const tile = inGreys(image);
    const limit = positiveSetting('MORVEK_OCR_ONNX_DET_LIMIT', DEFAULT_DETECTION_LIMIT);
    const scale = Math.min(1, limit / Math.max(tile.width, tile.height));
    const found = await this.#detect(tile, scale);
    const isTiny = (box: Point[]) => Math.min(...Object.values(sizeOfQuad(box))) * scale < TINY_LINE;
    const looksCloser = scale < 1 && found.boxes.filter(isTiny).length >= TINY_SHARE * found.boxes.length;
    const { boxes, ...others } = looksCloser ? await this.#detect(tile, Math.min(1, 2 * scale)) : found;
    return { boxes: boxes.map((box) => withWholeInk(tile, box)), ...others };
  }

  async #detect(tile: Raster, scale: number): Promise<TextBoxes> {
    const inputLength = (length: number) =>
      Math.max(1, Math.round(Math.trunc(length * scale) / DETECTION_STEP)) * DETECTION_STEP;
    const size = { width: inputLength(tile.width), height: inputLength(tile.height) };
    const { data } = await this.#models.detect(toModelInput(tile, size, DETECTION_NORMALISATION), size);
    return findTextBoxes({ data, ...size }, tile);
  }
}

function moved(line: TurnedLine, move: (point: Point) => Point): TurnedLine {
  const charBoxes = line.charBoxes?.map((box) => ({ ...box, bbox: box.bbox.map(move) }));
  return { ...line, bbox: line.bbox.map(move), ...(charBoxes && { charBoxes }) };
}

/** From the tile held upright to the image, in which it lies turned clockwise by `quarters`. */
function turnedBack(line: TurnedLine, quarters: number, { width, height }: Raster, top: number): TurnedLine {
  const inImage = moved(line, ([x, y]) => {
    const [across, down] = transformPointFromRotatedToOriginal(x, y, (4 - quarters) * 90, width, height);
    return [across, down + top];
  });
  const corners = inImage.bbox;
  return {
    ...inImage,
    quarters: (line.quarters + quarters) % 4,
    bbox: [...corners.slice(4 - quarters), ...corners.slice(0, 4 - quarters)],
  };
}

async function decodeImage(bytes: Buffer): Promise<Raster> {
  return (await decodeViews(bytes)) ?? viewsOf(await openUprightImage(bytes));
}
