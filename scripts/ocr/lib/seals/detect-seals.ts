// The seals of one image: what the two searches find, each seal once and whole, without printed emblems.
import { intersectionOverUnion, suppressDuplicates } from '#main/visual/box-overlap.ts';
import type { RgbImage } from '#main/visual/pixels.ts';
import { holdsSealInk, inkColorOf } from '#main/visual/seals/seal-ink.ts';
import type { ScriptSeal } from '#main/visual/seals/seal-script.ts';
import { messageOf } from '#shared/errors.ts';
import { areaOf, boundingBoxOfBoxes, centreXOf, centreYOf, holdsCentre } from '#shared/geometry/box-math.ts';
import { findColourSegments } from './colour-segments.ts';
import { cropOf, loadMaskOperations, type Mask } from './masks.ts';
import { findRoundSeals } from './round-seals.ts';
import { debugLog, readTuning } from './tuning.ts';

/**
 * Each inked pixel is set twice, in the mask of its colour and in `either`, so `either` is the
 * union of the two. The image has three bytes a pixel, the masks one.
 */
function inkMasks({ data, width, height }: RgbImage): Record<'red' | 'blue' | 'either', Mask> {
  const empty = () => ({ data: new Uint8Array(width * height), width, height });
  const masks = { red: empty(), blue: empty(), either: empty() };
  for (let pixel = 0; pixel < width * height; pixel++) {
    const color = inkColorOf(data[pixel * 3], data[pixel * 3 + 1], data[pixel * 3 + 2]);
    if (!color) continue;
    masks[color].data[pixel] = 255;
    masks.either.data[pixel] = 255;
  }
  return masks;
}

/**
 * A strong overlap is enough whatever the colours. A small find inside a large one overlaps too
 * little for that, so there the centres decide, but only within one colour.
 */
function isSameSeal(first: ScriptSeal, second: ScriptSeal): boolean {
  if (intersectionOverUnion(first, second) > 0.3) return true;
  return first.color === second.color && (holdsCentre(first, second) || holdsCentre(second, first));
}

/**
 * With longer sides of 100 and 60 the centres may be up to 112 apart. A piece of 49 beside one of
 * 100 is too small to be related.
 */
function areRelated(first: ScriptSeal, second: ScriptSeal): boolean {
  const sizes = [first, second].map(({ width, height }) => Math.max(width, height));
  const larger = Math.max(...sizes);
  const distance = Math.hypot(centreXOf(first) - centreXOf(second), centreYOf(first) - centreYOf(second));
  return first.color === second.color && Math.min(...sizes) >= 0.5 * larger && distance <= 1.12 * larger;
}

/** Two seals side by side are related too, but their union is too wide for one. */
function joined(group: ScriptSeal[]): ScriptSeal[] {
  const union = boundingBoxOfBoxes(group);
  const aspect = union.width / Math.max(1, union.height);
  // Two seals of 100 by 100 with centres 110 apart span 210 by 100, an aspect of 2.1, and stay
  // two.
  if (group.length < 2 || aspect < 0.55 || aspect > 1.8) return group;
  const best = group.reduce((first, other) => (other.confidence > first.confidence ? other : first));
  // The order matters: the box of the union replaces that of the surest fragment, which still
  // gives confidence, colour and method.
  return [{ ...best, ...union, shape: aspect >= 0.72 && aspect <= 1.38 ? 'circle' : 'ellipse' }];
}

/**
 * Relation is followed from member to member, so two far pieces share a group if others link them.
 * Each seal ends up in just one group.
 */
export function mergeSameSealFragments(seals: readonly ScriptSeal[]): ScriptSeal[] {
  const ungrouped = new Set(seals);
  const merged: ScriptSeal[] = [];
  // A set that is being looped over also visits what is added meanwhile and skips what is deleted.
  // Both loops count on this: the group grows while it is read, and grouped seals never start a
  // group of their own.
  for (const first of ungrouped) {
    const group = new Set([first]);
    for (const member of group) {
      ungrouped.delete(member);
      for (const other of ungrouped) if (areRelated(member, other)) group.add(other);
    }
    merged.push(...joined(seals.filter((seal) => group.has(seal))));
  }
  return merged;
}

/**
 * Images without seal ink leave before the vision library is loaded.
 */
export async function detectSeals(image: RgbImage): Promise<ScriptSeal[]> {
  if (!holdsSealInk(image)) return [];
  const operations = await loadMaskOperations();
  const tuning = readTuning();
  const masks = inkMasks(image);
  const segments: ScriptSeal[] = [];
  // An error here costs only the segments still to come; those already found and the circles are
  // used. An error in the circle search does reach the caller.
  try {
    for (const color of tuning.segmentsColours ? (['red', 'blue'] as const) : []) {
      segments.push(...findColourSegments(operations, masks[color], color, tuning));
    }
  } catch (error) {
    debugLog(`colour segmentation failed: ${messageOf(error)}`);
  }
  const circles = findRoundSeals(operations, image, masks.either, tuning);
  const seals = mergeSameSealFragments(suppressDuplicates([...circles, ...segments], isSameSeal));
  // Stamped ink breaks into thin strokes; print hangs together in one large piece.
  const isEmblem = (seal: ScriptSeal) =>
    operations
      .components(cropOf(masks[seal.color], seal))
      .some(({ area }) => area >= tuning.maxEmblemFill * areaOf(seal));
  // A limit of zero or less switches the emblem test off. At 0.18, one connected piece of 1800
  // pixels rejects a seal of 100 by 100.
  const kept = tuning.maxEmblemFill > 0 ? seals.filter((seal) => !isEmblem(seal)) : seals;
  debugLog(`${circles.length} circles, ${segments.length} segments, ${kept.length} seals`);
  return kept;
}
