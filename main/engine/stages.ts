// From the first findings of a text to its finished ones. Each kind of document has its own list of steps; what the
// lists share stands here.
import { withoutRepeatedLabel } from '../../src/shared/entities/masked-text.ts';
import type { PIIMatch } from '../../src/shared/entities/pii-match.ts';
import { FragmentRecomposer } from '../entities/fragment-recomposer.ts';
import { applyLawyerLetterPatterns } from '../entities/lawyer-letter-patterns.ts';
import type { LongWork } from '../shell/base/long-work.ts';
import type { DesensitizationEngine } from './desensitization-engine.ts';
import { isLegacyRuleMode } from './detection-mode.ts';
import type { DocumentType } from './document-type-router.ts';
import { splitMatchToGranular } from './granular-split/granular-split.ts';
import { detectDocumentType } from './granular-split/split-document-type.ts';
import { withFinalMask } from './match-masks.ts';
import { shouldApplyOfficialLetterPatterns } from './official-letter-gate.ts';

export interface StageRun {
  engine: Pick<DesensitizationEngine, 'featureFlags'>;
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
