// Text that runs across other text at an angle: watermarks, stamps, remarks.
const QUARTER = Math.PI / 2;
/** In radians. The lines of a photo taken at a slant differ by less. */
const SAME_SKEW = 0.2;
/** Of all characters: a smaller part doesn't tell how the page lies. */
const MIN_SHARE = 0.15;

/** How far a direction is from the nearest quarter turn, in radians. */
export function skewOf(direction: number): number {
  return direction - Math.round(direction / QUARTER) * QUARTER;
}

/**
 * Words that run across the lines, as a watermark does, must not come between two lines of a name that wraps. Text
 * whose direction isn't known is taken to be level.
 */
export function partCrossing<T extends { text: string }>(
  items: readonly T[],
  directionOf: (item: T) => number | undefined,
  sameSkew = SAME_SKEW,
): [level: T[], crossing: T[]] {
  const known = items.flatMap((item) => {
    const direction = directionOf(item);
    return direction === undefined ? [] : { item, skew: skewOf(direction), weight: item.text.length };
  });
  const isNear = (skew: number) => (other: { skew: number }) =>
    Math.abs(skewOf(other.skew - skew)) < sameSkew;
  if (known.length === 0 || known.every(isNear(known[0].skew))) return [[...items], []];
  const weightOf = (part: typeof known) => part.reduce((sum, { weight }) => sum + weight, 0);
  const least = MIN_SHARE * weightOf(known);
  const level = known
    .toSorted((a, b) => Math.abs(a.skew) - Math.abs(b.skew))
    .find(({ skew }) => weightOf(known.filter(isNear(skew))) >= least);
  const crossing = new Set(
    known.filter((other) => level && !isNear(level.skew)(other)).map(({ item }) => item),
  );
  return [items.filter((item) => !crossing.has(item)), [...crossing]];
}
