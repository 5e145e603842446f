import { boundingBoxOfBoxes } from '#shared/geometry/box-math.ts';
import type { LocatedText, TextPlace } from '../surface-contract.ts';

/** The place whose top is nearest to the hint; without a hint, and of equals, the first. */
export function nearestPlace(
  places: readonly TextPlace[],
  yHint: number | null | undefined,
  source: LocatedText['source'],
): LocatedText | null {
  const distanceOf = ({ boxes }: TextPlace) => Math.abs(boxes[0].y - (yHint ?? boxes[0].y));
  const [place] = places.toSorted((a, b) => distanceOf(a) - distanceOf(b));
  if (!place) return null;
  return { ...place, source, union: { ...boundingBoxOfBoxes(place.boxes), pageNumber: place.pageNumber } };
}
