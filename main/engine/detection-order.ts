// The order of detection, for every kind of document: what happens to the findings of a text between its first reading
// and the finished ones. Each kind picks the named stages that it needs, and adds what only it knows, such as its tables.

import {
  addedDocumentEntityOccurrences,
  documentOccurrenceWork,
} from '#main/entities/document-occurrences.ts';
import { applyLawyerLetterPatterns } from '#main/entities/lawyer-letter/lawyer-letter-patterns.ts';
import { contains, MatchList } from '#main/entities/matches/match-list.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import { withoutRepeatedLabel } from '#shared/entities/masked-text.ts';
import { partsOfNames, withoutNamePart } from '#shared/entities/name-parts.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withAnnouncedBodies } from './consistency/announced-bodies.ts';
import { findBareSums } from './consistency/bare-sums.ts';
import { findCalculatedShares } from './consistency/calculated-shares.ts';
import { withoutClauses } from './consistency/clauses-with-people.ts';
import { findEmployers } from './consistency/employers.ts';
import { withEstates } from './consistency/estates.ts';
import { findFaculties, withFaculties } from './consistency/faculties.ts';
import { withPlants } from './consistency/firm-plants.ts';
import { findFirmShortNames } from './consistency/firm-short-names.ts';
import { findFirmsByStaff, findLargeFirms } from './consistency/firm-staff.ts';
import { withHeadedFirms } from './consistency/headed-firms.ts';
import { withoutHouseholds } from './consistency/households.ts';
import { withoutJoinedCells } from './consistency/joined-cells.ts';
import { withJournals } from './consistency/journals.ts';
import { findLatinParts } from './consistency/latin-parts.ts';
import { withPayers } from './consistency/listed-payers.ts';
import { withLongNames } from './consistency/long-names.ts';
import { withWholeBeginnings } from './consistency/name-beginnings.ts';
import { withoutRunOns } from './consistency/name-endings.ts';
import { withoutLeads } from './consistency/name-leads.ts';
import { findNumberedProducts } from './consistency/numbered-products.ts';
import { propagateOrgConsistency } from './consistency/org-consistency.ts';
import { findAddressNames } from './consistency/own-addresses.ts';
import { withParties } from './consistency/party-heads.ts';
import { withProductNames } from './consistency/product-names.ts';
import { findRearrangedNames } from './consistency/rearranged-names.ts';
import { findRepeatedFirms } from './consistency/repeated-firms.ts';
import { findSchoolShortNames } from './consistency/school-short-names.ts';
import { withSpelledPeople } from './consistency/spelled-people.ts';
import { findSumsBehindPeople } from './consistency/sums-behind-people.ts';
import { withSurnameRows } from './consistency/surname-rows.ts';
import { findTaskSurnames } from './consistency/task-surnames.ts';
import { findTranslatedNames } from './consistency/translated-names.ts';
import { withVillages } from './consistency/villages.ts';
import { findWatermarkDigits } from './consistency/watermark-digits.ts';
import { withWholePeople } from './consistency/whole-people.ts';
import type { DetectionMode } from './detection-mode.ts';
import { applyAddressLabelAnchors } from './finishing/address-anchors.ts';
import { finalizeDetectedTextMatches } from './finishing/match-filters.ts';
import { withFinalMask } from './finishing/match-masks.ts';
import { splitMatchToGranular } from './granular-split/granular-split.ts';
import { detectDocumentType } from './granular-split/split-document-type.ts';
import { withoutLabelsBehind, withWholeCells } from './named-by-text/address-label-ends.ts';
import { withoutDoubtfulOrganisations } from './named-by-text/doubtful-organisations.ts';
import { withJoinedNames } from './named-by-text/joined-names.ts';
import { findLatinMarks } from './named-by-text/latin-marks.ts';
import { withRoomsBehind } from './named-by-text/rooms-behind.ts';
import { shouldApplyOfficialLetterPatterns } from './routing/official-letter-gate.ts';
import { withoutSentences } from './rule-mode/rule-mode.ts';
import { runStages, type Stage, type StageRun } from './stages.ts';

export interface StagePicks<Run> {
  /** What was found beside the text: in tables, in the fields of a form. */
  sources?: readonly Stage<Run>[];
  /** Rules for one type of document. */
  patterns?: readonly Stage<Run>[];
  /** Makes the findings agree: what one place shows to be a name is one everywhere. */
  agreement: readonly Stage<Run>[];
  occurrences?: Stage<Run>;
  finish?: readonly Stage<Run>[];
}

export type StagesOfModes<Run = StageRun> = Readonly<Record<DetectionMode, readonly Stage<Run>[]>>;

export function inOrder<Run extends StageRun>(picks: StagePicks<Run>): readonly Stage<Run>[] {
  const { sources = [], patterns = [], agreement, occurrences = completeOccurrences, finish = [] } = picks;
  return [
    ...sources,
    keepingCovered([
      addLearned,
      ...patterns,
      dropSkipped,
      dropGuesses,
      ...agreement,
      widenNames,
      addShortNames,
      cleanUp,
      addHeadedFirms,
    ]),
    keepingCovered([occurrences]),
    dropSkipped,
    ...finish,
  ];
}

/** What lies under a text of the user's tells of its other places too, so it is there from one step to the next. */
function keepingCovered<Run extends StageRun>(stages: readonly Stage<Run>[]): Stage<Run> {
  return function* (found, run) {
    return withCovered(yield* runStages(stages, found, run), found, run);
  };
}

