// The masked picture that a detection answers, before any review.
import type { Image, SKRSContext2D } from '@napi-rs/canvas';
import { getCanvasModule } from '#main/base/pictures/native-canvas.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { bottomOf, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import { resolveMaskStyle } from '#shared/geometry/mask-styles.ts';
import { PICTURE_LABEL_SCALE } from '#shared/geometry/pdf-mask-geometry.ts';
import { maskRegionsOf, withPseudonyms } from './image-masks.ts';
import { drawLabelledMasks } from './mask-drawing.ts';
import { openPicture, type PictureSource, paintOnPicture } from './picture-canvas.ts';

const BLACK = resolveMaskStyle('black');
const BLUR_SIGMA = 18;
const MOSAIC_BLOCK = 8;

/** The application blackens. The others are for callers outside it, and leave large letters legible. */
export type PreviewStyle = 'blackout' | 'blur' | 'mosaic';

/** Answers a PNG, and fails where it can't mask. */
export async function renderMaskedImage(
  image: PictureSource,
  matches: readonly PIIMatch[],
  style: PreviewStyle = 'blackout',
): Promise<Uint8Array> {
  // Where there is no such copy, black hides the boxes too.
  const copy = style === 'blackout' ? undefined : await coarseCopyOf(image, style).catch(() => undefined);
  return paintOnPicture(image, (context, size) => {
    const regions = matches.map(maskRegionsOf);
    if (copy) for (const region of regions.flat()) showCopy(context, region, copy, size);
    else drawLabelledMasks(context, withPseudonyms(regions, matches), BLACK, PICTURE_LABEL_SCALE);
  });
}

/** Of the whole picture, since single blocks take long to read from a large canvas. */
async function coarseCopyOf(source: PictureSource, style: 'blur' | 'mosaic'): Promise<Image> {
  const { image, width, height } = await openPicture(source);
  const blocks = { width: Math.ceil(width / MOSAIC_BLOCK), height: Math.ceil(height / MOSAIC_BLOCK) };
  const copy =
    style === 'blur' ? image.blur(BLUR_SIGMA) : image.resize({ ...blocks, fit: 'fill', kernel: 'linear' });
  return getCanvasModule().loadImage(await copy.png().toBuffer());
}

function showCopy(context: SKRSContext2D, box: Rect, copy: Image, size: Size): void {
  const [x, y] = [Math.floor(box.x), Math.floor(box.y)];
  const [width, height] = [Math.ceil(rightOf(box)) - x, Math.ceil(bottomOf(box)) - y];
  const [scaleX, scaleY] = [copy.width / size.width, copy.height / size.height];
  context.save();
  context.imageSmoothingEnabled = false;
  context.drawImage(
    copy,
    ...([x * scaleX, y * scaleY, width * scaleX, height * scaleY] as const),
    ...([x, y, width, height] as const),
  );
  context.restore();
}
