// The findings of the text that was read in a picture.
import { doInTurns } from '#main/base/long-work.ts';
import { propagateOrgConsistency } from '#main/engine/consistency/org-consistency.ts';
import { isLegacyRuleMode } from '#main/engine/detection-mode.ts';
import { applyAddressLabelAnchors } from '#main/engine/finishing/address-anchors.ts';
import { finalizeDetectedTextMatches } from '#main/engine/finishing/match-filters.ts';
import type { TextRecognitionCore } from '#main/engine/recognition-core.ts';
import { mainChainRescanWork } from '#main/engine/rescan/seed-rescan.ts';
import type { DocumentTypeDetection } from '#main/engine/routing/document-type-router.ts';
import { runStages, type Stage, type StageEngine } from '#main/engine/stages.ts';
import { documentOccurrenceWork } from '#main/entities/document-occurrences.ts';
import { applyLawyerLetterPatterns } from '#main/entities/lawyer-letter/lawyer-letter-patterns.ts';
import { TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { DocumentOptions } from '../document-options.ts';
import { applyEvidenceScreenshotPatterns } from '../pdf/text/detection/evidence-patterns.ts';

export interface PictureTextEngine extends StageEngine {
  readonly textRecognitionCore: TextRecognitionCore;
}

export interface PictureTextFindings {
  matches: PIIMatch[];
  detection: DocumentTypeDetection;
  isScreenshot: boolean;
}

const forceSkip: Stage = (matches, { engine }) => engine.applyWorkspaceForceSkip(matches);

const STAGES: readonly Stage[] = [
  (matches, { text, documentType }) =>
    isLegacyRuleMode() && documentType === 'official_letter'
      ? applyLawyerLetterPatterns(text, matches)
      : matches,
  (matches, { engine, text }) => engine.applyLearnedWhitelist(text, matches),
  forceSkip,
  (matches, { engine, text, documentType }) =>
    isLegacyRuleMode()
      ? mainChainRescanWork(text, matches, documentType, (list) => engine.applyWorkspaceForceSkip(list))
      : matches,
  (matches, { text }) => (isLegacyRuleMode() ? applyAddressLabelAnchors(matches, text) : matches),
  (matches, { text, documentType }) =>
    propagateOrgConsistency(matches, text, documentType, { allowJudgment: true }),
  (matches, { text, documentType }) => finalizeDetectedTextMatches(matches, text, documentType),
  (matches, { text }) => documentOccurrenceWork(text, matches),
  forceSkip,
];

export async function detectPictureText(
  engine: PictureTextEngine,
  text: string,
  fileName: string,
  { overrideDocType, hint, cancelSignal }: DocumentOptions,
): Promise<PictureTextFindings> {
  const request = { text, fileName, overrideDocType, routeHint: hint, cancelSignal };
  const { detection, matches: recognized } = await engine.textRecognitionCore.recognize(request);
  const { matches, hinted } = applyEvidenceScreenshotPatterns(text, recognized, detection, { hint });
  const work = runStages(STAGES, matches, { engine, text, fileName, documentType: detection.type });
  const found = await doInTurns(work, () => throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT));
  return { matches: found, detection, isScreenshot: hinted };
}
