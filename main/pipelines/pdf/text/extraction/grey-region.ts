// A part of a page's picture in shades of grey, as the lines of an invisible layer are compared with it.
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import { bottomOf, rightOf } from '#shared/geometry/box-math.ts';
import type { PixelRect, Rect } from '#shared/geometry/boxes.ts';
import { clamp } from '#shared/numbers.ts';

export const INK_BELOW = 200;

export interface GreyRegion extends PixelRect {
  greys: Uint8Array;
  /** Pixels for a point. */
  scale: number;
}

export async function greyRegionOf(png: Uint8Array, region: PixelRect, scale: number): Promise<GreyRegion> {
  const greys = await imageLibrary(png).extract(region).removeAlpha().greyscale().raw().toBuffer();
  return { ...region, greys, scale };
}

/** From points of the page to whole pixels of the region, and held inside it. */
export function pixelsIn({ left, top, width, height, scale }: GreyRegion, box: Rect): PixelRect {
  const column = (x: number) => clamp(Math.round(x * scale) - left, 0, width);
  const row = (y: number) => clamp(Math.round(y * scale) - top, 0, height);
  const [x, y] = [column(box.x), row(box.y)];
  return { left: x, top: y, width: column(rightOf(box)) - x, height: row(bottomOf(box)) - y };
}
