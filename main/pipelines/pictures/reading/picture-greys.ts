import { openStoredImage } from '#main/ocr/runner/open-image.ts';
import type { Size } from '#shared/geometry/boxes.ts';

/** @param size Of the picture after it is turned clockwise by `rotation`, from where it is scaled. */
export async function greysOfPicture(
  bytes: Uint8Array,
  { width, height }: Size,
  rotation: number,
  scale: number,
): Promise<Size & { greys: Uint8Array }> {
  const size = {
    width: Math.max(1, Math.round(width * scale)),
    height: Math.max(1, Math.round(height * scale)),
  };
  const stored = await openStoredImage(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength));
  const picture = stored.flatten({ background: '#ffffff' }).rotate(rotation);
  const scaled = scale === 1 ? picture : picture.resize({ ...size, fit: 'fill' });
  return { ...size, greys: await scaled.greyscale().raw().toBuffer() };
}
