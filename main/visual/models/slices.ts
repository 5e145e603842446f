// A long screenshot squeezed into a model's square loses all detail, so it is looked at in page-shaped slices.
import type { Sharp } from 'sharp';
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import { openOnWhite, rgbOf } from '../pixels.ts';

const MIN_SLICE_HEIGHT = 1280;
/** A mark's centre is seen a little differently from two slices; it must not fall between them. */
const SLACK = 32;

export interface Slice {
  image: Sharp;
  top: number;
  width: number;
  height: number;
  /** Whether a mark whose centre is so far down in this slice is its to report. A neighbour sees the others whole. */
  owns(centreY: number): boolean;
}

/** An image of ordinary shape is its only slice. */
export async function sliceImage(
  bytes: Uint8Array,
): Promise<{ width: number; height: number; slices: Slice[] }> {
  const image = await openOnWhite(bytes);
  const { width, height } = await image.metadata();
  const sliceHeight = Math.max(MIN_SLICE_HEIGHT, Math.round(1.5 * width));
  if (height <= 2 * sliceHeight)
    return { width, height, slices: [{ image, top: 0, width, height, owns: () => true }] };

  const { data } = await rgbOf(image);
  const steps = Math.ceil((height - sliceHeight) / ((2 / 3) * sliceHeight));
  const step = (height - sliceHeight) / steps;
  const border = (sliceHeight - step) / 2 - SLACK;
  const slices = Array.from({ length: steps + 1 }, (_, index): Slice => {
    const top = Math.round(index * step);
    const rows = data.subarray(top * width * 3, (top + sliceHeight) * width * 3);
    return {
      image: imageLibrary(rows, { raw: { width, height: sliceHeight, channels: 3 } }),
      top,
      width,
      height: sliceHeight,
      owns: (y) => (index === 0 || y >= border) && (index === steps || y <= sliceHeight - border),
    };
  });
  return { width, height, slices };
}
