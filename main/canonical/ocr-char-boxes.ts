import { charBoxesBounds as boundsOfCharBoxes } from '#shared/geometry/box-math.ts';
import type { Rect, SourceCharBox } from '#shared/geometry/boxes.ts';
import { withoutSpace } from '#shared/without-space.ts';

const TEXT_WITHOUT_BOX_TEST = 4;
const USABLE_SHARE = 0.45;

/** Boxes without an extent can't carry a mask. */
export function charBoxesBounds(charBoxes: readonly SourceCharBox[] = []): Rect | undefined {
  const bounds = boundsOfCharBoxes(charBoxes);
  return bounds && bounds.width > 0 && bounds.height > 0 ? bounds : undefined;
}

/** OCR sometimes boxes only the first characters of a line; such boxes would place a mask wrongly. */
export function charBoxesUsable(
  charBoxes: readonly SourceCharBox[] | undefined,
  lineText: string,
  lineBox: Pick<Rect, 'width'>,
): boolean {
  if (withoutSpace(lineText).length < TEXT_WITHOUT_BOX_TEST || !(lineBox.width > 0)) return true;
  const bounds = charBoxesBounds(charBoxes);
  return bounds !== undefined && bounds.width >= USABLE_SHARE * lineBox.width;
}
