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
import {
  anchorAddresses,
  inOrder,
  readOfficialLetter,
  type StagesOfModes,
  splitMatches,
  spreadOrganisations,
} from '#main/engine/detection-order.ts';
import { backfillOrgBracketAbbreviations } from '#main/engine/names/known/org-abbreviations.ts';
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
const spreadShortForms: Stage = (matches, { text }) => backfillOrgBracketAbbreviations(matches, text);

const FINISH: readonly Stage[] = [(matches, { text }) => settleCrossings(matches, text), splitMatches];

const stagesWith = (sources: readonly Stage[]): StagesOfModes<CompletionRun> => ({
  model: inOrder({
    sources,
    agreement: [dropTableRepeats, anchorAddresses, spreadOrganisations, spreadShortForms],
    finish: FINISH,
  }),
  rules: inOrder({
    sources,
    patterns: [readOfficialLetter, recomposeNames],
    agreement: [dropWhatTablesDeny, ...COMPLETE_NAMES, anchorAddresses],
    finish: FINISH,
  }),
});

const STAGES = {
  review: stagesWith([...MERGE_SOURCES, dropDocxLabelMatches]),
  // Without a review a label that was taken for a name stays masked: it may hold one.
  'one-pass': stagesWith(MERGE_SOURCES),
};

/** For a document that a person reviews next, or for one that is masked in one go. */
export async function completeDocxMatches(
  recognized: PIIMatch[],
  run: CompletionRun,
  purpose: keyof typeof STAGES,
): Promise<PIIMatch[]> {
  return doInTurns(runStages(STAGES[purpose][run.engine.detectionMode], recognized, run), () =>
    throwIfAborted(run.cancelSignal, TASK_CANCELLED_TEXT),
  );
}
