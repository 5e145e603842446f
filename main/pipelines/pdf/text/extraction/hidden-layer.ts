// A scanner may have recognised a page already, and laid the text invisibly over its picture.
import { imageLibrary } from '#main/base/image-library.ts';
import { type PdfOcrLine, pdfTextItemToBlock } from '#main/canonical/pdf/source-pages.ts';
import { isLikelyCorruptHiddenPdfText } from '#main/engine/finishing/text-masking.ts';
import { areaOf, bottomOf, intersectionArea, rightOf } from '#shared/geometry/box-math.ts';
import type { PixelRect, Rect } from '#shared/geometry/boxes.ts';
import { clamp } from '#shared/numbers.ts';
import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';

const MIN_SHARE_IN_REGION = 0.5;
const INK_BELOW = 200;
/** Of a line's height: a layer's letters lie only roughly over the printed ones. */
const LINE_MARGIN = 0.3;
/** In square points; about the ink of one character. */
const MAX_STRAY_INK = 30;

/**
 * For each region the layer's lines in it, in the space of the page; nothing for a region that has to be recognised.
 * A layer that has no line in any region is no answer for the last one.
 */
export function readHiddenLayer(
  structure: PdfPageStructure,
  regions: readonly Rect[],
): (PdfOcrLine[] | undefined)[] {
  const hidden = structure.items.filter(({ role }) => role === 'hidden_ocr');
  const isUsable =
    hidden.length > 0 &&
    !structure.items.some(({ role }) => role === 'body') &&
    !isLikelyCorruptHiddenPdfText(hidden.map(({ str }) => str).join(''));
  if (!isUsable) return [];
  const lines = hidden
    .map((item) => pdfTextItemToBlock(item, structure))
    .filter(({ text }) => text.trim() !== '')
    .map(({ text, x, y, width, height }) => ({ text, bbox: { x, y, width, height } }));
  const byRegion = regions.map((region) =>
    lines.filter(
      ({ bbox }) => intersectionArea(bbox, region) >= MIN_SHARE_IN_REGION * Math.max(1, areaOf(bbox)),
    ),
  );
  return byRegion.some((found) => found.length > 0) ? byRegion : byRegion.slice(0, -1);
}

/** A part of a page's picture in shades of grey, as a layer's lines are compared with it. */
export interface GreyRegion extends PixelRect {
  greys: Uint8Array;
  /** Pixels for a point. */
  scale: number;
}

export async function greyRegionOf(png: Uint8Array, region: PixelRect, scale: number): Promise<GreyRegion> {
  const greys = await imageLibrary(png).extract(region).removeAlpha().greyscale().raw().toBuffer();
  return { ...region, greys, scale };
}

/** From points of the page to whole pixels of the region, and held inside it. */
export function pixelsIn({ left, top, width, height, scale }: GreyRegion, box: Rect): PixelRect {
  const column = (x: number) => clamp(Math.round(x * scale) - left, 0, width);
  const row = (y: number) => clamp(Math.round(y * scale) - top, 0, height);
  const [x, y] = [column(box.x), row(box.y)];
  return { left: x, top: y, width: column(rightOf(box)) - x, height: row(bottomOf(box)) - y };
}

/**
 * A layer may hold the scanner's footer and nothing else, or lack what was written by hand. It stands in for
 * recognition only where nothing is printed outside its lines.
 */
export function accountsForInk(lines: readonly PdfOcrLine[], region: GreyRegion): boolean {
  const greys = new Uint8Array(region.greys);
  for (const { bbox } of lines) {
    const margin = LINE_MARGIN * Math.min(bbox.width, bbox.height);
    const { left, top, width, height } = pixelsIn(region, grownBy(bbox, margin));
    for (let y = top; y < top + height; y++) {
      greys.fill(255, y * region.width + left, y * region.width + left + width);
    }
  }
  let ink = 0;
  for (const grey of greys) if (grey < INK_BELOW) ink++;
  return ink <= MAX_STRAY_INK * region.scale ** 2;
}

export function grownBy({ x, y, width, height }: Rect, margin: number): Rect {
  return { x: x - margin, y: y - margin, width: width + 2 * margin, height: height + 2 * margin };
}
