// 车祸, 陆续, 大概: words that begin with a surname. The name model takes one place of many for somebody, and what is known as a name
// would then be masked everywhere. A person's name it sees at nearly all places of a text.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { isForcedFinding, isSureFinding } from '#main/entities/matches/sure-finding.ts';
import { isPlainWord, meaningAt } from '#main/entities/people/person-places.ts';
import { BlacklistManager } from '#main/entities/word-lists.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { isIntroducedAsPerson } from '../ner/ner-direct.ts';
import { SpanIndex } from '../text/span-index.ts';

/** Fewer places tell nothing. */
const FEWEST_PLACES = 3;

/** Without the words at most places of which the model sees nobody; whom the text introduces stays. */
export function withoutSeldomNames(
  text: string,
  matches: readonly PIIMatch[],
  introduced: readonly PIIMatch[],
): PIIMatch[] {
  const known = new Set(introduced.map(({ original }) => original));
  const guesses = groupBy(
    matches.filter(({ type, original }) => type === 'name_cn' && !known.has(original)),
    ({ original }) => original,
  );
  for (const [word, seen] of guesses) if (!mayBeWord(text, word, seen)) guesses.delete(word);
  if (guesses.size === 0) return [...matches];
  const people = new SpanIndex();
  for (const { type, position } of matches) if (type === 'name_cn') people.add(position, position);
  const words = new Set<string>();
  for (const [word, found] of findPatternMatches(text, [...guesses.keys()])) {
    // Who is called 高峰 may live in a town with 高峰期 as well.
    const places = found.filter((place) => !isPlainWord(text, place));
    // 多多 in 钱多多 is the same person.
    const seen = places.filter((place) => people.overlaps(place));
    if (places.length >= FEWEST_PLACES && 2 * seen.length < places.length) words.add(word);
  }
  return matches.filter(({ type, original }) => type !== 'name_cn' || !words.has(original));
}

/** The lists hold words that are somebody's name now and then. Of others, no place may look like a person's. */
function mayBeWord(text: string, word: string, seen: readonly PIIMatch[]): boolean {
  const isListed = BlacklistManager.getInstance().isNameBlacklisted(word);
  if (!isListed && !(/^[\u4e00-\u9fa5]{2,4}$/.test(word) && isDictionaryWord(word))) return false;
  return !seen.some(
    (match) =>
      isForcedFinding(match) ||
      isIntroducedAsPerson(text, match.position) ||
      (!isListed && (isSureFinding(match) || meaningAt(text, match.position) === 'person')),
  );
}
