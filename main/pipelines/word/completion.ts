// From the findings of the text recognition and of the tables to those of the whole document.

import { doInTurns } from '#main/base/long-work.ts';
import { dropAmountsInsideExclusions } from '#main/canonical/document-tables/word/amount-exclusions.ts';
import {
  dropMatchesOverlappingTableMatches,
  filterMatchesAgainstTableMatches,
  mergeJoinedMatches,
  mergeOverrideMatches,
  partNumbersAtCells,
} from '#main/canonical/document-tables/word/table-and-text-matches.ts';
import { backfillOrgBracketAbbreviations } from '#main/engine/consistency/org-abbreviations.ts';
import {
  anchorAddresses,
  inOrder,
  maskFinally,
  readOfficialLetter,
  type StagesOfModes,
  splitMatches,
  spreadOrganisations,
} from '#main/engine/detection-order.ts';
import { COMPLETE_NAMES, recomposeNames } from '#main/engine/rule-mode/rule-mode.ts';
import { type Stage as EngineStage, runStages, type StageRun } from '#main/engine/stages.ts';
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
const dropWhatTablesDeny: Stage = (matches, { tableMatches }) =>
  filterMatchesAgainstTableMatches(matches, tableMatches);
const spreadShortForms: Stage = (matches, { text, documentType }) =>
  backfillOrgBracketAbbreviations(matches, text, documentType);

const FINISH: readonly Stage[] = [
  (matches, { text }) => settleCrossings(matches, text),
  maskFinally,
  splitMatches,
];

const SOURCES = [...MERGE_SOURCES, (matches: PIIMatch[]) => dropDocxLabelMatches(matches)];
const REVIEW_STAGES: StagesOfModes<CompletionRun> = {
  model: inOrder({
    sources: SOURCES,
    agreement: [dropTableRepeats, anchorAddresses, spreadOrganisations, spreadShortForms],
    finish: FINISH,
  }),
  rules: inOrder({
    sources: SOURCES,
    patterns: [readOfficialLetter, recomposeNames],
    agreement: [dropWhatTablesDeny, ...COMPLETE_NAMES, anchorAddresses],
    finish: FINISH,
  }),
};

const ONE_PASS_STAGES: StagesOfModes<CompletionRun> = {
  model: inOrder({
    sources: MERGE_SOURCES,
    agreement: [dropTableRepeats, spreadOrganisations, spreadShortForms, anchorAddresses],
    finish: FINISH,
  }),
  rules: inOrder({
    sources: MERGE_SOURCES,
    patterns: [recomposeNames, readOfficialLetter],
    agreement: [dropWhatTablesDeny, ...COMPLETE_NAMES, anchorAddresses],
    finish: FINISH,
  }),
};

/** For a document that a person reviews next, or for one that is masked in one go. */
export async function completeDocxMatches(
  recognized: PIIMatch[],
  run: CompletionRun,
  purpose: 'review' | 'one-pass',
): Promise<PIIMatch[]> {
  const stages = purpose === 'review' ? REVIEW_STAGES : ONE_PASS_STAGES;
  return doInTurns(runStages(stages[run.engine.detectionMode], recognized, run), () =>
    throwIfAborted(run.cancelSignal, TASK_CANCELLED_TEXT),
  );
}
