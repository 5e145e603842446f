// Which of several equal places is meant: the one with the right neighbours, else the one whose turn it is.
import type { ReviewedOperation } from '../review/reviewed-operations.ts';
import { compactCompareText } from '../text-forms.ts';
import type { Resolution, ResolutionContext } from './resolution-context.ts';
import type { TextPlace, UnitSearch } from './unit-search.ts';

const CONTEXT_LENGTH = 24;

/** Nothing when the text doesn't stand in these units. */
export function chooseProjectedOccurrence(
  search: UnitSearch,
  operation: ReviewedOperation,
  { rankOf, isConservative }: Pick<ResolutionContext, 'rankOf' | 'isConservative'>,
): Resolution | undefined {
  const places = search.placesOf(compactCompareText(operation.original));
  if (places.length === 0) return undefined;
  // In conservative mode every place is masked, and marked as over-redacted if there are several.
  // Otherwise the neighbours decide before the rank does.
  const chosen =
    isConservative || places.length === 1
      ? places
      : [placeByContext(search, places, operation) ?? placeByRank(places, rankOf(operation))];
  const overRedacted = places.length > 1 && isConservative;
  const occurrences = chosen.flatMap((place) =>
    place?.anchors.length ? [{ operation, anchors: place.anchors, overRedacted }] : [],
  );
  // The text does stand here, but no place could be picked or the picked one has no anchors. A
  // reason is given instead of undefined, which would mean that the text was not found.
  return occurrences.length > 0 ? { occurrences } : { reason: 'multiple-canonical-occurrences' };
}

function placeByContext(
  { foldedText }: UnitSearch,
  places: readonly TextPlace[],
  { contextBefore = '', contextAfter = '' }: ReviewedOperation,
): TextPlace | undefined {
  const before = compactCompareText(contextBefore).slice(-CONTEXT_LENGTH);
  const after = compactCompareText(contextAfter).slice(0, CONTEXT_LENGTH);
  let best: TextPlace | undefined;
  let bestScore = 0;
  let isShared = false;
  for (const place of places) {
    // Each side counts in full or not at all. An empty context matches everywhere but adds 0.
    const score =
      (foldedText.endsWith(before, place.start) ? before.length : 0) +
      (foldedText.startsWith(after, place.end) ? after.length : 0);
    if (score < bestScore) continue;
    // A tie at the top is no answer, and a later, higher score lifts it: 24, 24, 48 picks the
    // third place, while 0, 24, 24 picks none. As bestScore starts at 0, a score of 0 never picks
    // a place either.
    isShared = score === bestScore;
    if (!isShared) best = place;
    bestScore = score;
  }
  return isShared ? undefined : best;
}

function placeByRank(
  places: readonly TextPlace[],
  { rank, count }: ReturnType<ResolutionContext['rankOf']>,
): TextPlace | undefined {
  // The rank, counted from 0, only fits if as many places were found as were counted. With a count
  // of 3 and 2 places, one is missing and the turns may have shifted.
  return count === places.length ? places[rank] : undefined;
}
