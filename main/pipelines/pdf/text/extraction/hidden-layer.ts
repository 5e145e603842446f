// A scanner may have recognised a page already, and laid the text invisibly over its picture.
import { type PdfOcrLine, pdfTextItemToBlock } from '#main/canonical/pdf/source-pages.ts';
import { isLikelyCorruptHiddenPdfText } from '#main/engine/finishing/text-masking.ts';
import { areaOf, intersectionArea } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import { type GreyRegion, INK_BELOW, pixelsIn } from './grey-region.ts';
import { type LayerLine, LINE_MARGIN } from './layer-alignment.ts';

const MIN_SHARE_IN_REGION = 0.5;
/** In square points; about the ink of one character. */
const MAX_STRAY_INK = 30;

/**
 * For each region the layer's lines in it, in the space of the page; nothing for a region that has to be recognised.
 * A layer that has no line in any region is no answer for the last one.
 */
export function readHiddenLayer(
  structure: PdfPageStructure,
  regions: readonly Rect[],
): (LayerLine[] | undefined)[] {
  const hidden = structure.items.filter(({ role }) => role === 'hidden_ocr');
  const isUsable =
    hidden.length > 0 &&
    !structure.items.some(({ role }) => role === 'body') &&
    !isLikelyCorruptHiddenPdfText(hidden.map(({ str }) => str).join(''));
  if (!isUsable) return [];
  const lines = hiddenLinesOf(structure);
  const byRegion = regions.map((region) =>
    lines.filter(
      ({ bbox }) => intersectionArea(bbox, region) >= MIN_SHARE_IN_REGION * Math.max(1, areaOf(bbox)),
    ),
  );
  return byRegion.some((found) => found.length > 0) ? byRegion : byRegion.slice(0, -1);
}

/** In the space of the page. */
function hiddenLinesOf(structure: PdfPageStructure): LayerLine[] {
  return structure.items
    .filter(({ role }) => role === 'hidden_ocr')
    .map((item) => pdfTextItemToBlock(item, structure))
    .filter(({ text }) => text.trim() !== '')
    .map((block) => {
      const { text, x, y, width, height } = block;
      return { text, bbox: { x, y, width, height }, block };
    });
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
