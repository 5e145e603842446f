// Recognises the part of a PDF page under a rectangle: draws the page, cuts the rectangle out with a margin, and
// brings what is read there back into points of the page.

import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inWorkFolder } from '#main/base/work-folders.ts';
import type { RegionTextLine } from '#main/canonical/pdf/region-amounts.ts';
import { ocrError } from '#main/ocr/ocr-result.ts';
import { LEAST_OCR_MS } from '#main/ocr/runner/ocr-timeout.ts';
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import { codedError } from '#shared/errors.ts';
import { boundsOfPoints } from '#shared/geometry/box-math.ts';
import type { Point, Rect, Size, SourceCharBox } from '#shared/geometry/boxes.ts';
import type { RegionAmountCandidate } from '#shared/pdf/region-amount-candidate.ts';
import { validRegionRect } from '#shared/pdf/region-amount-rules.ts';

// Amounts need to be sharp, but a large page must not become a picture of hundreds of megabytes.
const PAGE_PIXELS = 12_000_000;
const MAX_DPI = 216;
const POINTS_PER_INCH = 72;

const MIN_TEXT_HEIGHT = 12;
const MARGIN = { x: { heights: 4, limit: 160 }, y: { heights: 1.5, limit: 80 } };
/** Closer than this to a cut, an amount may have lost digits. */
const CUT_DISTANCE = { heightShare: 0.15, limit: 2 };

export interface RecognizedText {
  text: string;
  confidence?: number;
  /** Corner points or a rectangle, in pixels. */
  bbox?: unknown;
  charBoxes?: SourceCharBox[];
}

export type RecognizeImage = (
  path: string,
  options: { charBoxes: boolean; timeoutMs: number; cancelSignal?: AbortSignal },
) => Promise<{ success: boolean; texts?: RecognizedText[]; error?: string; error_type?: string }>;

export function renderDpi({ width, height }: Size): number {
  return Math.min(MAX_DPI, POINTS_PER_INCH * Math.sqrt(PAGE_PIXELS / (width * height)));
}

/** In pixels of the picture; the region is given in shares of the page. */
export function cropBox(region: Rect, page: Size, image: Size, tallestText: number): Rect {
  const textHeight = Math.max(MIN_TEXT_HEIGHT, tallestText);
  const marginOf = ({ heights, limit }: typeof MARGIN.x, pixelsPerPoint: number) =>
    Math.min(limit, Math.ceil(heights * textHeight * pixelsPerPoint));
  const marginX = marginOf(MARGIN.x, image.width / page.width);
  const marginY = marginOf(MARGIN.y, image.height / page.height);
  const x = Math.max(0, Math.floor(region.x * image.width) - marginX);
  const y = Math.max(0, Math.floor(region.y * image.height) - marginY);
  const right = Math.ceil((region.x + region.width) * image.width) + marginX;
  const bottom = Math.ceil((region.y + region.height) * image.height) + marginY;
  return {
    x,
    y,
    width: Math.min(image.width, right) - x,
    height: Math.min(image.height, bottom) - y,
  };
}

/** The rectangle around a recognised text, however its place is written. */
function boundsOfText(bbox: unknown): Rect | undefined {
  if (!Array.isArray(bbox)) {
    const rect = bbox as Partial<Rect> | null | undefined;
    return validRegionRect(rect) ? rect : undefined;
  }
  const isPoint = (point: unknown) => Array.isArray(point) && point.slice(0, 2).every(Number.isFinite);
  if (bbox.length < 4 || !bbox.every(isPoint)) return undefined;
  const bounds = boundsOfPoints(bbox as Point[]);
  return validRegionRect(bounds) ? bounds : undefined;
}

/** Brings a place into another coordinate space: first the shift, then the scale. */
export function moveLine(
  line: RecognizedText,
  source: RegionTextLine['source'],
  shift: Point,
  scale: Point,
): RegionTextLine | undefined {
  const bounds = boundsOfText(line.bbox);
  if (!bounds) return undefined;
  const movePoint = ([x, y]: Point): Point => [(x + shift[0]) * scale[0], (y + shift[1]) * scale[1]];
  const [x, y] = movePoint([bounds.x, bounds.y]);
  return {
    text: line.text,
    bbox: { x, y, width: bounds.width * scale[0], height: bounds.height * scale[1] },
    confidence: Number(line.confidence) || 0,
    source,
    ...(line.charBoxes?.length && {
      charBoxes: line.charBoxes.map(({ char, bbox }) => ({ char, bbox: (bbox ?? []).map(movePoint) })),
    }),
  };
}

/** Reads the crop and answers its lines in points of the page. */
export async function recognizeCrop(
  image: PdfPageImage,
  crop: Rect,
  page: Size,
  recognizeImage: RecognizeImage,
  cancelSignal: AbortSignal,
): Promise<RegionTextLine[]> {
  return inWorkFolder(async (folder) => {
    const path = join(folder, 'crop.png');
    const { x: left, y: top, width, height } = crop;
    try {
      const { default: sharp } = await import('sharp');
      await writeFile(path, await sharp(image.buffer).extract({ left, top, width, height }).png().toBuffer());
    } catch (cause) {
      throw codedError('PDF_RENDER_FAILED', 'PDF 选区图片未能生成。', { cause });
    }
    const answer = await recognizeImage(path, { charBoxes: true, timeoutMs: LEAST_OCR_MS, cancelSignal });
    if (!answer.success || !Array.isArray(answer.texts)) throw ocrError(answer);
    const scale: Point = [page.width / image.width, page.height / image.height];
    return answer.texts.flatMap((text) => moveLine(text, 'crop', [left, top], scale) ?? []);
  });
}

/** An amount at the edge of the crop may go on behind it, unless the page ends there as well. */
export function markCutAmounts(
  candidates: readonly RegionAmountCandidate[],
  crop: Rect,
  page: Size,
  image: Size,
): RegionAmountCandidate[] {
  const scaleX = page.width / image.width;
  const scaleY = page.height / image.height;
  return candidates.map((candidate) => {
    const { x, y, width, height } = candidate.bbox;
    const distance = Math.min(CUT_DISTANCE.heightShare * height, CUT_DISTANCE.limit);
    const isCut =
      (crop.x > 0 && x <= crop.x * scaleX + distance) ||
      (crop.y > 0 && y <= crop.y * scaleY + distance) ||
      (crop.x + crop.width < image.width && x + width >= (crop.x + crop.width) * scaleX - distance) ||
      (crop.y + crop.height < image.height && y + height >= (crop.y + crop.height) * scaleY - distance);
    return isCut ? { ...candidate, reason: 'geometry' as const } : candidate;
  });
}
