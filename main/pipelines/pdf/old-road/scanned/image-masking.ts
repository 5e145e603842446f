// Masks on page images.

import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import { codedError, messageOf } from '#shared/errors.ts';
import type { PixelRect } from '#shared/geometry/boxes.ts';
import { clamp } from '#shared/numbers.ts';

/** In pixels of a page image. */
export interface MaskRegion extends PixelRect {
  /** Visual masks only: "seal", "signature", "face" or "qr_code". */
  type?: string;
}

interface Paint {
  /** Red, green and blue, 0 to 255. */
  colour: readonly [number, number, number];
  opacity: number;
}

/** Through anything less than full cover, what is below can be made readable again. */
const MASK: Paint = { colour: [0, 0, 0], opacity: 1 };
const DEBUG_MARK: Paint = { colour: [255, 0, 0], opacity: 0.25 };

/** Joins the masks of one kind that stand side by side on a line. The answer covers every given region. */
export function mergeMaskRegions(
  regions: readonly MaskRegion[],
  /** Whether two masks stand on one line and no more than the gap apart. */
  rectsShouldMerge: (first: PixelRect, second: PixelRect, gap: number) => boolean,
  gap = 0,
): MaskRegion[] {
  const merged: MaskRegion[] = [];
  for (const region of regions) {
    let joined = region;
    // A region that has grown may touch further ones.
    for (let index = merged.length - 1; index >= 0; index--) {
      const other = merged[index];
      if (other.type !== joined.type || !rectsShouldMerge(other, joined, gap)) continue;
      joined = { ...other, ...surround(other, joined) };
      merged.splice(index, 1);
      index = merged.length;
    }
    merged.push(joined);
  }
  return merged;
}

function surround(first: PixelRect, second: PixelRect): PixelRect {
  const left = Math.min(first.left, second.left);
  const top = Math.min(first.top, second.top);
  return {
    left,
    top,
    width: Math.max(first.left + first.width, second.left + second.width) - left,
    height: Math.max(first.top + first.height, second.top + second.height) - top,
  };
}

export async function applyMasksToImage(
  image: Uint8Array,
  regions: readonly MaskRegion[],
): Promise<Uint8Array> {
  if (regions.length === 0) return image;
  try {
    return await paintRegions(image, regions, MASK);
  } catch (error) {
    const cause = messageOf(error);
    throw codedError('IMAGE_MASKING_FAILED', `PDF 遮挡图像生成失败，已停止导出：${cause}`, { cause: error });
  }
}

/** Shows developers what the masks of a page cover. */
export async function exportDebugOverlay(
  page: PdfPageImage,
  regions: readonly MaskRegion[],
  folder: string,
  baseName: string,
): Promise<void> {
  if (regions.length === 0) return;
  const { pageNumber, width, height, buffer } = page;
  try {
    await mkdir(folder, { recursive: true });
    await writeFile(join(folder, `${baseName}.png`), await paintRegions(buffer, regions, DEBUG_MARK));
    const facts = { pageNumber, width, height, regions };
    await writeFile(join(folder, `${baseName}.json`), JSON.stringify(facts, null, 2));
  } catch {
    // The document doesn't depend on it.
  }
}

/** Paints straight into the pixels: a page may have hundreds of masks, and each costs only its own area. */
async function paintRegions(
  image: Uint8Array,
  regions: readonly PixelRect[],
  { colour, opacity }: Paint,
): Promise<Uint8Array> {
  const { default: sharp } = await import('sharp');
  const { data, info } = await sharp(image).toColourspace('srgb').raw().toBuffer({ resolveWithObject: true });
  const { width, height, channels } = info;
  const paint = [...colour, 255].slice(0, channels);
  for (const region of regions) {
    const [left, right] = pixelRange(region.left, region.width, width);
    const [top, bottom] = pixelRange(region.top, region.height, height);
    for (let row = top; row < bottom; row++) {
      const rowEnd = (row * width + right) * channels;
      for (let pixel = (row * width + left) * channels; pixel < rowEnd; pixel += channels) {
        for (let channel = 0; channel < channels; channel++) {
          const below = data[pixel + channel];
          data[pixel + channel] = Math.round(below + (paint[channel] - below) * opacity);
        }
      }
    }
  }
  return sharp(data, { raw: { width, height, channels } }).png().toBuffer();
}

/** The pixels that a region touches, one at least, as far as the image goes. */
function pixelRange(start: number, size: number, limit: number): [first: number, end: number] {
  const first = Math.max(0, Math.floor(start));
  return [first, clamp(Math.ceil(start + size), first + 1, limit)];
}
