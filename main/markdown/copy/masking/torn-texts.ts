// Beside a table cell of several lines stands the text of its neighbours, and a PDF has it between them. Whoever looked
// for names in that text saw no name there, but the copy puts the lines of a cell together again.

import { groupBy } from '#shared/group-by.ts';
import type { CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import type { ReviewedOperation } from '../review/reviewed-operations.ts';
import { compactCompareText } from '../text-forms.ts';
import type { OperationOccurrence } from './resolution-context.ts';
import { cellOf } from './unit-cells.ts';
import { searchUnits } from './unit-search.ts';

/** One character stands everywhere. */
const LEAST_LENGTH = 2;

/**
 * The places where a table cell shows a text that was reviewed elsewhere.
 * @param units In reading order.
 */
export function findTornTexts(
  units: readonly CanonicalSidecarUnit[],
  operations: readonly ReviewedOperation[],
): OperationOccurrence[] {
  const cells = [...groupBy(units.keys(), (index) => cellOf(units[index]))].filter(
    ([cell, lines]) => cell !== undefined && lines.length > 1 && lines.at(-1)! - lines[0] >= lines.length,
  );
  if (cells.length === 0) return [];
  const placeOf = new Map(
    cells.flatMap(([cell, lines]) => lines.map((index) => [units[index].unitId, { cell, index }])),
  );
  const byForm = groupBy(
    operations.filter(({ manualGeometricAnchor }) => !manualGeometricAnchor),
    ({ original }) => compactCompareText(original),
  );
  const forms = [...byForm.keys()].filter(({ length }) => length >= LEAST_LENGTH);
  const lines = cells.flatMap(([, indexes]) => indexes.map((index) => units[index]));
  const search = searchUnits(lines, forms, 'document-text');
  return forms.flatMap((form) =>
    search.placesOf(form).flatMap(({ anchors }) => {
      const places = anchors.map(({ unitId }) => placeOf.get(unitId)!);
      const isInOneCell = places.every(({ cell }) => cell === places[0].cell);
      const isTorn = places.some(({ index }, at) => at > 0 && index > places[at - 1].index + 1);
      return isInOneCell && isTorn ? [{ operation: byForm.get(form)![0], anchors, overRedacted: true }] : [];
    }),
  );
}
