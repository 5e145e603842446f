// Which units are parts of one running text, and which stand in cells of their own.
import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import { verticalOverlapRatio } from '#shared/geometry/box-math.ts';
import type { CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import { isColumnGap } from '../layout/column-units.ts';
import { officePlaceOf } from '../source-pages/office-unit.ts';
import type { OperationOccurrence } from './resolution-context.ts';

const SAME_LINE = 0.5;

export function cellOf(unit: CanonicalSidecarUnit): string | undefined {
  const cell = unit.structure?.pdf?.vectorTableCell;
  if (cell) return [canonicalUnitPageNumber(unit), cell.tableId, cell.rowIndex, cell.colIndex].join(':');
  const { tableIndex, rowIndex, colIndex } = officePlaceOf(unit);
  return tableIndex === undefined ? undefined : [tableIndex, rowIndex, colIndex].join(':');
}

function areCellsApart(first: CanonicalSidecarUnit, second: CanonicalSidecarUnit): boolean {
  const [cell, other] = [cellOf(first), cellOf(second)];
  if (cell !== undefined || other !== undefined) return cell !== other;
  const [left, right] = [first, second].map(({ anchors }) => anchors?.[0]?.rects?.[0]);
  if (!left || !right || canonicalUnitPageNumber(first) !== canonicalUnitPageNumber(second)) return false;
  return isColumnGap(left, right) && verticalOverlapRatio(left, right) >= SAME_LINE;
}

/** A text over two cells of a table has a mask in each. Else the second would look as if nothing had stood in it. */
export function splitAtCells(
  occurrence: OperationOccurrence,
  unitOf: (unitId: string) => CanonicalSidecarUnit,
): OperationOccurrence[] {
  const { anchors } = occurrence;
  const starts = anchors.flatMap(({ unitId }, index) => {
    const isNew = index === 0 || areCellsApart(unitOf(anchors[index - 1].unitId), unitOf(unitId));
    return isNew ? [index] : [];
  });
  return starts.map((start, index) => ({
    ...occurrence,
    anchors: anchors.slice(start, starts[index + 1]),
    ...(index > 0 && { isFurther: true }),
  }));
}
