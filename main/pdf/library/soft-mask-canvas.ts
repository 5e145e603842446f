// Canvases for the PDF library. The native canvas knows no filters for soft masks, so they are drawn here.
import type { Canvas, SKRSContext2D } from '@napi-rs/canvas';
import { addChineseFallbackFonts } from '#main/base/fallback-fonts.ts';
import { createCanvas } from '#main/base/pictures/native-canvas.ts';
import { LargePicture } from './large-pictures.ts';

export interface CanvasAndContext {
  canvas: Canvas | null;
  context: SKRSContext2D | null;
}

interface SoftMask {
  mode: 'luminosity' | 'alpha';
  transfer: Uint8Array | undefined;
}

type Draw = (image: unknown, ...place: number[]) => void;

const KEY_PREFIX = 'morvek-smask:';
// luminosity:identity
const MODE_AND_MAP = /^(luminosity|alpha):(.+)$/;
const TRANSFER_SIZE = 256;

function parseKey(key: string | undefined): SoftMask | undefined {
  const [, mode, map] = MODE_AND_MAP.exec(key?.slice(KEY_PREFIX.length) ?? '') ?? [];
  if (!mode) return undefined;
  const transfer = map === 'identity' ? undefined : Buffer.from(map, 'base64');
  if (transfer && transfer.length !== TRANSFER_SIZE) return undefined;
  return { mode: mode as SoftMask['mode'], transfer };
}

function turnIntoAlpha(pixels: Uint8ClampedArray, { mode, transfer }: SoftMask): void {
  for (let at = 0; at < pixels.length; at += 4) {
    const value =
      mode === 'alpha'
        ? pixels[at + 3]
        : Math.min(255, Math.floor(0.3 * pixels[at] + 0.59 * pixels[at + 1] + 0.11 * pixels[at + 2] + 0.5));
    pixels[at] = pixels[at + 1] = pixels[at + 2] = 0;
    pixels[at + 3] = transfer ? transfer[value] : value;
  }
}

function isReadableCanvas(image: unknown): image is Canvas {
  const canvas = image as Partial<Canvas> | undefined;
  return typeof canvas?.getContext === 'function' && canvas.width! > 0 && canvas.height! > 0;
}

function maskDrawer(draw: Draw): (mask: SoftMask, image: Canvas, place: number[]) => void {
  let scratch: Canvas | undefined;
  return (mask, image, [sx, sy, sw, sh, dx, dy, dw, dh]) => {
    const left = Math.max(0, Math.floor(sx));
    const top = Math.max(0, Math.floor(sy));
    const width = Math.min(image.width, Math.ceil(sx + sw)) - left;
    const height = Math.min(image.height, Math.ceil(sy + sh)) - top;
    if (width <= 0 || height <= 0) return;
    const pixels = image.getContext('2d').getImageData(left, top, width, height);
    turnIntoAlpha(pixels.data, mask);
    if (scratch?.width !== width || scratch.height !== height) scratch = createCanvas(width, height);
    scratch.getContext('2d').putImageData(pixels, 0, 0);
    const scaleX = sw === 0 ? 1 : dw / sw;
    const scaleY = sh === 0 ? 1 : dh / sh;
    draw(scratch, dx + (left - sx) * scaleX, dy + (top - sy) * scaleY, width * scaleX, height * scaleY);
  };
}

/** Changes the context itself: a page makes many thousands of calls, and a proxy would tax each of them. */
function wrapCanvasContextForSoftMask(context: SKRSContext2D): SKRSContext2D {
  const native: object = Object.getPrototypeOf(context);
  const draw = context.drawImage.bind(context) as Draw;
  const drawMask = maskDrawer(draw);
  let pendingKey: string | undefined;

  const drawImage: Draw = (image, ...place) => {
    if (image instanceof LargePicture) return image.draw(context, place.slice(-4));
    const mask = parseKey(pendingKey);
    if (mask) pendingKey = undefined;
    if (!mask || place.length !== 8 || typeof place[0] !== 'number' || !isReadableCanvas(image)) {
      return draw(image, ...place);
    }
    try {
      drawMask(mask, image, place);
    } catch (error) {
      try {
        draw(image, ...place);
      } catch {
        throw error;
      }
    }
  };

  return Object.defineProperties(context, {
    drawImage: { value: drawImage, configurable: true, writable: true },
    filter: {
      configurable: true,
      get: () => Reflect.get(native, 'filter', context),
      set(value: unknown) {
        pendingKey = typeof value === 'string' && value.startsWith(KEY_PREFIX) ? value : undefined;
        if (!pendingKey) Reflect.set(native, 'filter', value, context);
      },
    },
  });
}

export class SoftMaskCanvasFactory {
  create(width: number, height: number): { canvas: Canvas; context: SKRSContext2D } {
    const canvas = createCanvas(this.pixels(width), this.pixels(height));
    return {
      canvas,
      context: addChineseFallbackFonts(wrapCanvasContextForSoftMask(canvas.getContext('2d'))),
    };
  }

  reset(pair: CanvasAndContext, width: number, height: number): void {
    Object.assign(canvasOf(pair), { width: this.pixels(width), height: this.pixels(height) });
  }

  destroy(pair: CanvasAndContext): void {
    Object.assign(canvasOf(pair), { width: 0, height: 0 });
    pair.canvas = null;
    pair.context = null;
  }

  protected pixels(length: number): number {
    if (!(length > 0)) throw new Error('Invalid canvas size');
    return length;
  }
}

/** Also serves the library's requests for canvases of less than a pixel, which hairlines and tiny pictures cause. */
export class RoundingCanvasFactory extends SoftMaskCanvasFactory {
  override destroy(pair: CanvasAndContext): void {
    if (pair.canvas) super.destroy(pair);
  }

  protected override pixels(length: number): number {
    return Math.max(1, Math.round(length));
  }
}

function canvasOf({ canvas }: CanvasAndContext): Canvas {
  if (!canvas) throw new Error('Canvas is not specified');
  return canvas;
}
