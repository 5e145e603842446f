// Where a region of an image OCR plan lies in the picture of its page.
import type { PixelRect, Rect } from '#shared/geometry/boxes.ts';
import { clamp } from '#shared/numbers.ts';
import type { TextPdfImageOcrPlan } from '#shared/pdf/image-ocr-plan.ts';

// Keeps a length that is whole but for its last digits from being rounded up.
const ROUNDING_SLACK = 1e-6;

export function mapTextPdfImageRegionToPixels(
  plan: Pick<TextPdfImageOcrPlan, 'pageWidth' | 'pageHeight'>,
  region: Rect,
  imageWidth: number,
  imageHeight: number,
): PixelRect {
  const [left, width] = pixelRange(region.x, region.width, plan.pageWidth, imageWidth);
  const [top, height] = pixelRange(region.y, region.height, plan.pageHeight, imageHeight);
  return { left, top, width, height };
}

/**
 * The size depends on the region's size alone, not on where a pixel boundary falls: the same picture in two
 * places has the same pixel size, and so the same cache key.
 */
function pixelRange(start: number, size: number, pageSize: number, pixels: number): [number, number] {
  const scale = pixels / pageSize;
  const length = clamp(Math.ceil(size * scale - ROUNDING_SLACK) + 1, 1, pixels);
  const first = Math.max(0, Math.min(Math.floor(start * scale), pixels - length));
  return [first, length];
}