/** What the user told the application always to find. */
export const addLearned: Stage = (matches, { engine, text }) => engine.applyLearnedWhitelist(text, matches);

/** What the user told the application to leave alone. */
export const dropSkipped: Stage = (matches, { engine }) => engine.applyWorkspaceForceSkip(matches);

/** Here and not with the model's other findings: a PDF is read by pages, and another page may name the company in full. */
const dropGuesses: Stage = (matches, { text, isTable }) =>
  // A ledger calls its customers 泰盛 and 恒运达, and no sentence says what they are.
  isTable ? matches : withoutDoubtfulOrganisations(text, matches);

const widenNames: Stage = (matches, { text, isTable, canPropagateSpan }) => {
  if (isTable) return matches;
  const apart = withoutJoinedCells(text, withoutLabelsBehind(text, withWholeCells(text, matches)));
  const people = withWholePeople(text, withoutHouseholds(text, apart), canPropagateSpan);
  const longer = withLongNames(text, withoutClauses(text, people));
  const whole = withPlants(text, withWholeBeginnings(text, withoutRunOns(text, withoutLeads(text, longer))));
  const spelled = withSpelledPeople(text, whole, canPropagateSpan);
  const listed = withPayers(text, withSurnameRows(text, spelled));
  return [...listed, ...findCalculatedShares(text, listed), ...findWatermarkDigits(text, listed)];
};

const addShortNames: Stage = (matches, { text, isTable }) =>
  isTable
    ? matches
    : [
        ...matches,
        ...findFirmShortNames(text, matches),
        ...findFirmsByStaff(text, matches),
        ...findLargeFirms(text, matches),
        ...findRepeatedFirms(text, matches),
        ...findSchoolShortNames(text, matches),
        ...findFaculties(text, matches),
        ...findLatinParts(text, matches),
        ...findRearrangedNames(text, matches),
        ...findTaskSurnames(text, matches),
        ...findBareSums(text, matches),
        ...findSumsBehindPeople(text, matches),
      ];

/** Behind the clean-up, so that no guess which that drops stands in their way. */
const addHeadedFirms: Stage = (matches, { text, isTable }) => {
  if (isTable) return matches;
  // Among the names that recognition has joined, a guess that the clean-up drops would hide the list.
  const announced = withAnnouncedBodies(text, withJoinedNames(text, matches));
  const firms = withHeadedFirms(text, [...announced, ...findEmployers(text, announced)]);
  const marked = [
    ...firms,
    ...findLatinMarks(text, firms),
    ...findAddressNames(text, firms),
    ...findNumberedProducts(text, firms),
  ];
  const translated = withProductNames(text, [...marked, ...findTranslatedNames(text, marked)]);
  const parties = withJournals(text, withParties(text, withFaculties(text, translated)));
  return withRoomsBehind(text, withEstates(text, withVillages(text, parties)));
};

export const readOfficialLetter: Stage = (matches, { text, fileName, documentType }) =>
  documentType === 'official_letter' && shouldApplyOfficialLetterPatterns(text, fileName)
    ? applyLawyerLetterPatterns(text, matches)
    : matches;

export const anchorAddresses: Stage = (matches, { text }) => applyAddressLabelAnchors(matches, text);

export const spreadOrganisations: Stage = (matches, { text, documentType, pageStarts, canPropagateSpan }) =>
  propagateOrgConsistency(matches, text, documentType, { allowJudgment: true, pageStarts, canPropagateSpan });

/** Roads that bring in or split findings afterwards run it once more at their end. */
export function cleanUp(matches: PIIMatch[], { engine, text, documentType }: StageRun): PIIMatch[] {
  const bounded = engine.detectionMode === 'rules' ? withoutSentences(matches) : matches;
  return finalizeDetectedTextMatches(bounded, text, documentType);
}

/**
 * With what was `found` inside the longer texts that the user wants masked. The stages drop it there, but it has to stay
 * masked when the user takes such a text back.
 */
export function withCovered(matches: PIIMatch[], found: readonly PIIMatch[], run: StageRun): PIIMatch[] {
  const longer = matches.filter(isForcedFinding);
  if (longer.length === 0) return matches;
  const forced = new MatchList(run.text.length);
  for (const match of longer) forced.addMatch(match);
  const isCovered = ({ position }: PIIMatch) =>
    forced
      .overlapping(position)
      .some((other) => contains(other.position, position) && !contains(position, other.position));
  const covered = run.engine.applyWorkspaceForceSkip(found.filter(isCovered));
  return [...matches, ...addedDocumentEntityOccurrences(matches, cleanUp(covered, run))];
}

const completeOccurrences: Stage = (matches, { text, canPropagateSpan }) =>
  documentOccurrenceWork(text, matches, { canPropagateSpan });

export const maskFinally: Stage = (matches, { text }) => {
  const namedOf = ({ type, original }: PIIMatch) => ({ type, text: original });
  const parts = partsOfNames(matches.map(namedOf));
  return matches.map((match) => {
    const { masked, ...rest } = withFinalMask(match);
    const sound = withoutNamePart(masked, namedOf(match), (key) => parts.has(key));
    return { ...rest, masked: withoutRepeatedLabel(sound, text, match.position.start) };
  });
};

export const splitMatches: Stage = function* (matches, { text }) {
  const documentType = detectDocumentType(text);
  const pieces: PIIMatch[] = [];
  for (const match of matches) {
    pieces.push(...splitMatchToGranular(match, text, documentType));
    yield;
  }
  return pieces;
};
