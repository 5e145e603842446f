// Masks and the pseudonyms on them, on a canvas.
import type { SKRSContext2D } from '@napi-rs/canvas';
import { addChineseFallbackFonts } from '#main/base/fallback-fonts.ts';
import { centreXOf, centreYOf } from '#shared/geometry/box-math.ts';
import type { PageBox, Rect, Size } from '#shared/geometry/boxes.ts';
import type { MaskStyle } from '#shared/geometry/mask-styles.ts';
import {
  type BoxLabel,
  labelFrameOf,
  maskLabelOf,
  TEXT_WIDTH_SHARE,
  withOneLabelEach,
} from '#shared/geometry/pdf-mask-geometry.ts';

const FONTS = '"Microsoft YaHei", "SimHei", sans-serif';

/** The label is empty unless the match leaves as a pseudonym. */
export type LabelledMask = PageBox & BoxLabel;

/** Is shown the boxes that are painted on a page, and answers what has to be painted too. Both are measured by `size`. */
export type FindOpenPlaces = (pageNumber: number, size: Size, painted: readonly PageBox[]) => Rect[];

export function drawReviewMaskShape(
  context: SKRSContext2D,
  box: PageBox,
  { fill, outline }: MaskStyle,
): void {
  const { x, y, width, height } = box;
  context.save();
  context.fillStyle = fill;
  context.beginPath();
  if (box.shape === 'circle') {
    context.ellipse(centreXOf(box), centreYOf(box), width / 2, height / 2, 0, 0, 2 * Math.PI);
    context.fill();
  } else {
    // Whole pixels: one that is only partly covered would still tell of the stroke below it.
    const [left, top] = [Math.floor(x), Math.floor(y)];
    context.fillRect(left, top, Math.ceil(x + width) - left, Math.ceil(y + height) - top);
    const line = outline?.width ?? 0;
    context.rect(x + line / 2, y + line / 2, Math.max(0, width - line), Math.max(0, height - line));
  }
  if (outline) {
    context.strokeStyle = outline.colour;
    context.lineWidth = outline.width;
    context.stroke();
  }
  context.restore();
}

/** `font` is what stands before the families: "700 12px". A text wider than `maxWidth` is squeezed. */
function drawCentredText(
  context: SKRSContext2D,
  text: string,
  rect: Rect,
  { font, colour, maxWidth }: { font: string; colour: string; maxWidth: number },
): void {
  addChineseFallbackFonts(context).save();
  context.font = `${font} ${FONTS}`;
  context.fillStyle = colour;
  context.textAlign = 'center';
  context.textBaseline = 'middle';
  context.fillText(text, centreXOf(rect), centreYOf(rect), maxWidth);
  context.restore();
}

/** `draw` gets the mask as a level line, also where it runs down the page. */
function drawAlongMask(context: SKRSContext2D, mask: Rect, draw: (line: Rect) => void): void {
  const frame = labelFrameOf(mask);
  const [x, y] = [centreXOf(mask), centreYOf(mask)];
  context.save();
  if (frame.isTurned) context.transform(0, 1, -1, 0, x + y, y - x);
  draw(frame);
  context.restore();
}

/** `scale`: how many pixels a point has. */
export function drawLabelledMasks(
  context: SKRSContext2D,
  masks: readonly LabelledMask[],
  style: MaskStyle,
  scale: number,
): void {
  for (const mask of masks) drawReviewMaskShape(context, mask, style);
  // After all masks, so that none covers the pseudonym of its neighbour.
  for (const mask of withOneLabelEach(masks)) drawMaskLabel(context, mask, style, scale);
}

export function drawMaskLabel(
  context: SKRSContext2D,
  mask: LabelledMask,
  style: MaskStyle,
  scale: number,
): void {
  drawAlongMask(context, mask, (line) => {
    const label = maskLabelOf(line, mask, scale);
    if (!label) return;
    const maxWidth = TEXT_WIDTH_SHARE * line.width;
    drawCentredText(context, label.text, line, {
      font: `700 ${label.size}px`,
      colour: style.text,
      maxWidth,
    });
  });
}
