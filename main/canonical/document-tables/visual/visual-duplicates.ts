import { boxesOfMatch, pageNumberOfMatch } from '#main/canonical/match-place.ts';
import { spansOverlap } from '#main/engine/text/span-index.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { intersectionArea } from '#shared/geometry/box-math.ts';

/** Of several findings of one entity at one place the most confident stays, where the first one stood. */
export function dedupeVisualTableMatches(matches: readonly PIIMatch[]): PIIMatch[] {
  const kept: PIIMatch[] = [];
  const places = new Map<string, number[]>();
  for (const match of matches) {
    const text = match.original
      .normalize('NFKC')
      .replace(/[\s,，]/g, '')
      .toLowerCase();
    const key = `${pageNumberOfMatch(match)}:${match.type}:${text}`;
    const known = places.get(key) ?? [];
    const same = known.find((index) => standAtOnePlace(kept[index], match));
    if (same === undefined) {
      places.set(key, [...known, kept.push(match) - 1]);
    } else if (match.confidence > kept[same].confidence) {
      kept[same] = match;
    }
  }
  return kept;
}

function standAtOnePlace(first: PIIMatch, second: PIIMatch): boolean {
  const [boxes, others] = [boxesOfMatch(first), boxesOfMatch(second)];
  if (boxes.length > 0 && others.length > 0) {
    return boxes.some((box) => others.some((other) => intersectionArea(box, other) > 0));
  }
  return (
    first.position.start > 0 && second.position.start > 0 && spansOverlap(first.position, second.position)
  );
}
