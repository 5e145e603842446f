// The library decodes a picture in full, and paints it on a canvas of its size before it scales that down to the page. For a
// photo of fifty million pixels this takes seconds and hundreds of megabytes. So it gets a stand-in for each large picture,
// which notes how large it is drawn, and the picture is brought to that size natively before the page is drawn once more.
import type { Canvas, SKRSContext2D } from '@napi-rs/canvas';
import type { Sharp } from 'sharp';
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import { createCanvas, getCanvasModule } from '#main/base/pictures/native-canvas.ts';
import type { Size } from '#shared/geometry/boxes.ts';
import { JpegFile, LARGE_PIXELS, openJpeg } from './jpeg-decoder.ts';
import type { PdfDocument, PdfPage } from './pdf-library.ts';

/** As the library keeps it, with what is added here. */
interface StoredPicture extends Size {
  /** `ImageKind` */
  kind?: number;
  data?: Uint8Array | Uint8ClampedArray | null;
  /** In place of the data, its file. */
  jpeg?: Uint8Array;
  /** The library draws it in place of the data. */
  bitmap?: unknown;
}

const BLACK_AND_WHITE = 1;
const COLOURS = 2;

/** A byte for each bit. */
function greysOf(bits: Uint8Array | Uint8ClampedArray, { width, height }: Size): Uint8Array {
  const rowBytes = Math.ceil(width / 8);
  const greys = new Uint8Array(width * height);
  for (let y = 0, to = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      greys[to++] = (bits[y * rowBytes + (x >> 3)] >> (7 - (x & 7))) & 1 ? 255 : 0;
    }
  }
  return greys;
}

function open({ width, height, kind, data, jpeg }: StoredPicture): Sharp {
  if (jpeg) return openJpeg(jpeg);
  const openPixels = (pixels: Uint8Array | Uint8ClampedArray, channels: 1 | 3 | 4) =>
    imageLibrary(pixels, { raw: { width, height, channels }, limitInputPixels: false });
  if (kind === BLACK_AND_WHITE) return openPixels(greysOf(data!, { width, height }), 1);
  return openPixels(data!, kind === COLOURS ? 3 : 4);
}

export class LargePicture {
  /** The library would scale down in steps whatever is larger. */
  readonly width = 1;
  readonly height = 1;
  readonly #picture: StoredPicture;
  readonly #drawn = new Map<string, Canvas>();
  #missing: Size[] = [];

  constructor(picture: StoredPicture) {
    this.#picture = picture;
  }

  /** @param place In the context's own space. */
  draw(context: SKRSContext2D, [x, y, width, height]: number[]): void {
    const { a, b, c, d } = context.getTransform();
    const pixels = (own: number, drawn: number) => Math.min(own, Math.max(1, Math.round(Math.abs(drawn))));
    const size = {
      width: pixels(this.#picture.width, width * Math.hypot(a, b)),
      height: pixels(this.#picture.height, height * Math.hypot(c, d)),
    };
    const canvas = this.#drawn.get(keyOf(size));
    if (canvas) context.drawImage(canvas, 0, 0, size.width, size.height, x, y, width, height);
    else this.#missing.push(size);
  }

  /** @returns Whether it has been drawn in a size that it didn't have yet. */
  async catchUp(): Promise<boolean> {
    const sizes = this.#missing;
    this.#missing = [];
    for (const size of sizes)
      if (!this.#drawn.has(keyOf(size))) this.#drawn.set(keyOf(size), await this.#bringTo(size));
    return sizes.length > 0;
  }

  /** The library calls it when it lets go of the picture. */
  close(): void {
    this.#drawn.clear();
  }

  async #bringTo({ width, height }: Size): Promise<Canvas> {
    const resized = open(this.#picture).resize(width, height, { fit: 'fill', kernel: 'cubic' });
    const pixels = await resized.toColourspace('srgb').ensureAlpha().raw().toBuffer();
    const { ImageData } = getCanvasModule();
    const canvas = createCanvas(width, height);
    const data = new Uint8ClampedArray(pixels.buffer, pixels.byteOffset, pixels.length);
    canvas.getContext('2d').putImageData(new ImageData(data, width, height), 0, 0);
    return canvas;
  }
}

const keyOf = ({ width, height }: Size): string => `${width}x${height}`;

/** @returns Whether the page has to be drawn again, since large pictures were missing on it. */
export async function catchUpOnPictures({ objs, commonObjs }: PdfPage): Promise<boolean> {
  let isDue = false;
  for (const [, picture] of [...objs, ...commonObjs] as [string, StoredPicture | null][]) {
    if (picture?.bitmap instanceof LargePicture && (await picture.bitmap.catchUp())) isDue = true;
  }
  return isDue;
}

interface Internals {
  commonObjs: { resolve(id: string, decoded: unknown): void };
  messageHandler: { comObj: { postMessage(message: { data?: unknown }, transfer?: unknown[] | null): void } };
}

const prepared = new WeakSet<object>();

/** The library has no public way to change a picture between its decoder and its canvas. */
export function standInForLargePictures(document: PdfDocument): void {
  const { commonObjs, messageHandler } = (document as unknown as { _transport: Internals })._transport;
  const port = messageHandler.comObj;
  const { postMessage } = port;
  // From its decoding half to its drawing half: ["img_p0_1", 0, "Image", { width: 100, height: 200, bitmap: … }]
  port.postMessage = function (message, transfer) {
    const picture = Array.isArray(message.data) ? message.data.at(-1) : undefined;
    if (!(picture?.bitmap instanceof JpegFile)) return postMessage.call(this, message, transfer);
    const { size, file } = picture.bitmap;
    Object.assign(picture, { ...size, kind: COLOURS, jpeg: file, bitmap: undefined });
    postMessage.call(this, message);
  };

  const stores: Internals['commonObjs'] = Object.getPrototypeOf(commonObjs);
  if (prepared.has(stores)) return;
  prepared.add(stores);
  const { resolve } = stores;
  stores.resolve = function (id, decoded) {
    const picture = decoded as StoredPicture | null;
    const isLarge = picture?.data && picture.width * picture.height >= LARGE_PIXELS;
    if (picture?.kind && (picture.jpeg || isLarge)) picture.bitmap = new LargePicture(picture);
    resolve.call(this, id, decoded);
  };
}
