// A complaint names 宋知礼, and the chat beside it only 知礼. Tells how texts speak of those whom others of their matter name.

import { NON_PERSON_NAME_WORDS } from '#main/entities/people/non-person-name-words.ts';
import { actsAt, isPlainWord } from '#main/entities/people/person-places.ts';
import {
  isAlsoWord,
  meansOnlyThen,
  namePlaceTest,
  type PlaceTest,
  repeatedNameTest,
} from '#main/entities/people/word-names.ts';
import { BlacklistManager } from '#main/entities/word-lists.ts';
import { countBefore } from '#shared/count-before.ts';
import type { KnownName, NameInText } from '#shared/entities/known-names.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { standsByItself } from '#shared/entities/sought-texts.ts';
import { toSimplified } from '#shared/entities/traditional-script.ts';
import { groupBy } from '#shared/group-by.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import type { LongWork } from '#shared/long-work.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { firmPlaceTests, shortFormsOfFirm } from './firm-short-names.ts';
import { findGivenNames, givenNameOf, isWordOfItsOwn } from './given-names.ts';
import { findLatinShortForms } from './latin-short-forms.ts';
import { seedOf } from './short-forms.ts';

const BETWEEN_TEXTS = '\n\n';
const LONGEST_WORD = 4;
/** With the blanks behind it. */
const FURTHEST_SURNAME = 6;
/** 知礼跟进, 知礼和: how a sentence goes on behind a name that is known, besides what people do. */
const GOES_ON = /^(?:跟进|对接|出差|一起|的意(?!见)|[和与及让把被给说称将已曾也均又])/;

/** The dictionary takes any run of letters for a word, also QWRT. */
const INITIALS = /^[A-Z]{3,}$/;
const isFirmAndWord = (name: string): boolean =>
  name.length <= LONGEST_WORD && isAlsoWord(name) && !INITIALS.test(name);

const isActing = (text: string, place: TextSpan): boolean =>
  // 很高兴与贵司合作
  !isPlainWord(text, place) && (GOES_ON.test(text.slice(place.end, place.end + 3)) || actsAt(text, place));

function meansPerson(name: string): PlaceTest {
  const isAmongNameWords = namePlaceTest(name);
  return (text, place) => isActing(text, place) || isAmongNameWords(text, place);
}

/** How a known name is used in one text; undefined where it stands as a name. */
function useOfWhole(name: string, text: string, places: readonly TextSpan[]): NameInText['use'] | undefined {
  const meant = places.filter((place) => !meansOnlyThen(text, place));
  if (meant.length === 0) return 'word';
  const isName = meansPerson(name);
  return meant.some((place) => isName(text, place)) ? undefined : 'doubtful';
}

/** 海波 is a word as well. Where it mostly stands as a person's name does, it means one. */
function isMostlyName(name: string, text: string, places: readonly TextSpan[]): boolean {
  const isName = meansPerson(name);
  return places.filter((place) => isName(text, place)).length * 2 >= places.length;
}

/** 发展方向, where a 方向 has signed as well */
function placesAsWord(name: string, text: string, places: readonly TextSpan[]): TextSpan[] {
  const isName = repeatedNameTest(name, text, places);
  return places.filter((place) => !isName(text, place) && !isActing(text, place));
}

const isGivenNameAlone = (name: string): boolean =>
  !BlacklistManager.getInstance().isNameBlacklisted(name) && !NON_PERSON_NAME_WORDS.has(name);

