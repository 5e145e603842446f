// The masked picture that a detection answers, before any review.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { resolveMaskStyle } from '#shared/geometry/mask-styles.ts';
import { PICTURE_LABEL_SCALE } from '#shared/geometry/pdf-mask-geometry.ts';
import { maskRegionsOf, withPseudonyms } from './image-masks.ts';
import { drawLabelledMasks } from './mask-drawing.ts';
import { paintOnPicture } from './picture-canvas.ts';

const BLACK = resolveMaskStyle('black');

/** Answers a PNG, and fails where it can't mask. */
export function renderMaskedImage(image: Uint8Array, matches: readonly PIIMatch[]): Promise<Uint8Array> {
  return paintOnPicture(image, (context) => {
    const masks = withPseudonyms(matches.map(maskRegionsOf), matches);
    drawLabelledMasks(context, masks, BLACK, PICTURE_LABEL_SCALE);
  });
}
