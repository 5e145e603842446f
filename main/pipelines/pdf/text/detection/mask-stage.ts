// From the findings of the single pages to those of the whole document.
import { doInTurns } from '#main/base/long-work.ts';
import { propagateNameConsistency } from '#main/engine/consistency/name-consistency.ts';
import { propagateOrgConsistency } from '#main/engine/consistency/org-consistency.ts';
import { isLegacyRuleMode } from '#main/engine/detection-mode.ts';
import { applyAddressLabelAnchors } from '#main/engine/finishing/address-anchors.ts';
import { finalizeDetectedTextMatches } from '#main/engine/finishing/match-filters.ts';
import { mainChainRescanWork } from '#main/engine/rescan/seed-rescan.ts';
import { readOfficialLetter, runStages, type Stage, type StageRun } from '#main/engine/stages.ts';
import { documentOccurrenceWork } from '#main/entities/document-occurrences.ts';
import { Pseudonymizer } from '#main/office/pseudonyms/pseudonymizer.ts';
import type { DocumentType } from '#shared/document-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { PdfText } from '../pdf-text.ts';
import { type TextPdfRun, throwIfCancelled } from '../text-pdf-run.ts';
import { completeCrossLineOrgSuffix } from './cross-line-suffix.ts';

type MaskStage = Stage<StageRun & PdfText>;

const dropForceSkipped: Stage = (matches, { engine }) => engine.applyWorkspaceForceSkip(matches);

/** What the task's own rules add and take away. */
export const TASK_RULE_STAGES: readonly Stage[] = [
  (matches, { engine, text }) => engine.applyLearnedWhitelist(text, matches),
  readOfficialLetter,
  dropForceSkipped,
];

/** What the rules have to find without the model. */
export const LEGACY_RULE_STAGES: readonly Stage[] = [
  (matches, { engine, text, documentType }) =>
    mainChainRescanWork(text, matches, documentType, (list) => engine.applyWorkspaceForceSkip(list)),
  (matches, { text }) => applyAddressLabelAnchors(matches, text),
];

const CONSISTENCY_STAGES: readonly MaskStage[] = [
  (matches, { text, index, isWithinSameCell }) =>
    completeCrossLineOrgSuffix(matches, text, index.pageOffsets, isWithinSameCell).matches,
  (matches, { text, documentType, index, isWithinSameCell }) =>
    propagateOrgConsistency(matches, text, documentType, {
      allowJudgment: true,
      pageStarts: index.pageOffsets,
      canPropagateSpan: isWithinSameCell,
    }),
  (matches, { text }) => propagateNameConsistency(matches, text),
];

const STAGES: readonly MaskStage[] = [
  ...TASK_RULE_STAGES,
  (matches, run) => runStages(isLegacyRuleMode() ? LEGACY_RULE_STAGES : CONSISTENCY_STAGES, matches, run),
  (matches, { text, documentType }) => finalizeDetectedTextMatches(matches, text, documentType),
  (matches, { text, isWithinSameCell }) =>
    documentOccurrenceWork(text, matches, { canPropagateSpan: isWithinSameCell }),
  dropForceSkipped,
];

export async function runMaskStage(
  run: TextPdfRun,
  pdf: PdfText,
  found: PIIMatch[],
  documentType: DocumentType,
): Promise<PIIMatch[]> {
  const { engine, fileName, options } = run;
  const message = `检测到${found.length}个实体`;
  run.report({ totalPages: pdf.pages.length, currentPage: 0, percent: 50, stage: 'mask', message });
  const work = runStages(STAGES, found, { ...pdf, engine, fileName, documentType });
  const matches = await doInTurns(work, () => throwIfCancelled(run));
  return options.enablePseudonymization ? new Pseudonymizer().apply(matches) : matches;
}
