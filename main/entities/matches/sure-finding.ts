// A finding of which the name model is sure may be widened by a rule that knows better, but no test of its shape drops
// it, cuts it or gives it another type. Only the lists of words that are no names and the user's own decisions do.
import type { PIIMatch } from '#shared/entities/pii-match.ts';

/** From here on the packaged model is right in nine cases of ten and more; see the note beside it. */
const SURE_SCORE = 0.97;

export function isSureScore(score: number): boolean {
  return score >= SURE_SCORE;
}

/** Asks the model's own verdict, since rules raise `confidence` for reasons of their own. */
export function isSureFinding({ type, meta }: PIIMatch): boolean {
  return meta?.ner?.type === type && isSureScore(meta.ner.score ?? 0);
}

/** What may be looked for elsewhere in a document: not a person whom the model saw once and without being sure. */
export function withoutLoneGuesses(matches: readonly PIIMatch[]): PIIMatch[] {
  const firstPlaces = new Map<string, number | undefined>();
  const repeated = new Set<string>();
  for (const { original, position } of matches) {
    if (!firstPlaces.has(original)) firstPlaces.set(original, position?.start);
    else if (firstPlaces.get(original) !== position?.start) repeated.add(original);
  }
  return matches.filter(
    ({ type, original, confidence, meta }) =>
      type !== 'name_cn' ||
      meta?.source !== 'ner_direct' ||
      isSureScore(confidence) ||
      repeated.has(original),
  );
}
