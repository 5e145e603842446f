// From the findings of the single pages to those of the whole document.
import { doInTurns } from '#main/base/long-work.ts';
import {
  anchorAddresses,
  inOrder,
  readOfficialLetter,
  type StagesOfModes,
  spreadOrganisations,
} from '#main/engine/detection-order.ts';
import { propagateNameConsistency } from '#main/engine/names/known/name-consistency.ts';
import { searchAgain } from '#main/engine/rule-mode/rule-mode.ts';
import { runStages, type Stage, type StageRun } from '#main/engine/stages.ts';
import type { DocumentType } from '#shared/document-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { PdfText } from '../pdf-text.ts';
import { type TextPdfRun, throwIfCancelled } from '../text-pdf-run.ts';
import { completeCrossLineOrgSuffix } from './cross-line-suffix.ts';

type MaskRun = StageRun & PdfText;

const completeSuffixes: Stage<MaskRun> = (matches, { text, index, isWithinSameCell }) =>
  completeCrossLineOrgSuffix(matches, text, index.pageOffsets, isWithinSameCell).matches;
const spreadNames: Stage = (matches, { text }) => propagateNameConsistency(matches, text);

const STAGES: StagesOfModes<MaskRun> = {
  model: inOrder({ agreement: [completeSuffixes, spreadOrganisations, spreadNames] }),
  rules: inOrder({ patterns: [readOfficialLetter], agreement: [searchAgain, anchorAddresses] }),
};

export async function runMaskStage(
  run: TextPdfRun,
  pdf: PdfText,
  found: PIIMatch[],
  documentType: DocumentType,
): Promise<PIIMatch[]> {
  const { engine, fileName } = run;
  const message = `检测到${found.length}个实体`;
  run.report({ totalPages: pdf.pages.length, currentPage: 0, percent: 50, stage: 'mask', message });
  const pageStarts = pdf.index.pageOffsets;
  const canPropagateSpan = pdf.isWithinSameCell;
  const maskRun = { ...pdf, engine, fileName, documentType, pageStarts, canPropagateSpan };
  const work = runStages(STAGES[engine.detectionMode], found, maskRun);
  return doInTurns(work, () => throwIfCancelled(run));
}
