// From the shapes that the user drew, and what the dialog says about them, to a finding.
import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import type { DrawnBox, ShapedBox } from '#renderer/review/pages/surface-contract.ts';
import type { ManualRegionLabel } from '#renderer/review/screen/manual-region-label.ts';
import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import { bottomOf, rightOf } from '#shared/geometry/box-math.ts';
import type { PlacedBox, Rect } from '#shared/geometry/boxes.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { manualEntity } from '../manual-entity.ts';

export const SEAL_TEXT = '印章';

export interface DrawnShape {
  drawn: DrawnBox;
  /** Around the characters that were read inside it. */
  textBox?: PlacedBox;
}

export interface RegionContent {
  recognizedText: string;
  correctedText: string;
  targetType: string;
  directRegion: boolean;
}

/**
 * The mask shrinks to the characters that were read when the user confirms just those, and the rest of his box is only
 * its margin. Else something stands there that OCR can't read, such as handwriting behind its label. A circle doesn't
 * shrink, for it would leave their corners bare.
 */
export function effectiveBox({ drawn, textBox }: DrawnShape, content: RegionContent): ShapedBox {
  const { shape, pageNumber } = drawn;
  const fitsText =
    shape === 'rect' &&
    content.targetType !== 'seal' &&
    content.targetType !== 'other' &&
    withoutSpace(content.correctedText) === withoutSpace(content.recognizedText) &&
    textBox !== undefined &&
    hasOnlyMargin(drawn, textBox);
  const { x, y, width, height } = fitsText ? textBox : drawn;
  return { x, y, width, height, pageNumber, shape };
}

/** No side has room for one more character. */
function hasOnlyMargin(drawn: Rect, text: Rect): boolean {
  const size = Math.min(text.width, text.height);
  return (
    text.x - drawn.x < size &&
    text.y - drawn.y < size &&
    rightOf(drawn) - rightOf(text) < size &&
    bottomOf(drawn) - bottomOf(text) < size
  );
}

const inReadingOrder = (a: PlacedBox, b: PlacedBox): number =>
  a.pageNumber - b.pageNumber || a.y - b.y || a.x - b.x;

/** @param label Given when the region is masked without a text. */
export function regionEntity(
  wanted: TypedText,
  boxes: readonly ShapedBox[],
  { label, textSource = 'manual_region' }: { label?: ManualRegionLabel; textSource?: string } = {},
): IncomingEntity {
  const sorted = [...boxes].sort(inReadingOrder);
  return manualEntity({ ...wanted, text: label?.text ?? wanted.text }, sorted, {
    textSource,
    bbox: sorted[0],
    ...(sorted.length === 1 && { shape: sorted[0].shape }),
    ...(label && { manualRegionOnly: true, manualRegionId: label.id }),
  });
}
