import { existsSync } from 'node:fs';
import { join } from 'node:path';
import {
  type Canvas,
  createCanvas,
  GlobalFonts,
  ImageData,
  loadImage,
  type SKRSContext2D,
} from '@napi-rs/canvas';
import sharp from 'sharp';
import type { PictureFormat } from '#main/office/reading/pictures.ts';
import { environment } from '#platform/environment.ts';
import type { CornerBox } from '#shared/geometry/boxes.ts';
import { logWarning } from '../progress.ts';

const storedPixels = (data: Buffer) =>
  sharp(data, { failOn: 'error' })
    .toColourspace('srgb')
    .ensureAlpha()
    .raw({ depth: 'uchar' })
    .toBuffer({ resolveWithObject: true });

/** A picture decoded in the pixels that it is stored in: the boxes of recognised lines count in those. */
export async function decodePicture(data: Buffer): Promise<Canvas> {
  try {
    const { data: pixels, info } = await storedPixels(data);
    const canvas = createCanvas(info.width, info.height);
    const view = new Uint8ClampedArray(pixels.buffer, pixels.byteOffset, pixels.length);
    canvas.getContext('2d').putImageData(new ImageData(view, info.width, info.height), 0, 0);
    return canvas;
  } catch {
    // Windows bitmaps are known to the drawing library only.
    const image = await loadImage(data);
    const canvas = createCanvas(image.width, image.height);
    canvas.getContext('2d').drawImage(image, 0, 0);
    return canvas;
  }
}

export async function hasFurtherPages(data: Buffer): Promise<boolean> {
  const metadata = await sharp(data)
    .metadata()
    .catch(() => undefined);
  return (metadata?.pages ?? 1) > 1;
}

/**
 * A cut-out seal often keeps what stood around it under transparent pixels. No page shows that, but each program does
 * that leaves transparency out.
 */
export async function hasHiddenColours(data: Buffer): Promise<boolean> {
  const metadata = await sharp(data)
    .metadata()
    .catch(() => undefined);
  const stored = metadata?.hasAlpha && (await storedPixels(data).catch(() => undefined))?.data;
  if (!stored) return false;
  let first: number | undefined;
  for (let at = 0; at < stored.length; at += 4) {
    if (stored[at + 3] > 0) continue;
    const colour = stored.readUIntBE(at, 3);
    first ??= colour;
    if (colour !== first) return true;
  }
  return false;
}

/** Word processors go by the bytes and not by the name, so that a masked TIFF may well be a PNG. */
export function encodePicture(canvas: Canvas, format: PictureFormat | undefined): Buffer {
  return format === 'jpeg' ? canvas.toBuffer('image/jpeg', 90) : canvas.toBuffer('image/png');
}

export function isOfOneColour(canvas: Canvas): boolean {
  const { buffer, byteOffset, length } = canvas
    .getContext('2d')
    .getImageData(0, 0, canvas.width, canvas.height).data;
  const pixels = new Uint32Array(buffer, byteOffset, length / 4);
  return pixels.every((pixel) => pixel === pixels[0]);
}

/** On white, as a page shows it. */
export function enlargedPicture(canvas: Canvas, times: number): Buffer {
  const enlarged = createCanvas(canvas.width * times, canvas.height * times);
  const context = enlarged.getContext('2d');
  context.fillStyle = 'white';
  context.fillRect(0, 0, enlarged.width, enlarged.height);
  context.drawImage(canvas, 0, 0, enlarged.width, enlarged.height);
  return enlarged.toBuffer('image/png');
}

export function fillBox(
  canvas: Canvas,
  { left, top, right, bottom }: CornerBox,
  shape: 'rect' | 'circle',
): void {
  const context = canvas.getContext('2d');
  context.fillStyle = 'black';
  if (shape === 'rect') {
    context.fillRect(left, top, right - left, bottom - top);
    return;
  }
  context.beginPath();
  context.ellipse(
    (left + right) / 2,
    (top + bottom) / 2,
    (right - left) / 2,
    (bottom - top) / 2,
    0,
    0,
    2 * Math.PI,
  );
  context.fill();
}

export function blackPicture(format: PictureFormat | undefined): Buffer {
  const canvas = createCanvas(200, 100);
  fillBox(canvas, { left: 0, top: 0, right: canvas.width, bottom: canvas.height }, 'rect');
  return encodePicture(canvas, format);
}

const WINDOWS_FONTS = join(environment.WINDIR ?? 'C:\\Windows', 'Fonts');
const FONT_FILES = [
  ...['msyh.ttc', 'msyhbd.ttc', 'simhei.ttf', 'simsun.ttc'].map((file) => join(WINDOWS_FONTS, file)),
  ...['msyh.ttc', 'simhei.ttf', 'simsun.ttc'].map((file) => `C:\\Windows\\Fonts\\${file}`),
  '/System/Library/Fonts/PingFang.ttc',
  '/System/Library/Fonts/STHeiti Light.ttc',
  '/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc',
  '/usr/share/fonts/truetype/noto/NotoSansCJK-Regular.ttc',
];
const SMALLEST = 8;
const LARGEST = 42;

let fontFamilies: string[] | undefined;

/** Fonts that can write Chinese, each under a name of its own. */
function maskFonts(): string[] {
  fontFamilies ??= FONT_FILES.map((file, index) => ({ file, family: `mask-font-${index}` }))
    .filter(({ file, family }) => existsSync(file) && GlobalFonts.registerFromPath(file, family))
    .map(({ family }) => family);
  return fontFamilies.length > 0 ? fontFamilies : ['sans-serif'];
}

/** Sets the first font and the largest size at which the text fits; else the smallest size. */
function chooseFont(context: SKRSContext2D, text: string, width: number, height: number): void {
  const largest = Math.max(SMALLEST, Math.min(Math.trunc(height * 0.68), LARGEST));
  for (const family of maskFonts()) {
    for (let size = largest; size >= SMALLEST; size--) {
      context.font = `${size}px ${family}`;
      if (context.measureText(text).width <= Math.max(4, width - 6)) return;
    }
  }
}

/** Writes what stands for the masked text into its black box. A text that can't be written leaves the box. */
export function writeInBox(canvas: Canvas, { left, top, right, bottom }: CornerBox, text: string): void {
  try {
    const context = canvas.getContext('2d');
    chooseFont(context, text, right - left, bottom - top);
    const { width, actualBoundingBoxAscent, actualBoundingBoxDescent } = context.measureText(text);
    const height = actualBoundingBoxAscent + actualBoundingBoxDescent;
    context.fillStyle = 'white';
    context.textBaseline = 'alphabetic';
    context.fillText(
      text,
      left + Math.max(3, (right - left - width) / 2),
      top + Math.max(1, (bottom - top - height) / 2) + actualBoundingBoxAscent,
    );
  } catch (error) {
    logWarning(`图片假名绘制失败: ${error}`);
  }
}
