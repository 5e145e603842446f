// A picture's pixels on a canvas, and nothing else of its file: no EXIF, no thumbnail, no colour below transparency.
import { readFile } from 'node:fs/promises';
import type { SKRSContext2D } from '@napi-rs/canvas';
import type { Sharp } from 'sharp';
import { createCanvas, getCanvasModule } from '#main/base/pictures/native-canvas.ts';
import { readImageHeaderSize } from '#main/ocr/runner/image-header-size.ts';
import { openUprightImage } from '#main/ocr/runner/open-image.ts';
import { codedError } from '#shared/errors.ts';
import type { Size } from '#shared/geometry/boxes.ts';

/** More than a camera of 108 megapixels makes; each copy of the pixels takes four bytes for every one. */
const MAX_PIXELS = 120_000_000;
const PROBE_SIZE = { width: 64, height: 64, fit: 'fill' } as const;

/** Its bytes. Callers outside the application may name its path instead. */
export type PictureSource = Uint8Array | string;

export interface OpenPicture extends Size {
  /** Upright, as its size is. */
  image: Sharp;
}

/** Goes by the bytes, whatever the file is called, and refuses a huge picture before any pixel is decoded. */
export async function openPicture(source: PictureSource): Promise<OpenPicture> {
  const bytes = typeof source === 'string' ? await readFile(source) : source;
  refuseHuge(readImageHeaderSize(bytes));
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  const image = await openUprightImage(file).catch(refuseUnreadable);
  const size = (await image.metadata().catch(refuseUnreadable)).autoOrient;
  refuseHuge(size);
  // A file may hold nothing behind a sound header.
  await image.clone().resize(PROBE_SIZE).raw().toBuffer().catch(refuseUnreadable);
  return { image, ...size };
}

function refuseUnreadable(cause: unknown): never {
  throw codedError('PICTURE_UNREADABLE', '无法读取图片，请确认文件未损坏，或另存为 JPG、PNG 后重试', {
    cause,
  });
}

function refuseHuge(size: Size | null): void {
  if (!size || size.width * size.height <= MAX_PIXELS) return;
  throw codedError('IMAGE_TOO_LARGE', `图片过大（${size.width} × ${size.height} 像素），请缩小或分割后重试`);
}

/** Answers the PNG of the picture after `paint` has worked on it. */
export async function paintOnPicture(
  source: PictureSource,
  paint: (context: SKRSContext2D, size: Size) => void | Promise<void>,
): Promise<Uint8Array> {
  const { image, width, height } = await openPicture(source);
  const data = await image.toColourspace('srgb').ensureAlpha().raw().toBuffer();
  const canvas = createCanvas(width, height);
  try {
    const context = canvas.getContext('2d');
    const pixels = new Uint8ClampedArray(data.buffer, data.byteOffset, data.length);
    context.putImageData(new (getCanvasModule().ImageData)(pixels, width, height), 0, 0);
    await paint(context, { width, height });
    return await canvas.encode('png');
  } finally {
    Object.assign(canvas, { width: 0, height: 0 });
  }
}
