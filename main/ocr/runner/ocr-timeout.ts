const MIN_MS = 120_000;
const PIXELS_PER_SECOND = 35_000;
const MS_PER_SLICE = 90_000;
const SLICED_ABOVE = 4000;
const SLICE_ADVANCE = 2920;

/** The time limit for a prepared image of this size. */
export function computeOcrTimeoutMs(width: number, height: number, capMs = 600_000): number {
  const w = Math.max(1, Math.floor(width) || 1);
  const h = Math.max(1, Math.floor(height) || 1);
  const slices = h > SLICED_ABOVE ? Math.ceil(h / SLICE_ADVANCE) : 1;
  const byArea = 1000 * Math.ceil((w * h) / PIXELS_PER_SECOND);
  return Math.min(capMs, Math.max(MIN_MS, byArea, MS_PER_SLICE * slices));
}
