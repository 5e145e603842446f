// Makes a clean grey image of bounded size for recognition, and takes the boxes found there back to its source.
import { readFile, writeFile } from 'node:fs/promises';
import type { Sharp } from 'sharp';
import type { Size } from '#shared/geometry/boxes.ts';
import type { OcrImageResult, OcrQuad } from '../ocr-result.ts';
import { openUprightImage } from './open-image.ts';
import { encodeViews, viewsOf } from './red-glass.ts';

const MIN_GREY_SPAN = 200;
const LONG_IMAGE_HEIGHT = 2200;
const LONG_IMAGE_RATIO = 3;
const WIDE_IMAGE_RATIO = 1.6;

export interface PreparedOcrImage extends Size {
  path: string;
  /** Times a coordinate of the prepared image gives that of the upright source. */
  scaleX: number;
  scaleY: number;
  maxLongEdge: number;
  maxPixels: number;
  resized: boolean;
}

/** Small pictures are enlarged, unless told otherwise: their type is too small to be read. A size of zero is measured from the image. */
export function prepareImageForOcr(
  sourcePath: string,
  outputPath: string,
  width: number,
  height: number,
  maxLongEdge = 2200,
  maxPixels = 4_000_000,
  enlargesSmall = true,
): Promise<PreparedOcrImage> {
  return writeOcrInput(sourcePath, outputPath, { width, height }, { maxLongEdge, maxPixels }, (source) => {
    const pixels = source.width * source.height;
    const short = Math.min(source.width, source.height);
    const isLong = isLongImage(source);
    const byEdge = maxLongEdge > 0 && !isLong ? maxLongEdge / Math.max(source.width, source.height) : 2;
    const byPixels = maxPixels > 0 ? Math.sqrt(maxPixels / pixels) : 1;
    const isSmall = enlargesSmall && short < 720 && (pixels < 1_500_000 || isLong);
    const enlarged = isSmall ? Math.min(960 / short, byEdge, byPixels, 2) : 0;
    const scale = Math.max(scaleFor(source, maxLongEdge, maxPixels), enlarged);
    if (Math.abs(scale - 1) <= 0.001) return undefined;
    const scaled = (length: number) => Math.max(1, Math.round(length * scale));
    return { width: scaled(source.width), height: scaled(source.height) };
  });
}

async function writeOcrInput(
  sourcePath: string,
  outputPath: string,
  { width, height }: Size,
  { maxLongEdge, maxPixels }: Pick<PreparedOcrImage, 'maxLongEdge' | 'maxPixels'>,
  /** Nothing keeps the size. */
  sizeFor: (upright: Size) => Size | undefined,
): Promise<PreparedOcrImage> {
  const image = await openUprightImage(await readFile(sourcePath));
  const stored = await image.metadata();
  // A header tells the size before the EXIF turn, and the boxes are found after it.
  const isStoredSize = width === stored.width && height === stored.height;
  const source = isStoredSize || !width || !height ? stored.autoOrient : { width, height };
  const target = sizeFor(source);
  // By default a hundredth of the pixels is cut off, and few pages have more ink than that: nothing would change.
  if (await isLowContrastImage(image)) image.normalise({ lower: 0, upper: 100 });
  image.sharpen();
  if (target) image.resize(target.width, target.height, { fit: 'inside' });
  const written = await viewsOf(image);
  await writeFile(outputPath, await encodeViews(written));
  return {
    path: outputPath,
    width: written.width,
    height: written.height,
    scaleX: source.width / written.width,
    scaleY: source.height / written.height,
    maxLongEdge,
    maxPixels,
    resized: target !== undefined,
  };
}

/** A screenshot of several screens. */
function isLongImage({ width, height }: Size): boolean {
  return height > LONG_IMAGE_HEIGHT && height / width >= LONG_IMAGE_RATIO;
}

/** A screenshot of two monitors beside each other, whose type is as small as that of one. */
const isWideImage = ({ width, height }: Size): boolean => width / height >= WIDE_IMAGE_RATIO;

function scaleFor(source: Size, maxLongEdge: number, maxPixels: number): number {
  const { width, height } = source;
  const byPixels = maxPixels > 0 ? Math.sqrt(maxPixels / (width * height)) : 1;
  // It keeps a legible width; the script cuts it into slices.
  if (isLongImage(source)) {
    return Math.min(1, Math.max((maxLongEdge >= 2000 ? 900 : 700) / width, byPixels));
  }
  const byEdge = maxLongEdge > 0 && !isWideImage(source) ? maxLongEdge / Math.max(width, height) : 1;
  return Math.min(1, byEdge, byPixels);
}

async function isLowContrastImage(image: Sharp): Promise<boolean> {
  try {
    // Not `stats()`: it looks at the source's channels, whatever was asked before it.
    const greys = await image.clone().greyscale().raw().toBuffer();
    let min = 255;
    let max = 0;
    for (let at = 0; at < greys.length && max - min < MIN_GREY_SPAN; at++) {
      min = Math.min(min, greys[at]);
      max = Math.max(max, greys[at]);
    }
    return max - min < MIN_GREY_SPAN;
  } catch {
    return true;
  }
}

export function rescaleOcrBoxes<Result extends Pick<OcrImageResult, 'texts'>>(
  result: Result,
  scaleX: number,
  scaleY: number,
): Result {
  if (Math.abs(scaleX - 1) < 0.001 && Math.abs(scaleY - 1) < 0.001) return result;
  const scaled = <Item extends { bbox: OcrQuad }>(item: Item): Item => ({
    ...item,
    bbox: item.bbox.map(([x, y]) => [x * scaleX, y * scaleY]),
  });
  const texts = result.texts.map((line) => ({
    ...scaled(line),
    ...(line.words && { words: line.words.map(scaled) }),
    ...(line.charBoxes && { charBoxes: line.charBoxes.map(scaled) }),
  }));
  return { ...result, texts };
}
