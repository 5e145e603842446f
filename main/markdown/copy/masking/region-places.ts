// Findings that were made on a page's picture: only their boxes say where they are.
import type { ReviewedOperation } from '../review/reviewed-operations.ts';
import { compactCompareText } from '../text-forms.ts';
import type { Resolution, ResolutionContext } from './resolution-context.ts';
import {
  boxesByPage,
  hasPlace,
  isUnitUnderBoxes,
  rectOverlapRatio,
  textUnderBoxes,
  unitSpanRect,
  unitsUnderBoxes,
} from './unit-boxes.ts';
import { searchUnits } from './unit-search.ts';

const UNCERTAIN_PLACE: Resolution = { reason: 'pdf-physical-anchor-unresolved' };
const AMOUNT_SHARE = 0.65;

export function resolveUncertainPlace({
  physicalAnchorUnresolved,
}: ReviewedOperation): Resolution | undefined {
  return physicalAnchorUnresolved && UNCERTAIN_PLACE;
}

/** Masks whatever text the region covers. */
export function resolveDrawnRegion(
  operation: ReviewedOperation,
  { units, unitsByPage }: ResolutionContext,
): Resolution | undefined {
  if (!operation.manualGeometricAnchor) return undefined;
  const pages = boxesByPage(operation);
  if (pages.size === 0 || pages.has(undefined)) return UNCERTAIN_PLACE;
  // Of a text without places, any part may be the one that was covered.
  if (units.length > 0 && !units.some(hasPlace)) return UNCERTAIN_PLACE;
  const covered = [...pages].flatMap(([page = 1, boxes]) =>
    (unitsByPage.get(page) ?? [])
      .filter((unit) => isUnitUnderBoxes(unit, boxes))
      .map((unit) => ({ unitId: unit.unitId, pageNumber: page, span: textUnderBoxes(unit, boxes) })),
  );
  const anchors = covered.flatMap(({ span, ...place }) =>
    span && span !== 'unknown'
      ? [{ ...place, unitStart: span.start, unitEnd: span.end, resolution: 'bbox' as const }]
      : [],
  );
  if (covered.some(({ span }) => span === 'unknown')) return UNCERTAIN_PLACE;
  if (anchors.length === 0) return { visualOnly: true };
  return { occurrences: [{ operation, anchors, overRedacted: false }] };
}

/** The same amount often stands several times on a page. */
export function resolveRegionAmount(
  operation: ReviewedOperation,
  context: ResolutionContext,
): Resolution | undefined {
  if (!operation.regionAmountOnly) return undefined;
  const form = compactCompareText(operation.original);
  const isUnderBoxes = (place: ReturnType<typeof unitSpanRect>) =>
    !!place && !!operation.bboxes?.some((box) => rectOverlapRatio(place, box) >= AMOUNT_SHARE);
  const places = unitsUnderBoxes(operation, context).flatMap((unit) =>
    searchUnits([unit], [form], 'bbox', context.sourceRanges)
      .placesOf(form)
      .filter(({ anchors: [anchor] }) =>
        isUnderBoxes(unitSpanRect(unit, { start: anchor.unitStart, end: anchor.unitEnd })),
      ),
  );
  if (places.length !== 1) return { reason: 'region-amount-anchor-unresolved' };
  return { occurrences: [{ operation, anchors: places[0].anchors, overRedacted: false }] };
}
