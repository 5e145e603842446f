// The Markdown of a document, written as its structure layout says.

import { tidyParagraphs } from '#main/markdown/copy/layout/block-texts.ts';
import { layoutItemsFromUnits } from '#main/markdown/copy/layout/layout-items.ts';
import { groupLayoutRows, type LayoutRow, textRows } from '#main/markdown/copy/layout/layout-rows.ts';
import { documentPageNumbers, measurePage } from '#main/markdown/copy/layout/page-metrics.ts';
import { pageNumberNoiseUnitIds } from '#main/markdown/copy/layout/page-number-noise.ts';
import { buildSensitiveBoundaryIndex } from '#main/markdown/copy/layout/sensitive-boundary.ts';
import { buildCanonicalStructureLayout } from '#main/markdown/copy/layout/structure-layout.ts';
import type { MarkdownRenderCandidate } from '#main/markdown/copy/records/render-candidate.ts';
import type { StructureLayoutBlock } from '#main/markdown/copy/records/structure-layout.ts';
import { groupBy } from '#shared/group-by.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { PageWriter } from './page-writer.ts';
import { type BlockSource, readBlock } from './read-blocks.ts';

export type CanonicalMarkdown = Omit<MarkdownRenderCandidate, 'renderer' | 'sourceKind' | 'durationMs'>;

export interface CanonicalMarkdownOptions {
  /**
   * Takes the place of the layout that would be built from the document. Its unit ids must be
   * those of the document's units.
   */
  layout?: readonly StructureLayoutBlock[];
  literalBlockIds?: ReadonlySet<string>;
  preserveSourcePages?: boolean;
}

/**
 * Two views of the document meet here page by page: the rows, built from the places of its units,
 * supply the measures, and the layout supplies the blocks to write.
 */
export function renderCanonicalMarkdown(
  document: CanonicalDocumentSidecar,
  reviewedTexts: readonly string[],
  options: CanonicalMarkdownOptions = {},
): CanonicalMarkdown {
  if (document.units.length === 0) return withoutStructure(document.text);
  const index = buildSensitiveBoundaryIndex(reviewedTexts);
  const items = layoutItemsFromUnits(document);
  const rows = groupBy(groupLayoutRows(items, index), ({ pageNumber }) => pageNumber);
  const layout = options.layout ?? buildCanonicalStructureLayout(document);
  const blocks = groupBy(layout, ({ pageNumber }) => pageNumber);
  const noise = pageNumberNoiseUnitIds(document);
  // A block goes only if all its units are page numbers; one that also holds other text stays
  // whole. A block without units is left out too, since every is true for an empty list.
  const isNoise = ({ unitIds }: StructureLayoutBlock) => unitIds.every((id) => noise.has(id));
  const tableUnitIds = new Set(
    layout.filter(({ kind }) => kind === 'table').flatMap(({ unitIds }) => unitIds),
  );
  // Filled by the callback while the loop runs, so it is complete only after the last page.
  const listMarkerUnitIds: string[] = [];
  const source: BlockSource = {
    itemsByUnitId: new Map(items.map((item) => [item.unitId, item])),
    index,
    literalBlockIds: options.literalBlockIds ?? new Set(),
    onListMarker: (unitId) => void listMarkerUnitIds.push(unitId),
  };

  const pageNumbers = documentPageNumbers(document);
  // One writer serves all pages, so that a paragraph can run on over a page break and the offsets
  // count from the start of the whole Markdown.
  const writer = new PageWriter(index, options.preserveSourcePages === true);
  for (const pageNumber of pageNumbers) {
    // A page whose blocks are all left out is still handed to the writer, with an empty list.
    const pageBlocks = (blocks.get(pageNumber) ?? []).filter((block) => !isNoise(block));
    const metrics = measurePage(
      document,
      pageNumber,
      textRows(inOrder(rows.get(pageNumber) ?? []), tableUnitIds),
    );
    // A block for which readBlock returns nothing is dropped here.
    writer.add({
      pageNumber,
      metrics,
      blocks: pageBlocks.flatMap((block) => readBlock(block, source) ?? []),
    });
  }
  // One reviewed line anywhere in the layout is enough for the warning about the order.
  const isReordered = layout.some(({ isReviewedLine }) => isReviewedLine);
  // Read after the loop, when the writer holds the blocks of all pages. Two simplified blocks give
  // "canonical-local-simplified:2".
  const simplifiedCount = writer.blocks.filter(({ simplified }) => simplified).length;
  return {
    markdown: writer.markdown,
    pageNumbers,
    nonBlankPageNumbers: writer.pageSpans.map(({ pageNumber }) => pageNumber),
    pageSpans: writer.pageSpans,
    blocks: writer.blocks,
    omittedPageNumberUnitIds: layout.filter(isNoise).flatMap(({ unitIds }) => unitIds),
    listMarkerReserializedUnitIds: listMarkerUnitIds,
    warnings: [
      ...(items.some(({ hasRect }) => !hasRect) ? ['canonical-unit-without-rect-fell-back-to-order'] : []),
      ...(isReordered ? ['canonical-reviewed-order:1'] : []),
      ...(simplifiedCount > 0 ? [`canonical-local-simplified:${simplifiedCount}`] : []),
    ],
  };
}

/**
 * Treats the whole text as page 1, with one span from 0 to its end. If nothing is left after
 * tidying, there are no pages and no spans, but the warning still stands.
 */
function withoutStructure(text: string): CanonicalMarkdown {
  const markdown = tidyParagraphs(text);
  const pages = markdown ? [1] : [];
  return {
    markdown,
    pageNumbers: pages,
    nonBlankPageNumbers: pages,
    pageSpans: pages.map((pageNumber) => ({ pageNumber, start: 0, end: markdown.length })),
    blocks: [],
    omittedPageNumberUnitIds: [],
    listMarkerReserializedUnitIds: [],
    warnings: ['canonical-document-empty'],
  };
}

/**
 * Sorts a copy from top to bottom, as the grouped rows may come in another order; rows at the same
 * height follow the reading order.
 */
const inOrder = (rows: readonly LayoutRow[]) => [...rows].sort((a, b) => a.y - b.y || a.order - b.order);
