// Oval, square and faded seals: patches of one ink that are framed, and lighter in the middle.
import type { SealColor } from '#main/visual/seals/seal-ink.ts';
import type { ScriptSeal } from '#main/visual/seals/seal-script.ts';
import { areaOf, clipRect } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { boundsIn, countIn, type Mask, type MaskOperations } from './masks.ts';
import type { Tuning } from './tuning.ts';

/** The inked shares of a patch: of all of it, of the frame along its sides, of its middle ninth. */
interface Patch {
  /**
   * A tie between red and blue cannot arise here: each search runs on the mask of one colour.
   */
  color: SealColor;
  aspect: number;
  fill: number;
  /**
   * Ink outside the inset box, over the area outside it, so a solid patch has a band of 1.
   */
  band: number;
  centre: number;
}

/**
 * One match is enough to reject a patch. For the second test, a band of 0.3 allows a centre of up
 * to 0.55, and from a band of 0.35 on the limit stays at 0.6.
 */
const NO_SEAL: readonly ((patch: Patch) => boolean)[] = [
  ({ aspect, fill }) => aspect < 0.3 || aspect > 3 || fill < 0.1,
  // No frame, or heavier inside than around: coloured text.
  ({ band, centre }) => band < 0.22 || centre > Math.min(0.6, band + 0.25),
  // A bar, a solid logo.
  ({ fill, aspect }) => fill >= 0.55 && aspect > 1.4,
  ({ centre, fill }) => centre >= 0.5 && fill >= 0.45,
  ({ centre, band }) => centre >= 0.55 && band >= 0.55,
  // An empty frame.
  ({ centre, band }) => centre <= 0.05 && band >= 0.5,
  // A fingerprint.
  ({ color, aspect, fill }) => color === 'red' && aspect < 0.75 && fill >= 0.3,
];

/**
 * Negative amounts grow the box, which is how the padding is made. Nothing is clipped here.
 */
function inset({ x, y, width, height }: Rect, byX: number, byY: number): Rect {
  return { x: x + byX, y: y + byY, width: width - 2 * byX, height: height - 2 * byY };
}

function measure(mask: Mask, box: Rect, ink: number, color: SealColor): Patch {
  // A box of 100 by 60 gets a frame of 10 pixels: 80 by 40 stay inside, and the band has 2800 of
  // the 6000 pixels.
  const frame = Math.max(2, Math.floor(0.18 * Math.min(box.width, box.height)));
  const inside = inset(box, frame, frame);
  const middle = inset(box, Math.floor(box.width / 3), Math.floor(box.height / 3));
  return {
    color,
    aspect: box.width / box.height,
    fill: ink / areaOf(box),
    band: (ink - countIn(mask, inside)) / (areaOf(box) - areaOf(inside)),
    centre: countIn(mask, middle) / areaOf(middle),
  };
}

/**
 * What is this full and wider than 1.4 has been rejected before, so a `rect` is never a long bar.
 */
function shapeOf({ fill, aspect }: Patch): ScriptSeal['shape'] {
  if (fill >= 0.55) return 'rect';
  return aspect >= 0.85 && aspect <= 1.18 ? 'circle' : 'ellipse';
}

export function findColourSegments(
  operations: MaskOperations,
  mask: Mask,
  color: SealColor,
  tuning: Tuning,
): ScriptSeal[] {
  if (!mask.data.includes(255)) return [];
  const short = Math.min(mask.width, mask.height);
  const area = mask.width * mask.height;
  // `| 1` makes the kernel odd, so that it has a centre pixel. A short side of 1605 gives 7 here
  // and 29 for the dilation.
  const closed = operations.morph(mask, 'MORPH_CLOSE', Math.max(3, Math.floor(0.004 * short) | 1));
  // Dilated only to find which pieces belong together. Bounds and ink are taken from `closed`, or
  // the widening would count as ink.
  const grouped = operations.morph(closed, 'MORPH_DILATE', Math.max(7, Math.floor(0.018 * short) | 1));
  const isSealSide = (side: number) =>
    side >= Math.max(12, Math.floor(0.02 * short)) && side <= Math.floor(0.3 * short);
  return operations.components(grouped).flatMap((group): ScriptSeal[] => {
    const box = isSealSide(group.width) && isSealSide(group.height) && boundsIn(closed, group);
    if (!box) return [];
    const ink = countIn(closed, box);
    if (ink < tuning.minSegmentShare * area) return [];
    const patch = measure(closed, box, ink, color);
    if (NO_SEAL.some((rejects) => rejects(patch))) return [];
    const pad = Math.max(6, Math.floor(0.06 * Math.min(box.width, box.height)));
    // A band of 0.3 gives 0.7; the cap of 0.85 is reached from 0.675.
    const confidence = Math.round(100 * Math.min(0.85, 0.58 + 0.4 * patch.band)) / 100;
    const padded = clipRect(inset(box, -pad, -pad), mask.width, mask.height);
    return [{ ...padded, confidence, color, shape: shapeOf(patch), method: 'color_seg' }];
  });
}
