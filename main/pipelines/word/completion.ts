// From the findings of the text recognition and of the tables to those of the whole document.

import { doInTurns } from '#main/base/long-work.ts';
import { dropAmountsInsideExclusions } from '#main/canonical/tables/word/amount-exclusions.ts';
import {
  dropMatchesOverlappingTableMatches,
  filterMatchesAgainstTableMatches,
  mergeJoinedMatches,
  mergeOverrideMatches,
  partNumbersAtCells,
} from '#main/canonical/tables/word/table-and-text-matches.ts';
import {
  detectKinshipAndRoleNames,
  propagateNameConsistency,
} from '#main/engine/consistency/name-consistency.ts';
import {
  backfillGlossaryAbbreviations,
  backfillOrgBracketAbbreviations,
} from '#main/engine/consistency/org-abbreviations.ts';
import { propagateOrgConsistency } from '#main/engine/consistency/org-consistency.ts';
import { applyPrimaryPartyConsistency } from '#main/engine/consistency/party-consistency.ts';
import { isLegacyRuleMode } from '#main/engine/detection-mode.ts';
import { applyAddressLabelAnchors } from '#main/engine/finishing/address-anchors.ts';
import { finalizeDetectedTextMatches } from '#main/engine/finishing/match-filters.ts';
import { resolveOverlappingNameMatches } from '#main/engine/finishing/overlapping-names.ts';
import { mainChainRescanWork } from '#main/engine/rescan/seed-rescan.ts';
import {
  type Stage as EngineStage,
  maskFinally,
  readOfficialLetter,
  recomposeNames,
  runStages,
  type StageRun,
  splitMatches,
} from '#main/engine/stages.ts';
import { documentOccurrenceWork } from '#main/entities/document-occurrences.ts';
import { settleCrossings } from '#main/entities/matches/crossing-matches.ts';
import { isTableMatch } from '#main/entities/matches/table-origin.ts';
import { TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { dropDocxLabelMatches } from './label-matches.ts';

export interface CompletionRun extends StageRun {
  tableMatches: PIIMatch[];
  /** Where the cells of the tables stand. */
  cellSpans: readonly TextSpan[];
  /** Over the ends of paragraphs. */
  wrappedValues: PIIMatch[];
  amountExclusions: PIIMatch[];
  labeledAmounts: PIIMatch[];
  /** Whether a span stays inside one paragraph. */
  canPropagateSpan: (start: number, end: number) => boolean;
  cancelSignal?: AbortSignal;
}

type Stage = EngineStage<CompletionRun>;

const MERGE_SOURCES: readonly Stage[] = [
  (matches, { cellSpans, text }) => partNumbersAtCells(matches, cellSpans, text),
  (matches, { tableMatches, wrappedValues, text }) =>
    mergeJoinedMatches(matches, [...tableMatches, ...wrappedValues], text),
  (matches, { labeledAmounts }) => mergeOverrideMatches(matches, labeledAmounts),
  (matches, { amountExclusions }) => dropAmountsInsideExclusions(matches, amountExclusions),
];

const dropTableRepeats: Stage = (matches) =>
  dropMatchesOverlappingTableMatches(matches, matches.filter(isTableMatch));
const anchorAddresses: Stage = (matches, { text }) => applyAddressLabelAnchors(matches, text);
const spreadOrganisations: Stage = (matches, { text, documentType, canPropagateSpan }) =>
  propagateOrgConsistency(matches, text, documentType, { allowJudgment: true, canPropagateSpan });
const spreadShortForms: Stage = (matches, { text, documentType }) =>
  backfillOrgBracketAbbreviations(matches, text, documentType);

/** What the rules have to find without the model. */
const legacyCompletion = (...beforeNames: readonly Stage[]): readonly Stage[] => [
  (matches, { tableMatches }) => filterMatchesAgainstTableMatches(matches, tableMatches),
  (matches, { text, documentType }) => applyPrimaryPartyConsistency(matches, text, documentType),
  (matches, { text, documentType, canPropagateSpan }) =>
    propagateOrgConsistency(matches, text, documentType, { canPropagateSpan }),
  (matches, { text, documentType }) => backfillGlossaryAbbreviations(matches, text, documentType),
  ...beforeNames,
  (matches, { text }) => propagateNameConsistency(matches, text),
  (matches) => resolveOverlappingNameMatches(matches),
  (matches, { engine, text, documentType }) =>
    mainChainRescanWork(text, matches, documentType, (list) => engine.applyWorkspaceForceSkip(list)),
  anchorAddresses,
];

const COMPLETE_OCCURRENCES: readonly Stage[] = [
  (matches, { text, documentType }) => finalizeDetectedTextMatches(matches, text, documentType),
  (matches, { text, canPropagateSpan }) => documentOccurrenceWork(text, matches, { canPropagateSpan }),
  (matches, { engine }) => engine.applyWorkspaceForceSkip(matches),
  (matches, { text }) => settleCrossings(matches, text),
  maskFinally,
  splitMatches,
];

const REVIEW_STAGES: readonly Stage[] = [
  ...MERGE_SOURCES,
  (matches) => dropDocxLabelMatches(matches),
  (matches, { engine, text }) => engine.applyLearnedWhitelist(text, matches),
  readOfficialLetter,
  recomposeNames,
  (matches, { engine }) => engine.applyWorkspaceForceSkip(matches),
  inMode('default', [dropTableRepeats, anchorAddresses, spreadOrganisations, spreadShortForms]),
  inMode(
    'legacy',
    legacyCompletion((matches, { text }) => detectKinshipAndRoleNames(matches, text)),
  ),
  ...COMPLETE_OCCURRENCES,
];

const ONE_PASS_STAGES: readonly Stage[] = [
  ...MERGE_SOURCES,
  recomposeNames,
  readOfficialLetter,
  inMode('default', [dropTableRepeats, spreadOrganisations, spreadShortForms, anchorAddresses]),
  inMode('legacy', legacyCompletion()),
  ...COMPLETE_OCCURRENCES,
];

/** For a document that a person reviews next, or for one that is masked in one go. */
export async function completeDocxMatches(
  recognized: PIIMatch[],
  run: CompletionRun,
  purpose: 'review' | 'one-pass',
): Promise<PIIMatch[]> {
  const stages = purpose === 'review' ? REVIEW_STAGES : ONE_PASS_STAGES;
  return doInTurns(runStages(stages, recognized, run), () =>
    throwIfAborted(run.cancelSignal, TASK_CANCELLED_TEXT),
  );
}

function inMode(mode: 'default' | 'legacy', stages: readonly Stage[]): Stage {
  return (matches, run) =>
    isLegacyRuleMode() === (mode === 'legacy') ? runStages(stages, matches, run) : matches;
}
