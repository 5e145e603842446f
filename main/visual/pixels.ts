// Pictures as the detectors see them, and the colours of ink.
import type { Sharp } from 'sharp';
import { openStoredImage } from '#main/ocr/runner/open-image.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';

/** Three bytes a pixel: red, green, blue. */
export interface RgbImage extends Size {
  data: Uint8Array;
}

export type ColourTest = (red: number, green: number, blue: number) => boolean;

export const isLooseRed: ColourTest = (r, g, b) => r > 150 && r - Math.max(g, b) > 35;
export const isLooseBlue: ColourTest = (r, g, b) => b > 120 && b - Math.max(r, g) > 30;
export const isLooseInk: ColourTest = (r, g, b) => isLooseRed(r, g, b) || isLooseBlue(r, g, b);

/**
 * On white, as on paper: the hidden colour of a transparent pixel is often black, which would swallow black marks.
 * An EXIF orientation is not applied, so boxes are in the pixels as they are stored.
 */
export async function openOnWhite(bytes: Uint8Array): Promise<Sharp> {
  const image = await openStoredImage(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength));
  return image.flatten({ background: '#ffffff' }).toColourspace('srgb');
}

export async function rgbOf(image: Sharp): Promise<RgbImage> {
  const { data, info } = await image.removeAlpha().raw().toBuffer({ resolveWithObject: true });
  return { data, width: info.width, height: info.height };
}

export async function decodeRgb(bytes: Uint8Array): Promise<RgbImage> {
  return rgbOf(await openOnWhite(bytes));
}

/** Of the pixels of a whole-numbered box that lie in the image. */
export function shareOfPixels({ data, width, height }: RgbImage, box: Rect, test: ColourTest): number {
  const [left, right] = [Math.max(0, box.x), Math.min(width, box.x + box.width)];
  const [top, bottom] = [Math.max(0, box.y), Math.min(height, box.y + box.height)];
  let count = 0;
  for (let y = top; y < bottom; y++) {
    for (let at = (y * width + left) * 3, end = (y * width + right) * 3; at < end; at += 3) {
      if (test(data[at], data[at + 1], data[at + 2])) count++;
    }
  }
  return count > 0 ? count / ((right - left) * (bottom - top)) : 0;
}
