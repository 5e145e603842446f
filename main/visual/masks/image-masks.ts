// The masks of a reviewed picture. Boxes are in pixels of the upright picture.
import type { SKRSContext2D } from '@napi-rs/canvas';
import { taskMetrics } from '#main/engine/diagnostic-counters.ts';
import { isAbortError, TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { attachExportErrorCode } from '#shared/export-gate/error-codes.ts';
import { bottomOf, clipRect, isValidRect, rightOf } from '#shared/geometry/box-math.ts';
import type { PageBox, Rect, Size } from '#shared/geometry/boxes.ts';
import { joinBoxesByLine } from '#shared/geometry/joined-boxes.ts';
import { maskShapeOf, matchBoxes } from '#shared/geometry/mask-geometry.ts';
import { resolveMaskStyle } from '#shared/geometry/mask-styles.ts';
import { labelsOnBoxes, PICTURE_LABEL_SCALE, pseudonymsIn } from '#shared/geometry/pdf-mask-geometry.ts';
import { shortPseudonymsOf } from '#shared/geometry/short-pseudonyms.ts';
import { normalizeMaskRect, resolveUniformMaskHeight } from '#shared/geometry/uniform-height.ts';
import {
  drawLabelledMasks,
  drawReviewMaskShape,
  type FindOpenPlaces,
  type LabelledMask,
} from './mask-drawing.ts';
import { type PictureSource, paintOnPicture } from './picture-canvas.ts';

export interface ImageMaskRegion extends PageBox {
  /** Of its match; only counted. */
  type?: string;
}

/**
 * `findOpen` is shown the painted boxes and answers further places to cover.
 * `emptyIntersectionContext` only goes along with the count of regions that miss the picture.
 */
export interface ImageMaskOptions {
  maskStyle?: string;
  cancelSignal?: AbortSignal;
  emptyIntersectionContext?: { route?: string; session?: string };
  findOpen?: FindOpenPlaces;
}

/** One for each line that the match stands on. */
export function maskRegionsOf(match: PIIMatch): ImageMaskRegion[] {
  const regions = matchBoxes(match).map((box): ImageMaskRegion => {
    const { x, y, width, height } = box;
    return {
      x,
      y,
      width,
      height,
      shape: maskShapeOf(box, { shape: match.meta.bbox?.shape }),
      type: match.type,
    };
  });
  // Boxes on the same line become one, so the gap between two parts of a match is covered too.
  return joinBoxesByLine(regions);
}

/** `regions` has the boxes of each match. */
export function withPseudonyms(
  regions: readonly (readonly PageBox[])[],
  matches: readonly PIIMatch[],
): LabelledMask[] {
  // Worked out once from the pseudonyms of all matches together, not for each match by itself.
  const shortForms = shortPseudonymsOf(pseudonymsIn(matches));
  return regions.flatMap((boxes, at) => {
    // The two lists are paired by position, so `regions` must keep the order and the length of
    // `matches`.
    const { masked, meta } = matches[at];
    // A match that doesn't leave as a pseudonym gets an empty text, so its masks stay blank.
    const labels = labelsOnBoxes(meta?.pseudonym === true ? (masked ?? '') : '', boxes, shortForms);
    return boxes.map((box, index) => ({ ...box, ...labels[index] }));
  });
}

/** Answers a PNG. */
export function applyMasksToImage(
  image: PictureSource,
  regions: readonly ImageMaskRegion[],
  options: ImageMaskOptions = {},
): Promise<Uint8Array> {
  const style = resolveMaskStyle(options.maskStyle);
  // Taken from all regions before painting, since the height of one mask depends on the others.
  const uniformHeight = resolveUniformMaskHeight(regions);
  return render(image, options, (context, size) => {
    const painted: PageBox[] = [];
    for (const region of regions) {
      // Masks before this one are already on the canvas, but the error makes the whole call fail,
      // so no half-masked picture gets out.
      if (!isValidRect(region as unknown)) throw new Error('待脱敏区域缺少有效图片坐标');
      // On a picture 200 wide, a box from -20 with a width of 50 becomes one from 0 with a width
      // of 30.
      const clipped = clipRect(region, size.width, size.height);
      if (clipped.width > 0 && clipped.height > 0) {
        // An ellipse in the clipped rectangle would be another, and leave open what the user's covers.
        const box = normalizeMaskRect(region.shape === 'circle' ? region : clipped, uniformHeight);
        drawReviewMaskShape(context, box, style);
        painted.push(box);
      } else {
        // A region wholly outside is counted and passed over, whereas
        // applyMasksToImageWithPseudonyms fails on one.
        const side = sideOutside(region, size);
        taskMetrics.recordImageMaskEmptyIntersection(
          region.type ?? '',
          side,
          options.emptyIntersectionContext,
        );
      }
    }
    // Comes last because it needs the boxes as they were really painted, evened out. A picture
    // counts as page 1.
    for (const box of options.findOpen?.(1, size, painted) ?? []) drawReviewMaskShape(context, box, style);
  });
}

/** Answers a PNG. */
export function applyMasksToImageWithPseudonyms(
  image: PictureSource,
  matches: readonly PIIMatch[],
  options: ImageMaskOptions = {},
): Promise<Uint8Array> {
  const style = resolveMaskStyle(options.maskStyle);
  const regions = matches.map(maskRegionsOf);
  const uniformHeight = resolveUniformMaskHeight(regions.flat());
  return render(image, options, (context, { width, height }) => {
    // The box must be valid in itself, and what is left of it within the picture must be too.
    const isOnPicture = (box: Rect) => isValidRect(box) && isValidRect(clipRect(box, width, height));
    const masks = regions.map((boxes) => {
      // A match without boxes fails as well: otherwise it would stay legible without anyone being
      // told. The check is done for all matches before the first mask is drawn.
      if (boxes.length === 0 || !boxes.every(isOnPicture)) throw new Error('待脱敏实体缺少有效图片坐标');
      return boxes.map((box) => normalizeMaskRect(box, uniformHeight));
    });
    // Labels are laid out on the evened boxes, which are the ones that get painted.
    const labelled = withPseudonyms(masks, matches);
    const open = options.findOpen?.(1, { width, height }, masks.flat()) ?? [];
    // Places found in addition belong to no match and carry no text.
    const all = [...labelled, ...open.map((box) => ({ ...box, label: '' }))];
    drawLabelledMasks(context, all, style, PICTURE_LABEL_SCALE);
  });
}

/**
 * Both ways of masking run through here, so cancelling and error codes work alike. `paint` is
 * synchronous and can't be interrupted, hence the checks around it: before the picture is opened,
 * once it is on the canvas, and after the PNG is written.
 */
async function render(
  image: PictureSource,
  { cancelSignal }: ImageMaskOptions,
  paint: (context: SKRSContext2D, size: Size) => void,
): Promise<Uint8Array> {
  const check = () => throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
  try {
    check();
    const png = await paintOnPicture(image, (context, size) => {
      check();
      paint(context, size);
    });
    check();
    return png;
  } catch (error) {
    // Cancelling passes unchanged, so that a caller can tell it from a failure. Other errors get
    // the export code, including those thrown by `paint`.
    throw isAbortError(error) ? error : attachExportErrorCode(error, 'IMAGE_RENDER_FAILED', 'render');
  }
}

/**
 * Meant for a region that has no area on the picture. Touching an edge counts as outside: x = 200
 * on a picture 200 wide is 'right'. Beyond a corner, outside in both directions, it is 'full',
 * which has to be asked first, as the later cases look at one direction only.
 */
function sideOutside(region: Rect, { width, height }: Size): string {
  const [isLeft, isAbove] = [rightOf(region) <= 0, bottomOf(region) <= 0];
  const [isRight, isBelow] = [region.x >= width, region.y >= height];
  if ((isLeft || isRight) && (isAbove || isBelow)) return 'full';
  if (isLeft || isAbove) return 'neg';
  if (isRight) return 'right';
  return isBelow ? 'bottom' : 'other';
}
