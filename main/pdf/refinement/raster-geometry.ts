// Between the page, a rendering of it, and a piece cut out of that rendering.
import { bottomOf, isValidRect, rightOf, scaleRect } from '#shared/geometry/box-math.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import { clamp } from '#shared/numbers.ts';

export function pageRectToRaster(rect: Rect, raster: Size, page: Size): Rect | undefined {
  const scaled = scaleRect(rect, raster.width / page.width, raster.height / page.height);
  if (!isValidRect(scaled)) return undefined;
  const x = clamp(scaled.x, 0, raster.width - 1);
  const y = clamp(scaled.y, 0, raster.height - 1);
  return {
    x,
    y,
    width: Math.max(1, Math.min(raster.width, rightOf(scaled)) - x),
    height: Math.max(1, Math.min(raster.height, bottomOf(scaled)) - y),
  };
}

/** Whole pixels. */
export function padCropRect(rect: Rect, raster: Size, pad: number): Rect {
  const x = Math.max(0, Math.floor(rect.x - pad));
  const y = Math.max(0, Math.floor(rect.y - pad));
  return {
    x,
    y,
    width: Math.max(1, Math.min(raster.width, Math.ceil(rightOf(rect) + pad)) - x),
    height: Math.max(1, Math.min(raster.height, Math.ceil(bottomOf(rect) + pad)) - y),
  };
}

/** One scale serves both axes: a rendering of other proportions than its page isn't used. */
export function cropRectToPage(rect: Rect, crop: Rect, rasterWidth: number, pageWidth: number): Rect {
  const scale = pageWidth / Math.max(1, rasterWidth);
  return scaleRect({ ...rect, x: crop.x + rect.x, y: crop.y + rect.y }, scale, scale);
}
