// The rule mode, for NER_DIRECT=0: in place of the name model, older rules guess names from surnames, roles and endings, and
// search the text again for what they have found. What only this mode needs stands in this folder, and this is its door.

import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { resolveOverlappingNameMatches } from '../names/dropped/overlapping-names.ts';
import { propagateNameConsistency } from '../names/known/name-consistency.ts';
import { propagateOrgConsistency } from '../names/known/org-consistency.ts';
import type { Stage } from '../stages.ts';
import type { StrategyContext } from '../strategies/base-strategy.ts';
import { applyFinalOrgBoundaryGate } from './completion/boundary-repair.ts';
import { FragmentRecomposer } from './completion/fragment-recomposer.ts';
import { backfillGlossaryAbbreviations } from './completion/glossary-abbreviations.ts';
import { detectKinshipAndRoleNames } from './completion/kinship-names.ts';
import { applyPrimaryPartyConsistency } from './completion/party-consistency.ts';
import { applyHighConfidenceRescanToMainChain } from './rescan/seed-rescan.ts';
import { RuleStrategy } from './strategies/rule-strategy.ts';

/** For any kind of document. The model isn't even started. */
export const readByRulesAlone = (text: string, context: StrategyContext): Promise<PIIMatch[]> =>
  new RuleStrategy().processAsync(text, context);

/** Organisations without the sentence around them that a rule took along. */
export function withoutSentences(matches: PIIMatch[]): PIIMatch[] {
  return applyFinalOrgBoundaryGate(matches);
}

export const recomposeNames: Stage = (matches, { text, documentType }) => {
  if (documentType === 'other') return matches;
  try {
    return [...matches, ...FragmentRecomposer(text, matches, { enabled: true })];
  } catch {
    // It only adds to what was found: a text is worth more without it than no result at all.
    return matches;
  }
};

/** Looks for what was found with confidence in the whole text again. */
export const searchAgain: Stage = (matches, { engine, text, documentType }) =>
  applyHighConfidenceRescanToMainChain(text, matches, documentType, (list) =>
    engine.applyWorkspaceForceSkip(list),
  );

export const COMPLETE_NAMES: readonly Stage[] = [
  (matches, { text, documentType }) => applyPrimaryPartyConsistency(matches, text, documentType),
  (matches, { text, documentType, canPropagateSpan }) =>
    propagateOrgConsistency(matches, text, documentType, { canPropagateSpan }),
  (matches, { text, documentType }) => backfillGlossaryAbbreviations(matches, text, documentType),
  (matches, { text }) => detectKinshipAndRoleNames(matches, text),
  (matches, { text }) => propagateNameConsistency(matches, text),
  (matches) => resolveOverlappingNameMatches(matches),
  searchAgain,
];
