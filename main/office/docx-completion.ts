// From the findings of the text recognition and of the tables to those of the whole document.
import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import { maskAddressByRegion } from '../../src/shared/entities/masked-text.ts';
import type { PIIMatch } from '../../src/shared/entities/pii-match.ts';
import {
  applyAddressLabelAnchors,
  dropAmountsInsideExclusions,
  dropMatchesOverlappingTableMatches,
  filterMatchesAgainstTableMatches,
  mergeOverrideMatches,
  resolveOverlappingNameMatches,
} from '../canonical/tables/table-text-reconcile.ts';
import type { DesensitizationEngine } from '../engine/desensitization-engine.ts';
import { isLegacyRuleMode } from '../engine/detection-mode.ts';
import type { DocumentType } from '../engine/document-type-router.ts';
import { detectKinshipAndRoleNames, propagateNameConsistency } from '../engine/name-consistency.ts';
import {
  backfillGlossaryAbbreviations,
  backfillOrgBracketAbbreviations,
} from '../engine/org-abbreviations.ts';
import { propagateOrgConsistency } from '../engine/org-consistency.ts';
import { applyPrimaryPartyConsistency } from '../engine/party-consistency.ts';
import { completeDocumentEntityOccurrences } from '../entities/document-occurrences.ts';
import { FragmentRecomposer } from '../entities/fragment-recomposer.ts';
import { applyLawyerLetterPatterns } from '../entities/lawyer-letter-patterns.ts';
import { maskOrgNameStarContext } from '../entities/org-mask.ts';
import { dropDocxLabelMatches } from './docx-label-matches.ts';
import { throwIfCancelled } from './docx-pictures.ts';

export type CompletionEngine = Pick<
  DesensitizationEngine,
  | 'featureFlags'
  | 'applyLearnedWhitelist'
  | 'applyWorkspaceForceSkip'
  | 'applyHighConfidenceRescanToMainChain'
  | 'shouldApplyOfficialLetterPatterns'
  | 'finalizeDetectedTextMatches'
  | 'detectDocumentType'
  | 'splitMatchToGranular'
>;

export interface CompletionRun {
  engine: CompletionEngine;
  /** The text that all positions index. */
  text: string;
  fileName: string;
  documentType: DocumentType;
  tableMatches: PIIMatch[];
  amountExclusions: PIIMatch[];
  labeledAmounts: PIIMatch[];
  /** Whether a span stays inside one paragraph. */
  canPropagateSpan: (start: number, end: number) => boolean;
  cancelSignal?: AbortSignal;
}

type Stage = (matches: PIIMatch[], run: CompletionRun) => PIIMatch[];

const MERGE_SOURCES: readonly Stage[] = [
  (matches, { tableMatches }) => mergeOverrideMatches(matches, tableMatches),
  (matches, { labeledAmounts }) => mergeOverrideMatches(matches, labeledAmounts),
  (matches, { amountExclusions }) => dropAmountsInsideExclusions(matches, amountExclusions),
];

const dropTableRepeats: Stage = (matches, { tableMatches }) =>
  dropMatchesOverlappingTableMatches(matches, tableMatches);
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
    engine.applyHighConfidenceRescanToMainChain(text, matches, documentType),
  anchorAddresses,
];

const COMPLETE_OCCURRENCES: readonly Stage[] = [
  (matches, { engine, text, documentType }) =>
    engine.finalizeDetectedTextMatches(matches, text, documentType),
  (matches, { text, canPropagateSpan }) =>
    completeDocumentEntityOccurrences(text, matches, { canPropagateSpan }),
  (matches, { engine }) => engine.applyWorkspaceForceSkip(matches),
  (matches) => matches.map(withDisplayMask),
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

const MATCHES_PER_TURN = 250;
const ADDRESS_TYPES: ReadonlySet<string> = new Set(['address', 'address_label', 'address_inline']);

/** For a document that a person reviews next, or for one that is masked in one go. */
export async function completeDocxMatches(
  recognized: PIIMatch[],
  run: CompletionRun,
  purpose: 'review' | 'one-pass',
): Promise<PIIMatch[]> {
  const stages = purpose === 'review' ? REVIEW_STAGES : ONE_PASS_STAGES;
  const completed = stages.reduce((matches, stage) => stage(matches, run), recognized);
  const { engine, text, cancelSignal } = run;
  const documentType = engine.detectDocumentType(text);
  const pieces: PIIMatch[] = [];
  for (const [index, match] of completed.entries()) {
    pieces.push(...engine.splitMatchToGranular(match, text, documentType));
    if ((index + 1) % MATCHES_PER_TURN !== 0) continue;
    await yieldToEventLoop();
    throwIfCancelled(cancelSignal);
  }
  return pieces;
}

function inMode(mode: 'default' | 'legacy', stages: readonly Stage[]): Stage {
  return (matches, run) =>
    isLegacyRuleMode() === (mode === 'legacy')
      ? stages.reduce((current, stage) => stage(current, run), matches)
      : matches;
}

function readOfficialLetter(
  matches: PIIMatch[],
  { engine, text, fileName, documentType }: CompletionRun,
): PIIMatch[] {
  const isLetter =
    isLegacyRuleMode() &&
    documentType === 'official_letter' &&
    engine.shouldApplyOfficialLetterPatterns(text, fileName);
  return isLetter ? applyLawyerLetterPatterns(text, matches) : matches;
}

function recomposeNames(matches: PIIMatch[], { engine, text, documentType }: CompletionRun): PIIMatch[] {
  if (!isLegacyRuleMode() || documentType === 'other' || !engine.featureFlags.fragmentRecomposer)
    return matches;
  try {
    const options = { enabled: true, maxAdd: 150, requireContext: true };
    return [...matches, ...FragmentRecomposer(text, matches, options)];
  } catch {
    // It only adds to what was found.
    return matches;
  }
}

function withDisplayMask(match: PIIMatch): PIIMatch {
  if (!match.original || match.meta?.pseudonym) return match;
  if (match.type === 'org_name') return { ...match, masked: maskOrgNameStarContext(match.original) };
  return ADDRESS_TYPES.has(match.type) ? { ...match, masked: maskAddressByRegion(match.original) } : match;
}
