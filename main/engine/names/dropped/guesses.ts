// What the name model only guesses. Of its findings with a score below these, more are wrong than right: a word that it takes for a
// firm costs the reviewer a click, but so does each of a hundred.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { brandOf } from '../known/firm-short-names.ts';
import { familiarNamesOf, givenNameOf, isFamiliarName } from '../known/given-names.ts';
import { inBothCases, LEGAL_ENDING, ownWords } from '../known/latin-short-forms.ts';
import { ENDS_LIKE_ORGANISATION } from '../known/places-of-firms.ts';
import { isModelMatch } from '../matches.ts';
import { TITLES } from '../roles.ts';
import { openToDoubt } from './doubt.ts';

/** Measured on texts of all kinds; see the note beside the packaged model. */
const LEAST_SCORES = {
  firm: 0.75,
  firmOrWord: 0.83,
  firmWithEnding: 0.6,
  person: 0.6,
  familiar: 0.4,
  wordWithSurname: 0.8,
  word: 0.9,
  place: 0.5,
};

const isWord = (text: string): boolean => /^[\u4e00-\u9fa5]+$/.test(text) && isDictionaryWord(text);

const TITLE = new RegExp(`^副?(?:${TITLES.join('|')})`);
const LONGEST_TITLE = 5;

/** The score of the name model below which a finding is but a guess. */
export function leastScoreOf({ type, original, position }: PIIMatch, text: string): number {
  if (type === 'address') return LEAST_SCORES.place;
  if (type === 'org_name') {
    if (ENDS_LIKE_ORGANISATION.test(original)) return LEAST_SCORES.firmWithEnding;
    // Programs are called by Latin letters, goods by words.
    return /^[\x20-\x7e]+$/.test(original) || isWord(original) ? LEAST_SCORES.firmOrWord : LEAST_SCORES.firm;
  }
  if (isFamiliarName(original, 'full')) return LEAST_SCORES.familiar;
  // 强大副总裁
  const hasTitle = TITLE.test(text.slice(position.end, position.end + LONGEST_TITLE));
  if (hasTitle || !isWord(original)) return LEAST_SCORES.person;
  // 首先, 英雄: where somebody is called by a word, the model is surer.
  return matchSurname(original) ? LEAST_SCORES.wordWithSurname : LEAST_SCORES.word;
}

/** 方正 of 青州方正物流有限公司, 依依 and 老柳 of 柳依依, KIRMO of 青州Kirmo科技有限公司, Ada of Ada Okafor */
function otherFormsOf(match: PIIMatch): readonly string[] {
  const { type, original } = match;
  if (type !== 'org_name' && type !== 'name_cn') return [];
  const short = type === 'org_name' ? brandOf(original) : givenNameOf(match);
  // Linux Developer Day has words that tell nobody apart.
  const isOneName = type === 'name_cn' || original.endsWith('公司') || LEGAL_ENDING.test(original);
  const latin = isOneName ? ownWords(original.replace(/[^\x20-\x7e]+/g, ' ')).flatMap(inBothCases) : [];
  return [...familiarNamesOf(match), ...latin, ...(short ? [short] : [])];
}

/** Without the guesses whose text isn't found with more certainty anywhere else. */
export function withoutGuesses(matches: PIIMatch[], text: string): PIIMatch[] {
  const isDoubtful = openToDoubt(matches);
  const isGuess = (match: PIIMatch) =>
    isModelMatch(match) && (match.meta.ner?.score ?? 1) < leastScoreOf(match, text) && isDoubtful(match);
  const guesses = new Set(matches.filter(isGuess));
  if (guesses.size === 0) return matches;
  const others = matches.filter((match) => !guesses.has(match));
  // A name stands in thousands of places; the surest tells most of its other forms.
  const names = new Map<string, PIIMatch>();
  for (const match of others) {
    const key = `${match.type} ${match.original}`;
    if (match.confidence > (names.get(key)?.confidence ?? -1)) names.set(key, match);
  }
  const known = new Set([...names.values()].flatMap((match) => [match.original, ...otherFormsOf(match)]));
  // 海鹏, beside 海鹏集团; a common word stands in the names of many.
  const mayBeShort = ({ type, original }: PIIMatch) =>
    type === 'org_name' && /^[\u4e00-\u9fa5]{2,}$/.test(original) && !isWord(original);
  const firms = [...names.values()].flatMap(({ type, original }) => (type === 'org_name' ? original : []));
  const short = new Set([...guesses].filter(mayBeShort).map(({ original }) => original));
  for (const [name, places] of findPatternMatches(firms.join('\n'), [...short]))
    if (places.length > 0) known.add(name);
  return matches.filter((match) => !guesses.has(match) || known.has(match.original));
}