/** For each text the other forms that it has of the names, and those of the names that may be mere words there. */
export function* findKnownNames(
  texts: readonly string[],
  known: readonly KnownName[],
): LongWork<NameInText[][]> {
  // In one pass, since a matter may have thousands of documents and of names.
  const written = texts.join(BETWEEN_TEXTS);
  const text = toSimplified(written);
  let length = 0;
  const ends = texts.map((each) => (length += each.length + BETWEEN_TEXTS.length));
  const textAt = ({ start }: TextSpan) => countBefore(ends, start + 1, (end) => end);
  const found = texts.map(() => new Map<string, NameInText>());
  const note = (
    type: string,
    place: TextSpan,
    use: NameInText['use'],
    wordPlaces: readonly TextSpan[] = [],
  ) => {
    const form = written.slice(place.start, place.end);
    const index = textAt(place);
    const asWord = wordPlaces.map(({ start }) => start - (ends[index - 1] ?? 0));
    found[index].set(form, { type, text: form, use, ...(asWord.length > 0 && { asWord }) });
  };

  const seeds = known.map(seedOf);
  const typeOf = new Map(seeds.map(({ original, type }) => [original, type]));
  /** 宋 知礼 */
  const isInWhole = ({ start, end }: TextSpan) => {
    const before = withoutSpace(text.slice(Math.max(0, start - FURTHEST_SURNAME), start));
    return [0, 1, 2].some((surname) =>
      typeOf.has(before.slice(before.length - surname) + text.slice(start, end)),
    );
  };
  yield;
  const called = yield* findGivenNames(text, seeds);
  yield;
  for (const { type, position } of [...called, ...findLatinShortForms(text, seeds)]) {
    if (!isInWhole(position)) note(type, position, 'short');
  }
  yield;

  const asWritten = new Set(known.map((name) => name.text));
  for (const [name, places] of findPatternMatches(text, [...typeOf.keys()])) {
    yield;
    const type = typeOf.get(name)!;
    for (const place of places) {
      // 宋知禮
      if (!asWritten.has(written.slice(place.start, place.end))) note(type, place, 'short');
    }
    if (type !== 'name_cn' || name.length > LONGEST_WORD || !isAlsoWord(name)) continue;
    for (const own of groupBy(places, textAt).values()) {
      const use = useOfWhole(name, text, own);
      if (use) note(type, own[0], use);
    }
  }

  // 大地 and 星河 are firms and words: where nothing speaks of a firm, a short form means none.
  const firms = seeds.flatMap(({ type, original }) => (type === 'org_name' ? original : []));
  const firmForms = [
    ...firms.filter(isFirmAndWord),
    ...firms.flatMap(shortFormsOfFirm).filter((form) => !typeOf.has(form)),
  ];
  const placeTestOf = firmPlaceTests(text);
  for (const [name, places] of findPatternMatches(text, firmForms)) {
    yield;
    const isFirm = placeTestOf(name);
    for (const own of groupBy(places, textAt).values()) {
      const asWord = own.filter((place) => !standsByItself(text, place) && !isFirm(place));
      const isNamed = asWord.length < own.length;
      if (isNamed) note('org_name', own[0], typeOf.has(name) ? 'mixed' : 'short', asWord);
      else if (typeOf.has(name)) note('org_name', own[0], 'doubtful');
    }
  }

  const words = seeds.flatMap((seed) => givenNameOf(seed) ?? []).filter(isAlsoWord);
  for (const [name, places] of findPatternMatches(text, words.filter(isGivenNameAlone))) {
    yield;
    if (typeOf.has(name)) continue;
    const alone = places.filter((place) => isWordOfItsOwn(text, place.start, place.end) && !isInWhole(place));
    for (const own of groupBy(alone, textAt).values()) {
      if (isMostlyName(name, text, own)) note('name_cn', own[0], 'short');
    }
  }

  const people = seeds.flatMap(({ type, original }) => (type === 'name_cn' ? original : []));
  const alsoWords = [...people, ...words].filter((name) => name.length <= LONGEST_WORD && isAlsoWord(name));
  for (const [name, places] of findPatternMatches(text, alsoWords)) {
    yield;
    for (const [index, own] of groupBy(placesAsWord(name, text, places), textAt)) {
      const use = found[index].get(name)?.use ?? (typeOf.has(name) ? 'mixed' : 'word');
      if (use !== 'short' && use !== 'mixed') continue;
      note('name_cn', own[0], use, own);
    }
  }
  return found.map((names) => [...names.values()]);
}
