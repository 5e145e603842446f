/*
 * Turns the units of a document into blocks that name them by id. Units become items and items
 * become rows for the whole document at once; both are then split by page, and each page is
 * classified on its own. The order is compared with the review last, since that needs the finished
 * blocks.
 */
import { groupBy } from '#shared/group-by.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import type { StructureLayoutBlock } from '../records/structure-layout.ts';
import { layoutItemsFromUnits } from './layout-items.ts';
import { groupLayoutRows } from './layout-rows.ts';
import { classifyPageBlocks, type PageBlock } from './page-blocks.ts';
import { documentPageNumbers } from './page-metrics.ts';
import { withReviewedOrder } from './reviewed-order.ts';
import { buildSensitiveBoundaryIndex } from './sensitive-boundary.ts';

/** The structure alone, without texts, so that it also fits the masked copy of the document. */
export function buildCanonicalStructureLayout(document: CanonicalDocumentSidecar): StructureLayoutBlock[] {
  if (document.units.length === 0) return [];
  // With no reviewed texts the index never asks for a blank, so rows are joined by gaps and words
  // alone.
  const index = buildSensitiveBoundaryIndex([]);
  const items = layoutItemsFromUnits(document);
  const itemsByPage = groupBy(items, ({ pageNumber }) => pageNumber);
  const rowsByPage = groupBy(groupLayoutRows(items, index), ({ pageNumber }) => pageNumber);
  const layout = documentPageNumbers(document).flatMap((pageNumber) =>
    classifyPageBlocks(
      document,
      pageNumber,
      rowsByPage.get(pageNumber) ?? [],
      itemsByPage.get(pageNumber) ?? [],
      index,
    ).map((block, position) => structureOf(block, pageNumber, position)),
  );
  return withReviewedOrder(document, layout);
}

function structureOf(
  { kind, unitIds, virtualColumnCount, headingLevel, table }: PageBlock,
  pageNumber: number,
  position: number,
): StructureLayoutBlock {
  // A unit may be named twice in a block; the set keeps its first place. Positions start at 0 on
  // each page.
  return {
    blockId: `page-${pageNumber}-block-${position}`,
    pageNumber,
    kind,
    unitIds: [...new Set(unitIds)],
    ...(virtualColumnCount && { virtualColumnCount }),
    ...(headingLevel && { headingLevel }),
    ...(table && { table }),
  };
}
