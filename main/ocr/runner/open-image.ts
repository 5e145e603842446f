import type { Sharp } from 'sharp';
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import { readImageHeaderSize } from './image-header-size.ts';

/** The image library's own limit, which a small file with a huge header meets before any memory is taken. */
const MAX_PIXELS = 16_383 ** 2;

/** Upright by its EXIF orientation, and on white where it is transparent. */
export async function openUprightImage(bytes: Buffer): Promise<Sharp> {
  return (await openStoredImage(bytes)).rotate().flatten({ background: '#ffffff' });
}

/** With its pixels as they are stored. Where its data break off it is blank, as in other programs. */
export async function openStoredImage(bytes: Buffer): Promise<Sharp> {
  const isBitmap = bytes.toString('latin1', 0, 2) === 'BM';
  return isBitmap ? openBitmap(bytes) : imageLibrary(bytes, { failOn: 'none' });
}

/** The image library has no reader for BMP; the canvas has. */
async function openBitmap(bytes: Buffer): Promise<Sharp> {
  const size = readImageHeaderSize(bytes);
  if (!size || size.width * size.height > MAX_PIXELS) throw new Error('图片尺寸无效或过大');
  const { createCanvas, loadImage } = await import('@napi-rs/canvas');
  const image = await loadImage(bytes);
  const { width, height } = image;
  const context = createCanvas(width, height).getContext('2d');
  context.drawImage(image, 0, 0);
  return imageLibrary(context.getImageData(0, 0, width, height).data, {
    raw: { width, height, channels: 4 },
  });
}
