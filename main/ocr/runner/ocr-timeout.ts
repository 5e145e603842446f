// How long text recognition may take for one image.

/** For one that is small, or of a size that nobody knows. */
export const LEAST_OCR_MS = 120_000;
const MOST_OCR_MS = 600_000;
/** A Word file may have hundreds of pictures. */
export const MOST_OCR_MS_IN_WORD = 300_000;
/** Where the caller sets no limit and another engine or process reads the image after this one. */
export const FIRST_TRY_OCR_MS = 60_000;

const PIXELS_PER_SECOND = 35_000;
const MS_PER_SLICE = 90_000;
const SLICED_ABOVE = 4000;
const SLICE_ADVANCE = 2920;

/** The time limit for a prepared image of this size. */
export function computeOcrTimeoutMs(width: number, height: number, capMs = MOST_OCR_MS): number {
  const w = Math.max(1, Math.floor(width) || 1);
  const h = Math.max(1, Math.floor(height) || 1);
  const slices = h > SLICED_ABOVE ? Math.ceil(h / SLICE_ADVANCE) : 1;
  const byArea = 1000 * Math.ceil((w * h) / PIXELS_PER_SECOND);
  return Math.min(capMs, Math.max(LEAST_OCR_MS, byArea, MS_PER_SLICE * slices));
}
