/*
 * Holds the limits of the seal search, each with a default that an environment variable can
 * override, and the search's debug output on request.
 */
import { environment, type Variable } from '#platform/environment.ts';

/**
 * Blank text and whatever is no finite number give the fallback. A set "0" is kept, which is how
 * some tests are switched off.
 */
function setting<Fallback>(name: Variable, fallback: Fallback): number | Fallback {
  const text = environment[name]?.trim();
  return text && Number.isFinite(Number(text)) ? Number(text) : fallback;
}

export type Tuning = ReturnType<typeof readTuning>;

/**
 * Reads the environment anew on each call, so one search should pass its result along.
 */
export function readTuning() {
  return {
    minColorRatio: setting('SEAL_MIN_COLOR_RATIO', 0.018),
    minSectors: setting('SEAL_MIN_SECTORS', 5),
    segmentsColours: setting('SEAL_COLOR_SEG', 1) !== 0,
    minSegmentShare: setting('SEAL_SEG_MIN_AREA_RATIO', 0.0012),
    maxVotingSide: Math.max(480, setting('SEAL_HOUGH_MAX_SHORT_SIDE', 800)),
    minRadiusShare: setting('SEAL_MIN_R_RATIO', 0.035),
    votes: setting('SEAL_HOUGH_VOTE_THRESHOLD', 20),
    minRedDensity: setting('SEAL_MIN_RING_DENSITY_RED', 0.055),
    /** Unless set, it depends on how much blue there is. */
    minBlueDensity: setting('SEAL_MIN_RING_DENSITY_BLUE', undefined),
    minBigDensity: setting('SEAL_BIG_CIRCLE_MIN_RING_DENSITY', 0.15),
    maxBigGapDegrees: setting('SEAL_BIG_CIRCLE_MAX_RING_GAP_DEG', 50),
    maxEmblemFill: setting('SEAL_EMBLEM_FILL_MAX', 0.18),
  };
}

/**
 * Goes to stderr, so that stdout stays free for results.
 */
export function debugLog(message: string): void {
  const { SEAL_DEBUG } = environment;
  if (SEAL_DEBUG && SEAL_DEBUG !== '0') process.stderr.write(`[SealDetector] ${message}\n`);
}
