// The masked picture that a detection answers, before any review.
import type { Image, SKRSContext2D } from '@napi-rs/canvas';
import { getCanvasModule } from '#main/base/native-canvas.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { bottomOf, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { matchBoxes } from '#shared/geometry/mask-geometry.ts';
import { resolveMaskStyle } from '#shared/geometry/mask-styles.ts';
import { pseudonymOf } from './image-masks.ts';
import { drawPseudonymSplitAcrossBboxes, drawReviewMaskShape } from './mask-drawing.ts';
import { openPicture, paintOnPicture } from './picture-canvas.ts';

const BLUR_SIGMA = 18;
const MOSAIC_BLOCK = 8;

export type PreviewStyle = 'blackout' | 'blur' | 'mosaic';

/** Answers a PNG, and fails where it can't mask. */
export async function renderMaskedImage(
  image: Uint8Array,
  matches: readonly PIIMatch[],
  style: PreviewStyle = 'blackout',
): Promise<Uint8Array> {
  const blurred = style === 'blur' ? await blurredCopyOf(image).catch(() => undefined) : undefined;
  return paintOnPicture(image, (context) => {
    for (const match of matches) {
      const boxes = matchBoxes(match);
      for (const box of boxes) {
        if (style === 'mosaic') drawMosaic(context, box);
        else if (style === 'blur') drawBlurred(context, box, blurred);
        else drawReviewMaskShape(context, { ...box, shape: 'rect' }, resolveMaskStyle('black'));
      }
      if (style === 'blackout') drawPseudonymSplitAcrossBboxes(context, pseudonymOf(match), boxes);
    }
  });
}

async function blurredCopyOf(bytes: Uint8Array): Promise<Image> {
  const { image } = await openPicture(bytes);
  return getCanvasModule().loadImage(await image.blur(BLUR_SIGMA).png().toBuffer());
}

function drawBlurred(
  context: SKRSContext2D,
  { x, y, width, height }: Rect,
  blurred: Image | undefined,
): void {
  context.fillStyle = 'rgba(0, 0, 0, 0.95)';
  if (blurred) context.drawImage(blurred, x, y, width, height, x, y, width, height);
  else context.fillRect(x, y, width, height);
}

function drawMosaic(context: SKRSContext2D, box: Rect): void {
  const sizeUpTo = (from: number, end: number) => Math.ceil(Math.min(MOSAIC_BLOCK, end - from));
  for (let y = Math.floor(box.y); y < bottomOf(box); y += MOSAIC_BLOCK) {
    for (let x = Math.floor(box.x); x < rightOf(box); x += MOSAIC_BLOCK) {
      const { data } = context.getImageData(x, y, sizeUpTo(x, rightOf(box)), sizeUpTo(y, bottomOf(box)));
      const sums = [0, 0, 0, 0];
      for (let at = 0; at < data.length; at++) sums[at % 4] += data[at];
      const [red, green, blue] = sums.map((sum) => Math.floor(sum / (data.length / 4)));
      context.fillStyle = `rgb(${red}, ${green}, ${blue})`;
      context.fillRect(x, y, MOSAIC_BLOCK, MOSAIC_BLOCK);
    }
  }
}
