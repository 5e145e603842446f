import type { NameFinders } from '#main/engine/names/reading.ts';
import { withShortForms } from '#main/engine/names/stated/definitions.ts';
import { findNamedOrganisations, withKnownStarts } from './guessed-organisations.ts';
import { findNamedPeople, withKnownEnds } from './guessed-people.ts';
import { findOtherShortForms } from './guessed-short-forms.ts';
import { findPlainNames } from './plain-names.ts';
import { findUnlabeledPlaces } from './unlabeled-places.ts';

/** What a text only lets guess to be a name. */
export const GUESSED_NAMES: NameFinders = {
  organisations: findNamedOrganisations,
  *people(text) {
    return withKnownEnds(text, [...(yield* findNamedPeople(text)), ...(yield* findPlainNames(text))]);
  },
  *withShortForms(text, matches) {
    const shortForms = findOtherShortForms(text, matches);
    yield;
    return withKnownStarts(text, withShortForms(matches, shortForms));
  },
  places: findUnlabeledPlaces,
};
