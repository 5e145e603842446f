// Numbers and titles that the pages carry for themselves. In a running text they would only cut sentences.

import { bottomOf } from '#shared/geometry/box-math.ts';
import { groupBy } from '#shared/group-by.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import { isNote, layoutItemsFromUnits } from './layout-items.ts';
import { groupLayoutRows, type LayoutRow } from './layout-rows.ts';
import { measurePage, type PageMetrics } from './page-metrics.ts';
import { isPageNumberRow } from './row-kinds.ts';
import { buildSensitiveBoundaryIndex } from './sensitive-boundary.ts';
import { pageNumberOf } from './text-tests.ts';

/** On so many pages, numbers that count up with the pages are no chance. */
const LEAST_PAGES = 3;
/** The part of a page's height that is above its text, and below it. */
const EDGE = 0.085;

interface Page {
  pageNumber: number;
  rows: readonly LayoutRow[];
  metrics: PageMetrics;
}

/** Word files say which of their texts stand on every page. */
export const isRunningPageNumber = ({ sourceRegion, text }: CanonicalSidecarUnit): boolean =>
  (sourceRegion === 'header' || sourceRegion === 'footer') && pageNumberOf(text) !== undefined;

export function pageNumberNoiseUnitIds(document: CanonicalDocumentSidecar): Set<string> {
  const rows = groupLayoutRows(layoutItemsFromUnits(document), buildSensitiveBoundaryIndex([]));
  const pages = [...groupBy(rows, ({ pageNumber }) => pageNumber)].map(([pageNumber, pageRows]) => ({
    pageNumber,
    rows: pageRows,
    metrics: measurePage(document, pageNumber, pageRows),
  }));
  const noise = new Set([...countedNumbers(pages), ...repeatedLines(pages)]);
  return new Set([
    ...pages
      // A page that shows nothing else may be about it.
      .filter((page) => !page.rows.every((row) => noise.has(row)))
      .flatMap((page) => page.rows.filter((row) => noise.has(row)))
      .flatMap(({ items }) => items.map(({ unitId }) => unitId)),
    ...document.units.filter(isRunningPageNumber).map(({ unitId }) => unitId),
  ]);
}

function countedNumbers(pages: readonly Page[]): LayoutRow[] {
  const candidates = pages.flatMap(({ pageNumber, rows, metrics }) => {
    const numbers = rows.filter((row) => isPageNumberRow(row, metrics));
    if (numbers.length === rows.length) return [];
    return numbers.map((row) => ({ row, pageNumber, offset: pageNumberOf(row.text)! - pageNumber }));
  });
  return [...groupBy(candidates, ({ offset }) => offset)]
    .filter(
      ([offset, found]) =>
        offset === 0 || new Set(found.map(({ pageNumber }) => pageNumber)).size >= LEAST_PAGES,
    )
    .flatMap(([, found]) => found.map(({ row }) => row));
}

/** The title or the company at the edge of every page. The first one stays. */
function repeatedLines(pages: readonly Page[]): LayoutRow[] {
  const atEdges = pages.flatMap(({ rows, metrics: { height } }) =>
    rows.filter(
      (row) =>
        row.items.every((item) => item.hasRect && !item.vectorTableCell && !isNote(item)) &&
        (bottomOf(row) <= EDGE * height || row.y >= (1 - EDGE) * height),
    ),
  );
  return [...groupBy(atEdges, ({ text }) => text).values()].flatMap(([first, ...others]) =>
    others.filter((row) => row.pageNumber !== first.pageNumber && Math.abs(row.y - first.y) <= first.height),
  );
}
