import { extname } from 'node:path';
import type { Sharp } from 'sharp';
import { imageLibrary } from '#main/base/pictures/image-library.ts';

const asJpeg = (image: Sharp) => image.jpeg({ quality: 95, chromaSubsampling: '4:4:4' });

/** None of them adds metadata. */
const ENCODERS: ReadonlyMap<string, (image: Sharp) => Sharp> = new Map([
  ['.jpg', asJpeg],
  ['.jpeg', asJpeg],
  ['.webp', (image) => image.webp({ lossless: true })],
  ['.gif', (image) => image.gif()],
]);

/** A file holds what its name says: under a name whose kind can't be written, it stays a PNG and is called so. */
export async function inKindOfName(
  png: Uint8Array,
  path: string,
): Promise<{ bytes: Uint8Array; path: string }> {
  const extension = extname(path).toLowerCase();
  const encode = ENCODERS.get(extension);
  if (encode) return { bytes: await encode(imageLibrary(png)).toBuffer(), path };
  return { bytes: png, path: extension === '.png' ? path : `${path}.png` };
}
