// Round seals: circles in the red and blue of a page whose rings really carry ink.
import { isLooseBlue, isLooseInk, isLooseRed, type RgbImage, shareOfPixels } from '#main/visual/pixels.ts';
import type { ScriptSeal } from '#main/visual/seals/seal-script.ts';
import { clipRect } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { Circle, Mask, MaskOperations } from './masks.ts';
import type { Tuning } from './tuning.ts';

/**
 * Gives 120 angles, and with five radii up to 600 samples a ring.
 */
const STEP_DEGREES = 3;
const SECTOR_DEGREES = 45;
/**
 * Multiples of the found radius, on both sides of it, so that a circle fitted slightly too large
 * or small still meets the rim.
 */
const RING_RADII = [0.88, 0.92, 0.96, 1, 1.04];
const OUTER_RADII = [1.15, 1.2, 1.25, 1.3, 1.35];
/** A rim that is inked nearly all the way round is a seal's, whatever stands beside it. */
const WHOLE_RIM = 0.85;
/**
 * Relative to the ring's own density: a ring of 0.4 may have up to 0.1 outside it.
 */
const MAX_OUTER_SHARE = 0.25;

function squareAround({ x, y }: Circle, half: number): Rect {
  return { x: x - half, y: y - half, width: 2 * half, height: 2 * half };
}

/**
 * An angle counts as inked once any of its radii meets ink. Points beyond the image are no
 * samples, so a seal cut by the page's edge keeps its density but loses angles.
 */
function measureRing({ data, width, height }: RgbImage, circle: Circle, radii = RING_RADII) {
  const inkedAngles: number[] = [];
  let [samples, inked] = [0, 0];
  for (let degrees = 0; degrees < 360; degrees += STEP_DEGREES) {
    const angle = (degrees * Math.PI) / 180;
    const before = inked;
    for (const ratio of radii) {
      const x = Math.trunc(circle.x + circle.radius * ratio * Math.cos(angle));
      const y = Math.trunc(circle.y + circle.radius * ratio * Math.sin(angle));
      if (x < 0 || y < 0 || x >= width || y >= height) continue;
      samples++;
      const at = (y * width + x) * 3;
      if (isLooseInk(data[at], data[at + 1], data[at + 2])) inked++;
    }
    if (inked > before) inkedAngles.push(degrees);
  }
  // The last angle is followed by the first one a full turn later. Ink at 0, 3 and 90 degrees
  // leaves gaps of 0, 84 and 267.
  const gaps = inkedAngles.map(
    (degrees, index) => (inkedAngles[index + 1] ?? inkedAngles[0] + 360) - degrees - STEP_DEGREES,
  );
  return {
    density: inked / Math.max(1, samples),
    inkedShare: (inkedAngles.length * STEP_DEGREES) / 360,
    sectors: new Set(inkedAngles.map((degrees) => Math.floor(degrees / SECTOR_DEGREES))).size,
    widestGap: gaps.length > 0 ? Math.max(...gaps) : 360,
  };
}

/**
 * Gives undefined as soon as one test fails. The ring is measured first, then the colours in the
 * square around the circle, then its middle.
 */
function sealOfCircle(image: RgbImage, circle: Circle, tuning: Tuning): ScriptSeal | undefined {
  const { radius } = circle;
  const ring = measureRing(image, circle);
  if (ring.sectors < tuning.minSectors) return undefined;
  // A seal's ink ends at its rim. That of a red letterhead goes on beyond any circle that is laid through it.
  const goesOn = measureRing(image, circle, OUTER_RADII).density > MAX_OUTER_SHARE * ring.density;
  if (goesOn && ring.inkedShare < WHOLE_RIM) return undefined;
  const isBig = radius > 0.12 * Math.min(image.width, image.height);
  // Zero or less switches the test for gaps off.
  const isBroken = tuning.maxBigGapDegrees > 0 && ring.widestGap > tuning.maxBigGapDegrees;
  if (isBig && (ring.density < tuning.minBigDensity || isBroken)) return undefined;

  const sharesIn = (half: number) =>
    [isLooseRed, isLooseBlue].map((test) => shareOfPixels(image, squareAround(circle, half), test));
  const [red, blue] = sharesIn(radius);
  // `??` lets a set value of 0 stand. Without one, a square with at least a tenth of blue needs a
  // density of 0.22, a paler one 0.3. On a tie the seal is red.
  const minDensity =
    blue > red ? (tuning.minBlueDensity ?? (blue >= 0.1 ? 0.22 : 0.3)) : tuning.minRedDensity;
  if (Math.max(red, blue) < tuning.minColorRatio || ring.density < minDensity) return undefined;
  // The square of half the radius: nearly half full there means a disc or a picture, not a ring.
  const isSolid = Math.max(...sharesIn(Math.floor(radius / 2))) >= 0.45;
  if (isSolid) return undefined;

  const pad = Math.max(8, Math.floor(0.08 * radius));
  // A colour share of 0.2 and all 8 sectors give 0.7 + 0.1 + 0.08 = 0.88, just under the cap.
  return {
    ...clipRect(squareAround(circle, radius + pad), image.width, image.height),
    confidence: Math.round(100 * Math.min(0.9, 0.7 + 0.5 * Math.max(red, blue) + 0.01 * ring.sectors)) / 100,
    color: blue > red ? 'blue' : 'red',
    shape: 'circle',
    method: 'hough',
  };
}

/** Only `ink` votes, and on a small copy: black print and photographs would keep the search busy for minutes. */
export function findRoundSeals(
  operations: MaskOperations,
  image: RgbImage,
  ink: Mask,
  tuning: Tuning,
): ScriptSeal[] {
  const short = Math.min(image.width, image.height);
  const votingSide = Math.min(short, tuning.maxVotingSide);
  // At most 1, so small images are not enlarged. A short side of 2400 votes at 800, with radii
  // from 28 to 176 by default.
  const scale = votingSide / short;
  const minRadius = Math.floor(votingSide * tuning.minRadiusShare);
  const maxRadius = Math.floor(0.22 * votingSide);
  // By default an image with a short side under 286 pixels is not searched, as 0.035 of 285 rounds
  // down to 9.
  if (minRadius < 10 || minRadius >= maxRadius) return [];
  const size = { width: Math.round(image.width * scale), height: Math.round(image.height * scale) };
  // Votes are in pixels of the small copy: at a scale of a third, 50.4 becomes 50 and then 150.
  const atFullSize = (value: number) => Math.round(Math.round(value) / scale);
  return operations.circles(ink, size, { minRadius, maxRadius, votes: tuning.votes }).flatMap((found) => {
    const circle = { x: atFullSize(found.x), y: atFullSize(found.y), radius: atFullSize(found.radius) };
    return sealOfCircle(image, circle, tuning) ?? [];
  });
}
