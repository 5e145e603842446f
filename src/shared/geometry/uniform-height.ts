// The masks on a picture's lines of text get one height, in the preview as in the export.
import { median } from '../numbers.ts';
import type { PageBox, Rect } from './boxes.ts';

/** The heights of ordinary lines of text. */
const LINE_HEIGHT = { least: 10, most: 42 };
const MAX_GROWTH = 0.45;

export function resolveUniformMaskHeight(boxes: readonly Rect[]): number {
  const heights = boxes.map(({ height }) => height);
  return median(heights.filter((height) => height >= LINE_HEIGHT.least && height <= LINE_HEIGHT.most));
}

/** Masks a little lower than the usual one grow to its height. None shrinks: it would lay bare what it was to cover. */
export function normalizeMaskRect(box: PageBox, uniformHeight: number): PageBox {
  const growth = uniformHeight - box.height;
  if (box.height < LINE_HEIGHT.least || growth <= 0 || growth > MAX_GROWTH * uniformHeight) return box;
  return { ...box, y: box.y - growth / 2, height: uniformHeight };
}
