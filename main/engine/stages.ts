// From the first findings of a text to its finished ones. Each kind of document has its own list of steps; what the
// lists share stands here.

import type { LongWork } from '#main/base/long-work.ts';
import { applyLawyerLetterPatterns } from '#main/entities/lawyer-letter/lawyer-letter-patterns.ts';
import { FragmentRecomposer } from '#main/entities/people/fragment-recomposer.ts';
import type { DocumentType } from '#shared/document-type.ts';
import { withoutRepeatedLabel } from '#shared/entities/masked-text.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isLegacyRuleMode } from './detection-mode.ts';
import { withFinalMask } from './finishing/match-masks.ts';
import { splitMatchToGranular } from './granular-split/granular-split.ts';
import { detectDocumentType } from './granular-split/split-document-type.ts';
import { shouldApplyOfficialLetterPatterns } from './routing/official-letter-gate.ts';

/** What the task decides about its findings. */
export interface StageEngine {
  readonly featureFlags: { fragmentRecomposer: boolean };
  applyLearnedWhitelist(text: string, matches: PIIMatch[]): PIIMatch[];
  applyWorkspaceForceSkip(matches: PIIMatch[]): PIIMatch[];
}

export interface StageRun {
  engine: StageEngine;
  text: string;
  fileName: string;
  /** As the router chose it. */
  documentType: DocumentType;
}

export type Stage<Run = StageRun> = (matches: PIIMatch[], run: Run) => PIIMatch[] | LongWork<PIIMatch[]>;

export function* runStages<Run>(
  stages: readonly Stage<Run>[],
  recognized: PIIMatch[],
  run: Run,
): LongWork<PIIMatch[]> {
  let matches = recognized;
  for (const stage of stages) {
    const next = stage(matches, run);
    matches = Array.isArray(next) ? next : yield* next;
    yield;
  }
  return matches;
}

export const readOfficialLetter: Stage = (matches, { text, fileName, documentType }) => {
  const isLetter =
    isLegacyRuleMode() &&
    documentType === 'official_letter' &&
    shouldApplyOfficialLetterPatterns(text, fileName);
  return isLetter ? applyLawyerLetterPatterns(text, matches) : matches;
};

export const recomposeNames: Stage = (matches, { engine, text, documentType }) => {
  if (!isLegacyRuleMode() || documentType === 'other' || !engine.featureFlags.fragmentRecomposer)
    return matches;
  const debug = process.env.DEBUG_MASK === '1';
  const options = { enabled: true, maxAdd: 150, requireContext: true, debug };
  try {
    return [...matches, ...FragmentRecomposer(text, matches, options)];
  } catch {
    // It only adds to what was found: a text is worth more without it than no result at all.
    return matches;
  }
};

export const maskFinally: Stage = (matches, { text }) =>
  matches.map((match) => {
    const { masked, ...rest } = withFinalMask(match);
    return { ...rest, masked: withoutRepeatedLabel(masked, text, match.position.start) };
  });

export const splitMatches: Stage = function* (matches, { text }) {
  const documentType = detectDocumentType(text);
  const pieces: PIIMatch[] = [];
  for (const match of matches) {
    pieces.push(...splitMatchToGranular(match, text, documentType));
    yield;
  }
  return pieces;
};
