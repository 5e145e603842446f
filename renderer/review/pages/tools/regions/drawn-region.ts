// From the shapes that the user drew, and what the dialog says about them, to a finding.
import type { IncomingEntity } from '#renderer/review/model/review-entity.ts';
import type { ShapedBox } from '#renderer/review/pages/surface-contract.ts';
import type { ManualRegionLabel } from '#renderer/review/screen/manual-region-label.ts';
import type { TypedText } from '#renderer/review/screen/view-contract.ts';
import type { PlacedBox } from '#shared/geometry/boxes.ts';
import { manualEntity } from '../manual-entity.ts';

export const SEAL_TEXT = '印章';

export interface RegionContent {
  recognizedText: string;
  correctedText: string;
  targetType: string;
  directRegion: boolean;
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
