// What a text itself says to be a name, brought together with the findings of the rules and of the name model. This runs on each
// text as it is read: a page of a PDF, a whole Word file. What the whole document tells comes later, in `detection-order.ts`.

import type { MustRedactOptions } from '#main/entities/must-redact/options.ts';
import { pageStartTest } from '#main/entities/must-redact/page-starts.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import type { LongWork } from '#shared/long-work.ts';
import { runStages, type Stages, withOrigins } from '../stages.ts';
import { settleAddresses } from './bounds/addresses.ts';
import { settleOrganisations } from './bounds/organisations.ts';
import { settlePeople } from './bounds/people.ts';
import { findGivenNames } from './known/given-names.ts';
import { findLatinShortForms } from './known/latin-short-forms.ts';
import { findNumbersBesideNames } from './known/numbers-beside-names.ts';
import { findDefinedShortForms, withShortForms } from './stated/definitions.ts';
import { findLabelledPeople } from './stated/labelled-people.ts';
import { settleLabelledValues } from './stated/labelled-values.ts';
import { findLatinPeople } from './stated/latin-people.ts';
import { findLegalForms } from './stated/legal-forms.ts';
import { findShareCodes } from './stated/share-codes.ts';
import { spokenWordTest } from './stated/spoken-answers.ts';

/** How names are found in the text itself. */
export interface NameFinders {
  organisations(text: string): PIIMatch[];
  people(text: string): PIIMatch[] | LongWork<PIIMatch[]>;
  /** The matches, with the short forms that the text uses without defining them. */
  withShortForms?(text: string, matches: PIIMatch[]): LongWork<PIIMatch[]>;
  places?(text: string, matches: readonly PIIMatch[]): PIIMatch[];
}

/** Beside the model, rules that guess from surnames and endings would add more wrong findings than right ones. */
const BESIDE_MODEL: NameFinders = { organisations: findLegalForms, people: findLabelledPeople };

/** What the text shows before anybody has seen another finding. */
export interface NamesInText {
  organisations: readonly PIIMatch[];
  people: readonly PIIMatch[];
  /** Whether somebody says the word at a place instead of being called so. */
  isSpoken: (span: TextSpan) => boolean;
}

interface Reading {
  text: string;
  stated: NamesInText;
  find: NameFinders;
}

/** The rules of this folder that run on each text, in their order. */
const RULES: Stages<Reading> = {
  settleOrganisations: (matches, { text, stated }) =>
    settleOrganisations(text, matches, stated.organisations),
  settlePeople: (matches, { stated }) => settlePeople(matches, stated.people),
  findDefinedShortForms: (matches, { text }) => withShortForms(matches, findDefinedShortForms(text, matches)),
  findOtherShortForms: (matches, { text, find }) => find.withShortForms?.(text, matches) ?? matches,
  findLatinShortForms: (matches, { text }) => withShortForms(matches, findLatinShortForms(text, matches)),
  *findGivenNames(matches, { text }) {
    return [...matches, ...(yield* findGivenNames(text, matches))];
  },
  findNumbersBesideNames: (matches, { text }) => [...matches, ...findNumbersBesideNames(text, matches)],
  findShareCodes: (matches, { text }) => [...matches, ...findShareCodes(text, matches)],
  settleAddresses: (matches, { text, find }) =>
    settleAddresses(text, [...matches, ...(find.places?.(text, matches) ?? [])]),
  settleLabelledValues: (matches, { text, stated }) => settleLabelledValues(text, matches, stated.isSpoken),
};

/** No name runs from one page, paragraph or table cell into the next. */
function onePlaceTest(options: MustRedactOptions): (match: PIIMatch) => boolean {
  const crossesPage = pageStartTest(options.pageStarts);
  return ({ original, position: { start, end } }) =>
    !original.includes('\n') ||
    (!crossesPage(start, end) && options.canJoinStructuredValue?.(start, end) !== false);
}

/** The part of `namesInTextWork` that can be done while the model still reads. */
export function* statedNamesWork(
  text: string,
  options: MustRedactOptions,
  find = BESIDE_MODEL,
): LongWork<NamesInText> {
  const organisations = find.organisations(text).filter(onePlaceTest(options));
  yield;
  const isSpoken = spokenWordTest(text);
  const people = find.people(text);
  const labelled = (Array.isArray(people) ? people : yield* people).filter(
    ({ position }) => !isSpoken(position),
  );
  yield;
  return {
    organisations: withOrigins('findLegalForms', [], organisations),
    people: [
      ...withOrigins('findLabelledPeople', [], labelled),
      ...withOrigins('findLatinPeople', [], findLatinPeople(text)),
    ],
    isSpoken,
  };
}

/** Adds what the text itself says to be a name, whatever the model made of it. */
export function* namesInTextWork(
  text: string,
  matches: PIIMatch[],
  options: MustRedactOptions,
  find = BESIDE_MODEL,
  known?: NamesInText,
): LongWork<PIIMatch[]> {
  const stated = known ?? (yield* statedNamesWork(text, options, find));
  yield;
  return yield* runStages(Object.values(RULES), matches, { text, stated, find });
}
