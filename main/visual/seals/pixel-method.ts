// The last resort: one patch of red or blue in the lower part of a page, where a seal usually stands.
import type { PixelRect, Size } from '#shared/geometry/boxes.ts';
import { isLooseInk, type RgbImage } from '../pixels.ts';

/**
 * Counts sampled points, not pixels: from 4000 pixels a side on, the steps are wider than one.
 */
const MIN_INK_SAMPLES = 180;
const MAX_HEIGHT_SHARE = 0.22;

type InkTest = (x: number, y: number) => boolean;
/** Both ends belong to it. */
type Span = [first: number, last: number];

/**
 * Starts at the first place and may stop short of the last: 0 to 10 in steps of 3 gives 0, 3, 6,
 * 9.
 */
function samplesOf([first, last]: Span, step: number): number[] {
  return Array.from({ length: Math.floor((last - first) / step) + 1 }, (_, index) => first + index * step);
}

const stepFor = (length: number, samples: number) => Math.max(1, Math.floor(length / samples));

/**
 * One rectangle around all ink from 65 % of the height down, so two marks far apart make one box
 * that is usually too large to pass. The bounds start inside out, and the first inked point sets
 * all four.
 */
function inkBounds(isInk: InkTest, { width, height }: Size): { across: Span; down: Span } | undefined {
  let [left, right, top, bottom, count] = [width, -1, height, -1, 0];
  const [stepX, stepY] = [stepFor(width, 2000), stepFor(height, 2000)];
  for (let y = Math.floor(0.65 * height); y < height; y += stepY) {
    for (let x = 0; x < width; x += stepX) {
      if (!isInk(x, y)) continue;
      count++;
      left = Math.min(left, x);
      right = Math.max(right, x);
      top = Math.min(top, y);
      bottom = y;
    }
  }
  if (count < MIN_INK_SAMPLES || right <= left || bottom <= top) return undefined;
  const area = (right - left + 1) * (bottom - top + 1);
  // On a page of 620 × 877 the area must be 4000 to 65,248 pixels and the height at most 192.
  const isSealSized =
    area >= Math.max(Math.floor(0.0015 * width * height), 4000) &&
    area <= 0.12 * width * height &&
    bottom - top + 1 <= MAX_HEIGHT_SHARE * height;
  return isSealSized ? { across: [left, right], down: [top, bottom] } : undefined;
}

/** Without the lines at both ends that hold only stray specks. */
function tightened(span: Span, crossing: Span, isInk: (along: number, across: number) => boolean): Span {
  const [lines, samples] = [span, crossing].map((each) =>
    samplesOf(each, stepFor(each[1] - each[0] + 1, 600)),
  );
  // With 125 samples a line needs 7 inked ones to count.
  const least = Math.max(2, Math.floor(0.06 * samples.length));
  const occupied = lines.filter((line) => samples.filter((sample) => isInk(line, sample)).length >= least);
  // Only the outermost occupied lines matter, so gaps inside a seal do no harm. If no line has
  // enough ink, the span stays as it was.
  return [occupied[0] ?? span[0], occupied.at(-1) ?? span[1]];
}

export function findSealPatch(image: RgbImage, page: Size): PixelRect | undefined {
  const { data } = image;
  const isInk: InkTest = (x, y) => {
    const at = (y * image.width + x) * 3;
    return isLooseInk(data[at], data[at + 1], data[at + 2]);
  };
  const bounds = inkBounds(isInk, image);
  if (!bounds) return undefined;
  const [x0, x1] = tightened(bounds.across, bounds.down, isInk);
  // For rows the place along the span is y, so the arguments change places.
  const [y0, y1] = tightened(bounds.down, bounds.across, (y, x) => isInk(x, y));
  const pad = Math.max(12, Math.round(0.007 * Math.max(page.width, page.height)));
  const left = Math.max(0, x0 - pad);
  const top = Math.max(0, y0 - pad);
  const width = Math.min(page.width - left, x1 - x0 + 1 + 2 * pad);
  const height = Math.min(page.height - top, y1 - y0 + 1 + 2 * pad);
  const aspect = width / Math.max(1, height);
  // Checked again because the padding has made the box higher: 125 pixels become 149 with 12 on
  // each side.
  const isSealShaped = height <= MAX_HEIGHT_SHARE * image.height && aspect >= 0.55 && aspect <= 1.7;
  return isSealShaped && top >= 0.45 * image.height ? { left, top, width, height } : undefined;
}
