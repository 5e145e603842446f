// The library's own JPEG decoder takes many times as long as a native one, and a picture is decoded whenever its page is read.
// So a large photo stays a file until it is known how large it is drawn.
import type { Sharp } from 'sharp';
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import type { Size } from '#shared/geometry/boxes.ts';

/** More than a scanned page or the photo of a telephone has. */
export const LARGE_PIXELS = 16_000_000;

let leastPixels = 2_000_000;

/** For a process whose pages are read: recognition sees scans and photos in the library's own picture, as ever. */
export function keepLibraryPictures(): void {
  leastPixels = LARGE_PIXELS;
}

/** The library's own decoder shows more of a damaged picture, and leaves colours as they are. */
export const openJpeg = (file: Uint8Array): Sharp =>
  imageLibrary(file, { failOn: 'warning', ignoreIcc: true, limitInputPixels: false });

export class JpegFile {
  readonly size: Size;
  readonly file: Uint8Array;

  constructor(size: Size, file: Uint8Array) {
    this.size = size;
    this.file = file;
  }
}

/** For the library's `ImageDecoder`, which browsers have. Where it fails, the library decodes the picture by itself. */
export class JpegDecoder {
  static async isTypeSupported(type: string): Promise<boolean> {
    return type === 'image/jpeg';
  }

  readonly #file: Uint8Array;

  constructor({ data }: { data: Uint8Array }) {
    this.#file = data;
  }

  async decode(): Promise<{ image: JpegFile }> {
    const { width, height, channels } = await openJpeg(this.#file).metadata();
    if (channels !== 3 || width * height < leastPixels) throw new Error('Left to the library.');
    // Reads it to its end, in an eighth of its size.
    await openJpeg(this.#file)
      .resize(Math.ceil(width / 8))
      .raw()
      .toBuffer();
    return { image: new JpegFile({ width, height }, this.#file) };
  }

  close(): void {}
}
