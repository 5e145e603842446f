// Whoever reviewed a document read its text in one order. A layout that tells a page in another one may give a sum to
// the wrong person, so such a page is written as plain lines, in the order of the review.

import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import { groupBy } from '#shared/group-by.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import type { StructureLayoutBlock } from '../records/structure-layout.ts';

/** A stamp or a remark at the edge is read first by the one and last by the other. */
const MOST_RETURNS = 2;
/** Of the texts of a page. */
const MOST_RETURNING = 0.1;

export function withReviewedOrder(
  { units, text }: CanonicalDocumentSidecar,
  layout: readonly StructureLayoutBlock[],
): StructureLayoutBlock[] {
  const unitsOfPage = groupBy(units, canonicalUnitPageNumber);
  return [...groupBy(layout, ({ pageNumber }) => pageNumber)].flatMap(([pageNumber, blocks]) => {
    const reviewed = (unitsOfPage.get(pageNumber) ?? [])
      .filter((unit) => unit.text.trim() !== '')
      .sort((a, b) => a.globalStart - b.globalStart || a.order - b.order);
    return contradicts(blocks, reviewed) ? linesOf(reviewed, text, pageNumber) : blocks;
  });
}

function contradicts(
  blocks: readonly StructureLayoutBlock[],
  reviewed: readonly CanonicalSidecarUnit[],
): boolean {
  const rankOf = new Map(reviewed.map(({ unitId }, rank) => [unitId, rank]));
  const ranks = blocks.flatMap(unitIdsInOrder).flatMap((unitId) => rankOf.get(unitId) ?? []);
  const returns = ranks.filter((rank, index) => index > 0 && rank < ranks[index - 1]).length;
  return returns > MOST_RETURNS && returns > MOST_RETURNING * ranks.length;
}

function unitIdsInOrder({ table, unitIds }: StructureLayoutBlock): string[] {
  if (!table) return unitIds;
  return [...table.cells]
    .sort((a, b) => a.rowIndex - b.rowIndex || a.colIndex - b.colIndex)
    .flatMap((cell) => cell.unitIds);
}

function linesOf(
  units: readonly CanonicalSidecarUnit[],
  text: string,
  pageNumber: number,
): StructureLayoutBlock[] {
  const lines: string[][] = [];
  for (const [index, { unitId, globalStart }] of units.entries()) {
    const isSameLine = index > 0 && !text.slice(units[index - 1].globalEnd, globalStart).includes('\n');
    if (isSameLine) lines[lines.length - 1].push(unitId);
    else lines.push([unitId]);
  }
  return lines.map((unitIds, position) => ({
    blockId: `page-${pageNumber}-line-${position}`,
    pageNumber,
    kind: 'paragraph',
    unitIds,
    isReviewedLine: true,
  }));
}
