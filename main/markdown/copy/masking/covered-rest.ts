// What lies under a finding's boxes though its text was found elsewhere. The copy holds what the page shows.
import { freeParts } from '#shared/free-parts.ts';
import { groupBy } from '#shared/group-by.ts';
import type { CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import { coveredPlaces } from './region-places.ts';
import type { OperationOccurrence, ResolutionContext } from './resolution-context.ts';

const SECOND_READINGS: readonly unknown[] = ['uncertain_ocr', 'annotation'];

/** Of a place that the page's text tells already. */
export const isSecondReading = ({ structure }: CanonicalSidecarUnit): boolean =>
  SECOND_READINGS.includes(structure?.pdf?.sourceRole);

/** @param occurrences All that is masked already. */
export function restUnderBoxes(
  occurrences: readonly OperationOccurrence[],
  context: ResolutionContext,
): OperationOccurrence[] {
  const unitOf = new Map(context.units.map((unit) => [unit.unitId, unit]));
  const takenIn = new Map<string, Uint8Array>();
  const takenOf = (unitId: string) => {
    const taken = takenIn.get(unitId) ?? new Uint8Array(unitOf.get(unitId)!.text.length);
    takenIn.set(unitId, taken);
    return taken;
  };
  for (const { unitId, unitStart, unitEnd } of occurrences.flatMap(({ anchors }) => anchors))
    takenOf(unitId).fill(1, unitStart, unitEnd);
  return [...groupBy(occurrences, ({ operation }) => operation)].flatMap(([operation, own]) => {
    if (!operation.bboxes || operation.regionAmountOnly || operation.imagePath !== undefined) return [];
    const places = coveredPlaces(operation, context, true);
    const ownUnits = new Set(own.flatMap(({ anchors }) => anchors.map(({ unitId }) => unitId)));
    // The mask of a long text may reach into the next cell, which nobody has chosen.
    const isInPlace = places.some(({ anchors: [{ unitId }] }) => ownUnits.has(unitId));
    return places.flatMap((place) => {
      const [{ unitId, unitStart: start, unitEnd: end, ...anchor }] = place.anchors;
      if (isInPlace && !isSecondReading(unitOf.get(unitId)!)) return [];
      const taken = takenOf(unitId);
      const free = freeParts(taken, { start, end });
      taken.fill(1, start, end);
      return free.map(
        (part): OperationOccurrence => ({
          ...place,
          anchors: [{ ...anchor, unitId, unitStart: part.start, unitEnd: part.end }],
          isFurther: true,
        }),
      );
    });
  });
}
