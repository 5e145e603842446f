import { isForcedFinding, isSureFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { isModelMatch } from '../named-by-text/model-match.ts';
import { placesOf, SpanIndex, spanContains } from '../text/span-index.ts';

/** With the `whole` findings: each takes the place of its pieces, and gives way to what reaches as far as it or beyond it. */
export function withWholeFindings(matches: readonly PIIMatch[], whole: readonly PIIMatch[]): PIIMatch[] {
  if (whole.length === 0) return [...matches];
  const taken = new SpanIndex<PIIMatch>();
  for (const match of matches) taken.add(match.position, match);
  const isPiece = (match: PIIMatch, span: TextSpan) =>
    spanContains(span, match.position) &&
    !spanContains(match.position, span) &&
    !isForcedFinding(match) &&
    // Its box in a picture would stay as it is.
    !match.meta?.visualTable;
  const added = new SpanIndex();
  const fitting = whole.filter(({ position }) => {
    if (added.overlaps(position)) return false;
    if (taken.firstOverlapping(position, (match) => !isPiece(match, position))) return false;
    added.add(position, position);
    return true;
  });
  return [...matches.filter(({ position }) => !added.overlaps(position)), ...fitting];
}

/** What the text itself `shows` also takes the place of what the model has guessed there, which later steps would drop. */
export function withShownFindings(matches: readonly PIIMatch[], shown: readonly PIIMatch[]): PIIMatch[] {
  if (shown.length === 0) return [...matches];
  const places = placesOf(shown);
  const isGuess = (match: PIIMatch) =>
    match.type === 'org_name' && isModelMatch(match) && !isSureFinding(match);
  const guesses = new Set(
    matches.filter((match) => isGuess(match) && places.firstContaining(match.position)),
  );
  const settled = withWholeFindings(
    matches.filter((match) => !guesses.has(match)),
    shown,
  );
  // Where something else stands in the way of what is shown, half of it is better masked than nothing.
  const taken = placesOf(settled);
  return [...settled, ...[...guesses].filter(({ position }) => !taken.overlaps(position))];
}
