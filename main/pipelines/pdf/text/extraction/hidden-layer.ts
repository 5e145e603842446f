// A scanner may have recognised a page already, and laid the text invisibly over its picture.
import { type PdfOcrLine, pdfTextItemToBlock } from '#main/canonical/pdf/source-pages.ts';
import { isLikelyCorruptHiddenPdfText } from '#main/engine/finishing/text-masking.ts';
import { areaOf, intersectionArea } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';

const MIN_SHARE_IN_REGION = 0.5;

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
