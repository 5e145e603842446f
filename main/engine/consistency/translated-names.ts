// 中国青禾学会⏎CHINESE SOCIETY FOR QINGHE STUDIES: beside the Chinese name of a society, a school or a hospital stands the English one,
// which tells as much.

import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { cutsLatinWord } from '#main/entities/word-matching.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { orgMatch } from '../named-by-text/named-organisations.ts';
import { SpanIndex, spanContains } from '../text/span-index.ts';

/** What the English name calls a body whose Chinese one ends so */
const KINDS: readonly (readonly [end: RegExp, words: string])[] = [
  [/(?:学会|协会|研究会|商会|联合会)$/, 'Society|Association|Federation|Chamber'],
  [/委员会$/, 'Committee'],
  [/大学$/, 'University'],
  [/(?:学院|研究[院所])$/, 'College|School|Institute|Academy'],
  [/医院$/, 'Hospital'],
  [/基金会$/, 'Foundation'],
];
const WORD = "[A-Z][A-Za-z'’-]*";
const LATIN_NAME = new RegExp(
  `(?<![A-Za-z'’-])${WORD}(?: (?:of|for|and|the|in|&|${WORD})){0,10} ${WORD}(?![A-Za-z'’-])`,
  'g',
);
const ANY_KIND = new RegExp(`(?<![A-Za-z])(?:${KINDS.map(([, words]) => words).join('|')})(?![A-Za-z])`, 'i');
/** University Students and School Bus name none. */
const kindTests = KINDS.map(
  ([end, words]) => [end, new RegExp(`(?:^| )(?:${words})(?= (?:of|for|and|in) |$)`, 'i')] as const,
);
/** QINGHE SOCIETY，缩写为QHS */
const ABBREVIATION =
  /^\s?[，,（(]\s?(?:英文)?(?:缩写|简写|简称)[为作是]?[：:]?\s?(?<letters>[A-Z][A-Za-z]{1,11})(?![A-Za-z])/;
const REACH = 40;
const CONFIDENCE = 0.88;

export function findTranslatedNames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  if (!ANY_KIND.test(text)) return [];
  const names = [...text.matchAll(LATIN_NAME)].filter(({ 0: name }) => ANY_KIND.test(name));
  if (names.length === 0) return [];
  const taken = new SpanIndex<PIIMatch>();
  for (const match of matches) taken.add(match.position, match);
  const found = names.flatMap(({ 0: name, index: start }) => {
    const place = { start, end: start + name.length };
    const around = { start: Math.max(0, start - REACH), end: place.end + REACH };
    const isMeant = ({ type, original }: PIIMatch) =>
      type === 'org_name' && kindTests.some(([end, words]) => end.test(original) && words.test(name));
    // Of a long name the model may have found the end.
    const isOther = ({ type, original, position }: PIIMatch) =>
      type !== 'org_name' || !spanContains(place, position) || original.length >= name.length;
    if (taken.firstOverlapping(place, isOther) || !taken.firstOverlapping(around, isMeant)) return [];
    return orgMatch(text, place, CONFIDENCE, { source: 'org_short_form' });
  });
  const abbreviations = found.flatMap(
    ({ position: { end } }) => ABBREVIATION.exec(text.slice(end, end + REACH))?.groups?.letters ?? [],
  );
  if (abbreviations.length === 0) return found;
  const places = [...findPatternMatches(text, abbreviations).values()].flat();
  return [
    ...found,
    ...places
      .filter((place) => !taken.overlaps(place) && !cutsLatinWord(text, place))
      .map((place) => orgMatch(text, place, CONFIDENCE, { source: 'org_short_form' })),
  ];
}
