// What the name model only guesses. Of its findings with a score below these, more are wrong than right: a word that it takes for a
// firm costs the reviewer a click, but so does each of a hundred.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isFamiliarName } from '../known/given-names.ts';
import { ENDS_LIKE_ORGANISATION } from '../known/places-of-firms.ts';
import { isModelMatch } from '../matches.ts';
import { openToDoubt } from './doubt.ts';

/** Measured on texts of all kinds; see the note beside the packaged model. */
const LEAST_SCORES = {
  firm: 0.75,
  firmOrWord: 0.83,
  firmWithEnding: 0.6,
  person: 0.6,
  wordWithSurname: 0.8,
  word: 0.9,
  place: 0.5,
};

const isWord = (text: string): boolean => /^[\u4e00-\u9fa5]+$/.test(text) && isDictionaryWord(text);

function leastScoreOf({ type, original }: PIIMatch): number {
  if (type === 'address') return LEAST_SCORES.place;
  if (type === 'org_name') {
    if (ENDS_LIKE_ORGANISATION.test(original)) return LEAST_SCORES.firmWithEnding;
    // Programs are called by Latin letters, goods by words.
    return /^[\x20-\x7e]+$/.test(original) || isWord(original) ? LEAST_SCORES.firmOrWord : LEAST_SCORES.firm;
  }
  if (!isWord(original) || isFamiliarName(original)) return LEAST_SCORES.person;
  // 首先, 英雄: where somebody is called by a word, the model is surer.
  return matchSurname(original) ? LEAST_SCORES.wordWithSurname : LEAST_SCORES.word;
}

/** Without the guesses whose text isn't found with more certainty anywhere else. */
export function withoutGuesses(matches: PIIMatch[]): PIIMatch[] {
  const isDoubtful = openToDoubt(matches);
  const isGuess = (match: PIIMatch) =>
    isModelMatch(match) && (match.meta.ner?.score ?? 1) < leastScoreOf(match) && isDoubtful(match);
  const guesses = new Set(matches.filter(isGuess));
  if (guesses.size === 0) return matches;
  const others = matches.filter((match) => !guesses.has(match));
  const known = new Set(others.map(({ original }) => original));
  // 海鹏, beside 海鹏集团; a common word stands in the names of many.
  const mayBeShort = ({ type, original }: PIIMatch) =>
    type === 'org_name' && /^[\u4e00-\u9fa5]{2,}$/.test(original) && !isWord(original);
  const firms = new Set(others.flatMap(({ type, original }) => (type === 'org_name' ? original : [])));
  const short = new Set([...guesses].filter(mayBeShort).map(({ original }) => original));
  for (const [name, places] of findPatternMatches([...firms].join('\n'), [...short]))
    if (places.length > 0) known.add(name);
  return matches.filter((match) => !guesses.has(match) || known.has(match.original));
}
