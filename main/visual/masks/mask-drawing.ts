// Masks and the pseudonyms on them, on a canvas.
import type { SKRSContext2D } from '@napi-rs/canvas';
import { addChineseFallbackFonts } from '#main/base/fallback-fonts.ts';
import { centreXOf, centreYOf } from '#shared/geometry/box-math.ts';
import type { PageBox, Rect, Size } from '#shared/geometry/boxes.ts';
import type { MaskStyle } from '#shared/geometry/mask-styles.ts';
import { labelFrameOf } from '#shared/geometry/pdf-mask-geometry.ts';
import { clamp } from '#shared/numbers.ts';

const FONTS = '"Microsoft YaHei", "SimHei", sans-serif';
const WHITE = '#ffffff';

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
export function drawCentredText(
  context: SKRSContext2D,
  text: string,
  rect: Rect,
  { font, colour, maxWidth }: { font: string; colour: string; maxWidth?: number },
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
export function drawAlongMask(context: SKRSContext2D, mask: Rect, draw: (line: Rect) => void): void {
  const frame = labelFrameOf(mask);
  const [x, y] = [centreXOf(mask), centreYOf(mask)];
  context.save();
  if (frame.isTurned) context.transform(0, 1, -1, 0, x + y, y - x);
  draw(frame);
  context.restore();
}

function drawPseudonymOnMask(context: SKRSContext2D, text: string, rect: Rect, colour = WHITE): void {
  if (!text) return;
  drawAlongMask(context, rect, (line) => {
    const size = clamp(Math.round(Math.min(0.7 * line.height, line.width / text.length)), 8, 32);
    drawCentredText(context, text, line, { font: `${size}px`, colour });
  });
}

export function drawPseudonymSplitAcrossBboxes(
  context: SKRSContext2D,
  text: string,
  rects: readonly Rect[],
  colour = WHITE,
): void {
  for (const [index, fragment] of shareOutText(text, rects).entries()) {
    drawPseudonymOnMask(context, fragment, rects[index], colour);
  }
}

/** By their widths, and one character at least for every box as long as the text lasts. */
export function shareOutText(text: string, rects: readonly { width: number }[]): string[] {
  const characters = [...text];
  const total = rects.reduce((sum, { width }) => sum + width, 0);
  if (!(total > 0)) return [];
  const shares = rects.map(({ width }) => (width / total) * characters.length);
  const counts = shares.map((share) => Math.max(1, Math.floor(share)));
  let missing = characters.length - counts.reduce((sum, count) => sum + count, 0);
  const byRemainder = [...counts.keys()].sort((a, b) => shares[b] - counts[b] - (shares[a] - counts[a]));
  for (const index of byRemainder.slice(0, Math.max(0, missing))) counts[index]++;
  while (missing < 0 && counts.some((count) => count > 1)) {
    for (let index = counts.length - 1; index >= 0 && missing < 0; index--) {
      if (counts[index] === 1) continue;
      counts[index]--;
      missing++;
    }
  }
  return counts.map((count) => characters.splice(0, count).join(''));
}
