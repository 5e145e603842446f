// Findings that were made on a page's picture: only their boxes say where they are.
import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import { groupBy } from '#shared/group-by.ts';
import type { CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import type { OperationAnchor } from '../records/sanitization.ts';
import type { ReviewedOperation } from '../review/reviewed-operations.ts';
import { officePlaceOf, pictureBoxOf } from '../source-pages/office-unit.ts';
import { compactCompareText } from '../text-forms.ts';
import type { OperationOccurrence, Resolution, ResolutionContext } from './resolution-context.ts';
import {
  boxesByPage,
  hasPlace,
  rectOverlapRatio,
  textUnderBoxes,
  unitSpanRect,
  unitsUnderBoxes,
} from './unit-boxes.ts';
import { searchUnits } from './unit-search.ts';

const UNCERTAIN_PLACE: Resolution = { reason: 'pdf-physical-anchor-unresolved' };
const AMOUNT_SHARE = 0.65;

type CoveredAnchor = OperationAnchor & { isExact: boolean };

export function resolveUncertainPlace(operation: ReviewedOperation): Resolution | undefined {
  return operation.physicalAnchorUnresolved && withoutPlace(operation);
}

/** Where the program only thinks that it sees a seal, nobody could draw the region anew. */
const withoutPlace = ({ detectedMark }: ReviewedOperation): Resolution =>
  detectedMark ? { visualOnly: true } : UNCERTAIN_PLACE;

/** Masks whatever text the region covers. */
export function resolveDrawnRegion(
  operation: ReviewedOperation,
  context: ResolutionContext,
): Resolution | undefined {
  if (!operation.manualGeometricAnchor) return undefined;
  if (operation.imagePath === undefined) {
    const pages = boxesByPage(operation);
    if (pages.size === 0 || pages.has(undefined)) return withoutPlace(operation);
    // Of a text without places, any part may be the one that was covered.
    const { units } = context;
    if (units.length > 0 && !units.some(hasPlace)) return withoutPlace(operation);
  }
  const occurrences = coveredPlaces(operation, context);
  return occurrences.length > 0 ? { occurrences } : { visualOnly: true };
}

/**
 * The text under the boxes, with a place for each line: every line that they cross shows a mask.
 * @param exactOnly Without the lines of which nobody knows how much is covered.
 */
export function coveredPlaces(
  operation: ReviewedOperation,
  context: ResolutionContext,
  exactOnly = false,
): OperationOccurrence[] {
  const anchors = linesBeside(operation, context).flatMap(({ lines, boxes }) =>
    lines.flatMap((unit): CoveredAnchor[] => {
      const span = textUnderBoxes(unit, boxes);
      if (!span || (exactOnly && !span.isExact)) return [];
      const { unitId } = unit;
      const anchor = {
        unitId,
        pageNumber: canonicalUnitPageNumber(unit),
        unitStart: span.start,
        unitEnd: span.end,
      };
      return [{ ...anchor, resolution: 'bbox', isExact: span.isExact }];
    }),
  );
  return anchors.map(({ isExact, ...anchor }, index) => ({
    operation,
    anchors: [anchor],
    overRedacted: !isExact,
    ...(index > 0 && { isFurther: true }),
  }));
}

interface LinesBeside {
  lines: readonly CanonicalSidecarUnit[];
  boxes: PageBox[];
}

/** What may lie under the boxes. The lines of a Word file's picture are measured in it, and stand on no page. */
function linesBeside(operation: ReviewedOperation, { units, unitsByPage }: ResolutionContext): LinesBeside[] {
  const { imagePath, bboxes = [] } = operation;
  if (imagePath !== undefined) return [{ lines: pictureLines(units, imagePath), boxes: bboxes }];
  return [...boxesByPage(operation)].map(([page, boxes]) => ({
    lines: (page !== undefined && unitsByPage.get(page)) || [],
    boxes,
  }));
}

/** Word files keep a grouped picture twice, and all of it reads the same. Screenshots have only some lines in common. */
function pictureLines(units: readonly CanonicalSidecarUnit[], imagePath: string): CanonicalSidecarUnit[] {
  const keyOf = (unit: CanonicalSidecarUnit) => JSON.stringify([unit.text, officePlaceOf(unit).bbox]);
  const pictures = groupBy(units, (unit) => officePlaceOf(unit).sourceImagePath);
  const own = pictures.get(imagePath) ?? [];
  const forms = [...pictures.values()].filter(
    (lines) => lines.length === own.length && lines.every((line, at) => keyOf(line) === keyOf(own[at])),
  );
  return forms.flat().flatMap((unit) => {
    const box = pictureBoxOf(unit);
    return box ? { ...unit, anchors: unit.anchors.map((anchor) => ({ ...anchor, rects: [box] })) } : [];
  });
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
