// Brings the findings of the rules and of the name model together with what the text itself says to be a name.

import type { MustRedactOptions } from '#main/entities/must-redact/options.ts';
import { pageStartTest } from '#main/entities/must-redact/page-starts.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import type { LongWork } from '#shared/long-work.ts';
import { withBeginnings } from './address-beginnings.ts';
import { settleAddresses } from './address-boundaries.ts';
import { findBrokenNames } from './broken-names.ts';
import { findCitedAuthors } from './cited-authors.ts';
import { withCodedNames } from './coded-names.ts';
import { withGivenNamesBehind, withSingleNames, withWholeItems } from './cut-names.ts';
import { findGivenNames } from './given-names.ts';
import { withJoinedNames } from './joined-names.ts';
import { settleLabelledValues } from './labelled-values.ts';
import { findLatinColleagues } from './latin-colleagues.ts';
import { withSpacedPinyin } from './latin-marks.ts';
import { findLatinPeople, withoutFirmsAround } from './latin-people.ts';
import { findLatinShortForms } from './latin-short-forms.ts';
import { findListedFirms } from './listed-firms.ts';
import { findListedPeople, findPeopleInRows } from './listed-people.ts';
import { findLogIns } from './log-ins.ts';
import { findLoneSurnames } from './lone-surnames.ts';
import { findMarkedNames } from './marked-names.ts';
import { settleNameBoundaries } from './name-boundaries.ts';
import { findLegalForms, settleOrganisations } from './named-organisations.ts';
import { findLabelledPeople } from './named-people.ts';
import { findShops } from './named-shops.ts';
import { findNamesInBothScripts } from './names-in-both-scripts.ts';
import { findNumbersBehindNames } from './numbers-behind-names.ts';
import { findNumbersBelow } from './numbers-below.ts';
import { findDefinedShortForms, withShortForms } from './org-short-forms.ts';
import { findPeopleAmongPeople } from './people-among-people.ts';
import { findPinyinNames } from './pinyin-names.ts';
import { findReachedPeople } from './reached-people.ts';
import { withSecuritiesNames } from './securities-names.ts';
import { withoutSeldomNames } from './seldom-names.ts';
import { withShownBodies } from './shown-bodies.ts';
import { findSigningBodies } from './signing-bodies.ts';
import { findSpelledNames } from './spelled-names.ts';
import { spokenWordTest, withoutSpokenWords } from './spoken-answers.ts';
import { findTitledNames } from './titled-names.ts';
import { withWholeSchools } from './whole-schools.ts';
import { findWordPeople, settleWordPeople } from './word-people.ts';

/** How names are found in the text itself. */
export interface NameFinders {
  organisations(text: string): PIIMatch[];
  people(text: string): LongWork<PIIMatch[]>;
  /** The matches, with the short forms that the text uses without defining them. */
  withShortForms?(text: string, matches: PIIMatch[]): LongWork<PIIMatch[]>;
  places?(text: string, matches: readonly PIIMatch[]): PIIMatch[];
}

/** Beside the model, rules that guess from surnames and endings would add more wrong findings than right ones. */
const BESIDE_MODEL: NameFinders = {
  organisations: (text) => [...findLegalForms(text), ...findShops(text), ...findSigningBodies(text)],
  people: findLabelledPeople,
};

/** What the text shows before anybody has seen another finding. */
export interface NamesInText {
  organisations: readonly PIIMatch[];
  /** People whose place in the text tells of them. */
  placed: readonly PIIMatch[];
  introduced: readonly PIIMatch[];
  /** Whether somebody says the word at a place instead of being called so. */
  isSpoken: (span: TextSpan) => boolean;
}

/** No name runs from one page, paragraph or table cell into the next. */
function onePlaceTest(options: MustRedactOptions): (match: PIIMatch) => boolean {
  const crossesPage = pageStartTest(options.pageStarts);
  return ({ original, position: { start, end } }) =>
    !original.includes('\n') ||
    (!crossesPage(start, end) && options.canJoinStructuredValue?.(start, end) !== false);
}

/** The part of `namedByTextWork` that can be done while the model still reads. */
export function* namesInTextWork(
  text: string,
  options: MustRedactOptions,
  find = BESIDE_MODEL,
): LongWork<NamesInText> {
  const organisations = find.organisations(text).filter(onePlaceTest(options));
  yield;
  const isSpoken = spokenWordTest(text);
  const placed = [
    ...findLatinPeople(text),
    ...findLatinColleagues(text),
    ...findReachedPeople(text),
    ...findMarkedNames(text),
  ];
  const introduced = [
    // Before whatever finds the Daniel of Daniel, A. V. alone
    ...findCitedAuthors(text),
    ...(yield* find.people(text)),
    ...(yield* findWordPeople(text)),
    ...findPinyinNames(text),
    ...placed,
    ...findBrokenNames(text),
  ];
  return { organisations, placed, introduced: withoutSpokenWords(introduced, isSpoken), isSpoken };
}

/** Adds what the text itself says to be a name, whatever the model made of it. */
export function* namedByTextWork(
  text: string,
  matches: PIIMatch[],
  options: MustRedactOptions,
  find = BESIDE_MODEL,
  known?: NamesInText,
): LongWork<PIIMatch[]> {
  const { organisations, placed, introduced, isSpoken } =
    known ?? (yield* namesInTextWork(text, options, find));
  yield;
  const withOrganisations = settleOrganisations(
    text,
    withSingleNames(text, withoutSeldomNames(text, matches, introduced)),
    organisations,
  );
  yield;
  const named = yield* settleNameBoundaries(
    text,
    withoutSpokenWords(withoutFirmsAround(text, withOrganisations, placed), isSpoken),
    introduced,
  );
  yield;
  const defined = withShortForms(named, findDefinedShortForms(text, named));
  yield;
  const shown = withShownBodies(text, defined);
  const listedFirms = withSecuritiesNames(text, [...shown, ...findListedFirms(text, shown)]);
  const inBothScripts = withSpacedPinyin(text, [
    ...listedFirms,
    ...findNamesInBothScripts(text, listedFirms),
  ]);
  const whole = find.withShortForms ? yield* find.withShortForms(text, inBothScripts) : inBothScripts;
  const latin = [...whole, ...findLatinShortForms(text, whole)];
  yield;
  const called = [...latin, ...(yield* findGivenNames(text, latin))];
  yield;
  const titled = [...called, ...(yield* findTitledNames(text, called))];
  yield;
  const joined = withGivenNamesBehind(text, withJoinedNames(text, titled));
  const inLists = [...joined, ...(yield* findListedPeople(text, joined))];
  const inRows = [...inLists, ...findPeopleInRows(text, inLists)];
  const listed = withWholeItems(text, [...inRows, ...findPeopleAmongPeople(text, inRows, isSpoken)]);
  yield;
  const people = yield* settleWordPeople(text, listed);
  yield;
  const everybody = [...people, ...findLoneSurnames(text, people)];
  const numbered = [...everybody, ...findNumbersBehindNames(text, everybody), ...findLogIns(text, everybody)];
  const all = withCodedNames(text, [...numbered, ...findNumbersBelow(text, numbered)]);
  yield;
  const settled = settleAddresses(text, [
    ...all,
    ...findSpelledNames(text, all),
    ...(find.places?.(text, all) ?? []),
  ]);
  const completed = withWholeSchools(text, withBeginnings(text, settled, onePlaceTest(options)));
  return yield* settleLabelledValues(text, completed, isSpoken);
}
