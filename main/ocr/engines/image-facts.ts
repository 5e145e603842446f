// What can be told of an image file without decoding it.
import { open, readFile } from 'node:fs/promises';
import { basename } from 'node:path';
import type { Size } from '#shared/geometry/boxes.ts';
import { readImageHeaderSize } from '../runner/image-header-size.ts';
import { protocolError } from './command-runner.ts';

const OCR_INK_RATIO_THRESHOLD = 0.015;
const INK_WINDOW_BYTES = 2048;
/** What an even surface is compressed to. */
const BLANK_BYTES = new Set([0x00, 0x01, 0x78, 0x9c, 0xff]);
const HEADER_BYTES = 262_144;

export function estimateImageInkRatio(bytes: Uint8Array): number {
  const start = Math.floor(0.3 * bytes.length);
  const window = bytes.subarray(start, start + INK_WINDOW_BYTES);
  return window.filter((byte) => !BLANK_BYTES.has(byte)).length / Math.max(1, window.length);
}

/** In doubt it has: an empty result is then not believed. */
export function pageHasInk(imagePath: string): Promise<boolean> {
  return readFile(imagePath).then(
    (bytes) => estimateImageInkRatio(bytes) >= OCR_INK_RATIO_THRESHOLD,
    () => true,
  );
}

export async function readImagePixelSize(imagePath: string): Promise<Size> {
  const file = await open(imagePath);
  const { buffer, bytesRead } = await file
    .read(Buffer.alloc(HEADER_BYTES), 0, HEADER_BYTES, 0)
    .finally(() => file.close());
  const size = readImageHeaderSize(buffer.subarray(0, bytesRead));
  if (size && size.width > 0 && size.height > 0) return size;
  throw protocolError(`MinerU 输入图片尺寸不可读（非 PNG/JPEG 头）: ${basename(imagePath)}`);
}
