// 由⟦砺岚⟧发货, 砺岚检验员签字: the name model finds the short name of a firm at some places and passes over it where a word follows that
// makes a compound of it. What it has seen often enough is the name of a firm everywhere.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { orgPropagationContext } from '#main/entities/organisations/org-surface-tiers.ts';
import { cutsLatinWord } from '#main/entities/word-matching.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { isKindOfFirm } from '../finishing/no-firms.ts';
import { isModelMatch } from '../named-by-text/model-match.ts';
import { orgMatch } from '../named-by-text/named-organisations.ts';
import { isMadeOfWords } from '../named-by-text/named-people.ts';
import { placesOf } from '../text/span-index.ts';
import { isProgram, TECHNICAL_TERMS } from '../validators/org-noise.ts';
import { NAME_NOISE } from '../validators/person-name.ts';
import { isWholeWord } from './firm-short-names.ts';

const SHORT_NAME = /^(?:[\u4e00-\u9fa5]{2,4}|[A-Z][A-Za-z]{2,11})$/;
/** 外事处, and 和砺岚 with the word that leads to the name */
const NO_FIRM = /[处部科办组]$|^[和与跟同向从由对给被让请去到把将]/;
const FEWEST_PLACES = 2;
/** A term of the trade stands on every page, and the model takes it for a firm once in a while. */
const LEAST_SHARE = 0.2;
const CONFIDENCE = 0.88;

function isWord(name: string): boolean {
  if (/^[A-Z]/.test(name)) return isProgram(name) || TECHNICAL_TERMS.has(name) || NAME_NOISE.has(name);
  return isDictionaryWord(name) || isMadeOfWords(name);
}

export function findRepeatedFirms(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const seenAt = new Map<string, Set<number>>();
  for (const match of matches) {
    const { type, original, position } = match;
    if (type !== 'org_name' || !isModelMatch(match) || !SHORT_NAME.test(original)) continue;
    if (NO_FIRM.test(original)) continue;
    seenAt.set(original, (seenAt.get(original) ?? new Set()).add(position.start));
  }
  const names = [...seenAt.keys()].filter(
    (name) => seenAt.get(name)!.size >= FEWEST_PLACES && !isWord(name) && !isKindOfFirm(name),
  );
  if (names.length === 0) return [];
  const taken = placesOf(matches);
  const isMeantHere = orgPropagationContext(text);
  return [...findPatternMatches(text, names)].flatMap(([name, places]) => {
    const isWhole = (place: TextSpan) => !cutsLatinWord(text, place) && isWholeWord(text, place);
    const missed = places.filter(
      (place) => !taken.overlaps(place) && isMeantHere(place.start, place.end) && isWhole(place),
    );
    if (missed.length === 0 || seenAt.get(name)!.size < places.filter(isWhole).length * LEAST_SHARE)
      return [];
    return missed.map((place) => orgMatch(text, place, CONFIDENCE, { source: 'org_short_form' }));
  });
}
