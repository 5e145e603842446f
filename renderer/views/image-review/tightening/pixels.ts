import type { Rect } from '#shared/geometry/boxes.ts';

/** Red, green, blue and alpha of a window of whole pixels, row by row. */
export type PixelReader = (window: Rect) => ArrayLike<number>;

/** A canvas of the whole picture would take 400 MB for a large photo: only the window is drawn. */
export function pixelReaderOf(picture: HTMLImageElement): PixelReader {
  const canvas = new OffscreenCanvas(1, 1);
  const context = canvas.getContext('2d', { willReadFrequently: true })!;
  return ({ x, y, width, height }) => {
    Object.assign(canvas, { width, height });
    context.drawImage(picture, -x, -y);
    return context.getImageData(0, 0, width, height).data;
  };
}
