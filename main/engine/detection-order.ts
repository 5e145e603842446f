// The order of detection, for every kind of document: what happens to the findings of a text between its first reading
// and the finished ones. Each kind picks the named stages that it needs, and adds what only it knows, such as its tables.

import {
  addedDocumentEntityOccurrences,
  documentOccurrenceWork,
} from '#main/entities/document-occurrences.ts';
import { applyLawyerLetterPatterns } from '#main/entities/lawyer-letter/lawyer-letter-patterns.ts';
import { contains, MatchList } from '#main/entities/matches/match-list.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { DetectionMode } from './detection-mode.ts';
import { splitMatchToGranular } from './granular-split/granular-split.ts';
import { detectDocumentType } from './granular-split/split-document-type.ts';
import { withoutWordsBehind } from './names/bounds/people.ts';
import { finalizeDetectedTextMatches } from './names/dropped/gate.ts';
import { withoutGuesses } from './names/dropped/guesses.ts';
import { findFirmShortNames } from './names/known/firm-short-names.ts';
import { withOneType } from './names/known/one-type.ts';
import { propagateOrgConsistency } from './names/known/org-consistency.ts';
import { findSchoolShortNames } from './names/known/school-short-names.ts';
import { applyAddressLabelAnchors } from './names/stated/address-anchors.ts';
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
      endNames,
      ...agreement,
      addShortNames,
      cleanUp,
    ]),
    keepingCovered([occurrences]),
    dropSkipped,
    ...finish,
    // What lay inside a finding that is gone or shorter by now
    addLearned,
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
  isTable ? matches : withOneType(withoutGuesses(matches, text));

const endNames: Stage = (matches, { text, isTable }) =>
  isTable ? matches : withoutWordsBehind(text, matches);

const addShortNames: Stage = (matches, { text, isTable }) =>
  isTable
    ? matches
    : [...matches, ...findFirmShortNames(text, matches), ...findSchoolShortNames(text, matches)];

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

export const splitMatches: Stage = function* (matches, { text }) {
  const documentType = detectDocumentType(text);
  const pieces: PIIMatch[] = [];
  for (const match of matches) {
    pieces.push(...splitMatchToGranular(match, text, documentType));
    yield;
  }
  return pieces;
};
