// Which blocks of a rejected Markdown are worth writing again, literally: those whose text got lost, and those in which
// a masked text came back, be it only where one block follows another.

import { residueForm } from '../checks/residue-forms.ts';
import { readMarkdown } from '../checks/verification-text.ts';
import type { MarkdownRenderCandidate } from '../records/render-candidate.ts';
import type { CanonicalSanitization } from '../records/sanitization.ts';
import { residualOperationIds, residualOriginals } from './masked-document.ts';
import type { Evaluation } from './trials.ts';

/**
 * Joins two searches: blocks that hold a suspect unit, and blocks whose written text shows a
 * masked original. The set drops blocks found by both. An empty result tells withLiteralRetry that
 * a second rendering isn't worthwhile.
 */
export function suspectBlockIds(evaluation: Evaluation, sanitization: CanonicalSanitization): Set<string> {
  const { candidate, safety } = evaluation;
  const { blocks = [] } = candidate;
  const suspectUnits = suspectUnitIds(evaluation, sanitization);
  const holders = blocks.filter(({ unitIds }) => unitIds.some((unitId) => suspectUnits.has(unitId)));
  // An original whose residue form is empty must go, since every text includes the empty string
  // and every block would become suspect.
  const cameBack = residualOriginals(sanitization, safety.errors).map(residueForm).filter(Boolean);
  return new Set([...holders.map(({ blockId }) => blockId), ...blocksShowing(cameBack, candidate)]);
}

function suspectUnitIds(
  { structure, safety }: Evaluation,
  { document, ledger }: CanonicalSanitization,
): Set<string> {
  const missing = [...structure.missingUnitIndexes, ...(structure.missingBlockUnitIndexes ?? [])];
  const residual = residualOperationIds(safety.errors);
  // An entry counts as soon as one of its operations came back, and then all its anchors are
  // suspect.
  const anchors = ledger.entries.flatMap((entry) =>
    entry.operationIds.some((operationId) => residual.has(operationId)) ? entry.anchors : [],
  );
  return new Set([
    ...missing.map((index) => document.units[index].unitId),
    ...anchors.map(({ unitId }) => unitId),
  ]);
}

/**
 * Compares residue forms on both sides, so the originals must already have been through
 * residueForm.
 */
function blocksShowing(originals: readonly string[], candidate: MarkdownRenderCandidate): string[] {
  const { blocks = [] } = candidate;
  if (originals.length === 0) return [];
  const { textBetween } = readMarkdown(candidate);
  const texts = blocks.map(({ start, end }) => residueForm(textBetween(start, end)));
  const shows = (text: string) => originals.some((original) => text.includes(original));
  return blocks.flatMap(({ blockId, pageNumber }, index) => {
    const next = blocks[index + 1];
    // Neighbours are joined only within a page; a text parted by a page end is not looked for
    // here.
    if (next?.pageNumber === pageNumber) {
      // With the original 张三, the blocks 甲方张 and 三签字 show nothing alone, but joined they contain
      // it, so both are returned. An original that either block holds whole is not torn and is
      // left to the check below.
      const [text, nextText] = texts.slice(index);
      const isTorn = originals.some(
        (original) =>
          `${text}${nextText}`.includes(original) && !text.includes(original) && !nextText.includes(original),
      );
      if (isTorn) return [blockId, next.blockId];
    }
    return shows(texts[index]) ? [blockId] : [];
  });
}
