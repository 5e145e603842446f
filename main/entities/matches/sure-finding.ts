// A finding of which the name model is sure may be widened by a rule that knows better, but nothing drops it, cuts it or gives it
// another type except the user's own decisions. What the user's own rules find is sure as well.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { BlacklistManager } from '../word-lists.ts';

/** From here on the packaged model is right in 97 cases of a hundred; see the note beside it. */
const SURE_SCORE = 0.97;

export function isSureScore(score: number): boolean {
  return score >= SURE_SCORE;
}

/** What a task was told to find, as by a capability pack: 优选 and 800 are as good as any longer text. */
export function isForcedFinding({ meta }: PIIMatch): boolean {
  return meta?.forceDetected === true;
}

/** Asks the model's own verdict, since rules raise `confidence` for reasons of their own. */
export function isSureFinding(match: PIIMatch): boolean {
  const { type, meta } = match;
  return isForcedFinding(match) || (meta?.ner?.type === type && isSureScore(meta.ner.score ?? 0));
}

/** A person called 章程, whom the text or the user introduces as one: lists of words that are no names don't count. */
function isIntroducedPerson(match: PIIMatch): boolean {
  const { type, meta } = match;
  return type === 'name_cn' && (isForcedFinding(match) || meta?.ner?.introduced === true);
}

/**
 * What may be looked for elsewhere in a document: not a person whom the model saw once and without being sure, nor one
 * whose name is also a word of every contract, unless the text introduces somebody of that name.
 */
export function withoutLoneGuesses(matches: readonly PIIMatch[]): PIIMatch[] {
  const firstPlaces = new Map<string, number | undefined>();
  const repeated = new Set<string>();
  for (const { original, position } of matches) {
    if (!firstPlaces.has(original)) firstPlaces.set(original, position?.start);
    else if (firstPlaces.get(original) !== position?.start) repeated.add(original);
  }
  return matches.filter((match) => {
    const { type, original, confidence, meta } = match;
    if (type !== 'name_cn' || meta?.source !== 'ner_direct') return true;
    if (isIntroducedPerson(match)) return true;
    if (BlacklistManager.getInstance().isNameBlacklisted(original)) return false;
    return isSureScore(confidence) || repeated.has(original);
  });
}
