// Brings the findings of the rules and of the name model together with what the text itself says to be a name.

import { doAtOnce, type LongWork } from '#main/base/long-work.ts';
import type { FormattingOptions } from '#main/entities/formatting-scan.ts';
import { pageStartTest } from '#main/entities/must-redact/page-starts.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isLegacyRuleMode } from '../detection-mode.ts';
import { findUnlabeledPlaces, settleAddresses } from './address-boundaries.ts';
import { findGivenNames } from './given-names.ts';
import { findLatinShortForms } from './latin-short-forms.ts';
import { settleNameBoundaries } from './name-boundaries.ts';
import {
  findLegalForms,
  findNamedOrganisations,
  settleOrganisations,
  withKnownStarts,
} from './named-organisations.ts';
import { findLabelledPeople, findNamedPeople, withKnownEnds } from './named-people.ts';
import { findDefinedShortForms, findOtherShortForms, withShortForms } from './org-short-forms.ts';
import { findPlainNames } from './plain-names.ts';

/** What the text itself says to be a name, whatever the model made of it. */
export function addNamedByText(
  text: string,
  matches: PIIMatch[],
  options: FormattingOptions = {},
): PIIMatch[] {
  return doAtOnce(namedByTextWork(text, matches, options));
}

export function* namedByTextWork(
  text: string,
  matches: PIIMatch[],
  options: FormattingOptions,
): LongWork<PIIMatch[]> {
  const crossesPage = pageStartTest(options.pageStarts);
  // No name runs from one page, paragraph or table cell into the next.
  const isInOnePlace = ({ original, position: { start, end } }: PIIMatch) =>
    !original.includes('\n') ||
    (!crossesPage(start, end) && options.canJoinStructuredValue?.(start, end) !== false);
  // Beside the model, the rules that guess from surnames and endings add more wrong findings than right ones.
  const guesses = isLegacyRuleMode();
  const organisations = (guesses ? findNamedOrganisations(text) : findLegalForms(text)).filter(isInOnePlace);
  yield;
  const withOrganisations = settleOrganisations(text, matches, organisations);
  yield;
  const people = guesses
    ? withKnownEnds(text, [...(yield* findNamedPeople(text)), ...(yield* findPlainNames(text))])
    : yield* findLabelledPeople(text);
  yield;
  const named = yield* settleNameBoundaries(text, withOrganisations, people);
  yield;
  const defined = withShortForms(named, findDefinedShortForms(text, named));
  yield;
  const whole = guesses ? yield* withGuessedShortForms(text, defined) : defined;
  const latin = [...whole, ...findLatinShortForms(text, whole)];
  yield;
  const all = [...latin, ...(yield* findGivenNames(text, latin))];
  yield;
  return settleAddresses(text, guesses ? [...all, ...findUnlabeledPlaces(text, all)] : all);
}

function* withGuessedShortForms(text: string, matches: PIIMatch[]): LongWork<PIIMatch[]> {
  const shortForms = findOtherShortForms(text, matches);
  yield;
  return withKnownStarts(text, withShortForms(matches, shortForms));
}
