// Pictures as the detectors see them, and the colours of ink.
import type { Sharp } from 'sharp';
import { imageLibrary } from '#main/base/pictures/image-library.ts';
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

/** As files without compression: bare pixels would be scaled a little differently. */
const decodedPictures = new WeakMap<Uint8Array, Promise<Uint8Array>>();

/** For a picture that several detectors will look at: they share its pixels, for as long as its bytes are kept. */
export function decodeForAll(bytes: Uint8Array): void {
  const decoded = decode(bytes).then((image) => image.removeAlpha().tiff({ compression: 'none' }).toBuffer());
  // Each detector has its own answer to a picture that can't be decoded.
  decoded.catch(() => undefined);
  decodedPictures.set(bytes, decoded);
}

async function decode(bytes: Uint8Array): Promise<Sharp> {
  const image = await openStoredImage(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength));
  return image.flatten({ background: '#ffffff' }).toColourspace('srgb');
}

/**
 * On white, as on paper: the hidden colour of a transparent pixel is often black, which would swallow black marks.
 * An EXIF orientation is not applied, so boxes are in the pixels as they are stored.
 */
export async function openOnWhite(bytes: Uint8Array): Promise<Sharp> {
  const decoded = await decodedPictures.get(bytes);
  return decoded ? imageLibrary(decoded) : decode(bytes);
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
