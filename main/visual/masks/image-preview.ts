// The masked picture that a detection answers, before any review.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { matchBoxes } from '#shared/geometry/mask-geometry.ts';
import { resolveMaskStyle } from '#shared/geometry/mask-styles.ts';
import { pseudonymOf } from './image-masks.ts';
import { drawPseudonymSplitAcrossBboxes, drawReviewMaskShape } from './mask-drawing.ts';
import { paintOnPicture } from './picture-canvas.ts';

const BLACK = resolveMaskStyle('black');

/** Answers a PNG, and fails where it can't mask. */
export function renderMaskedImage(image: Uint8Array, matches: readonly PIIMatch[]): Promise<Uint8Array> {
  return paintOnPicture(image, (context) => {
    for (const match of matches) {
      const boxes = matchBoxes(match);
      for (const box of boxes) drawReviewMaskShape(context, { ...box, shape: 'rect' }, BLACK);
      drawPseudonymSplitAcrossBboxes(context, pseudonymOf(match), boxes);
    }
  });
}
