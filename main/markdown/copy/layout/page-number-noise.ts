// Page numbers that the pages carry for themselves. In a running text they would only cut sentences.

import { groupBy } from '#shared/group-by.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import { layoutItemsFromUnits } from './layout-items.ts';
import { groupLayoutRows } from './layout-rows.ts';
import { measurePage } from './page-metrics.ts';
import { isPageNumberRow } from './row-kinds.ts';
import { buildSensitiveBoundaryIndex } from './sensitive-boundary.ts';
import { pageNumberOf } from './text-tests.ts';

/** On so many pages, numbers that count up with the pages are no chance. */
const LEAST_PAGES = 3;

/** Word files say which of their texts stand on every page. */
export const isRunningPageNumber = ({ sourceRegion, text }: CanonicalSidecarUnit): boolean =>
  (sourceRegion === 'header' || sourceRegion === 'footer') && pageNumberOf(text) !== undefined;

export function pageNumberNoiseUnitIds(document: CanonicalDocumentSidecar): Set<string> {
  const rows = groupLayoutRows(layoutItemsFromUnits(document), buildSensitiveBoundaryIndex([]));
  const candidates = [...groupBy(rows, ({ pageNumber }) => pageNumber)].flatMap(([pageNumber, pageRows]) => {
    const metrics = measurePage(document, pageNumber, pageRows);
    const numbers = pageRows.filter((row) => isPageNumberRow(row, metrics));
    // A page that shows nothing else may be about the number.
    if (numbers.length === pageRows.length) return [];
    return numbers.map(({ text, items }) => {
      const offset = pageNumberOf(text)! - pageNumber;
      return { pageNumber, offset, unitIds: items.map(({ unitId }) => unitId) };
    });
  });
  const confirmed = [...groupBy(candidates, ({ offset }) => offset)].filter(
    ([offset, found]) =>
      offset === 0 || new Set(found.map(({ pageNumber }) => pageNumber)).size >= LEAST_PAGES,
  );
  return new Set([
    ...confirmed.flatMap(([, found]) => found.flatMap(({ unitIds }) => unitIds)),
    ...document.units.filter(isRunningPageNumber).map(({ unitId }) => unitId),
  ]);
}
