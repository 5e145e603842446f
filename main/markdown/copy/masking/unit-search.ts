// Units joined to one text, in which a reviewed text is found also where it runs from one unit into the next.

import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { firstPassing } from '#shared/first-passing.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import type { CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import type { AnchorResolution, OperationAnchor } from '../records/sanitization.ts';
import { type CharIndex, compactCharIndex, inputSpanOf } from '../text-forms.ts';
import type { UnitSourceRanges } from './source-ranges.ts';

interface UnitSegment extends TextSpan {
  unit: CanonicalSidecarUnit;
  pageNumber: number;
}

export interface UnitProjection {
  /** Where each unit stands in the joined text. */
  segments: UnitSegment[];
  /** The joined text in the form in which it is searched. */
  view: CharIndex;
}

export function projectCanonicalUnits(
  units: readonly CanonicalSidecarUnit[],
  toIndex: (text: string) => CharIndex = compactCharIndex,
): UnitProjection {
  let next = 0;
  const segments = units.map((unit) => {
    const start = next;
    const end = start + unit.text.length;
    next = end + 1;
    return { unit, pageNumber: canonicalUnitPageNumber(unit), start, end };
  });
  return { segments, view: toIndex(units.map(({ text }) => text).join('\n')) };
}

export function projectionRangeToAnchors(
  { segments }: UnitProjection,
  { start, end }: TextSpan,
  resolution: AnchorResolution,
  sourceRanges?: UnitSourceRanges,
): OperationAnchor[] {
  const anchors: OperationAnchor[] = [];
  const first = firstPassing(segments.length, (at) => segments[at].end > start);
  for (let at = first; at < segments.length && segments[at].start < end; at++) {
    const { unit, pageNumber, start: unitAt } = segments[at];
    const unitStart = Math.max(0, start - unitAt);
    const unitEnd = Math.min(unit.text.length, end - unitAt);
    if (unitEnd <= unitStart) continue;
    const source = sourceRanges?.get(unit.unitId);
    anchors.push({
      unitId: unit.unitId,
      pageNumber,
      unitStart,
      unitEnd,
      ...(source && { sourceStart: source.start + unitStart, sourceEnd: source.start + unitEnd }),
      resolution,
    });
  }
  return anchors;
}

export interface TextPlace {
  /** In the folded text. */
  start: number;
  end: number;
  anchors: OperationAnchor[];
}

export interface UnitSearch {
  foldedText: string;
  placesOf(form: string): readonly TextPlace[];
}

/** Looks for all forms in one pass, so that a long document isn't read again for each of its findings. */
export function searchUnits(
  units: readonly CanonicalSidecarUnit[],
  forms: readonly string[],
  resolution: AnchorResolution,
  sourceRanges?: UnitSourceRanges,
): UnitSearch {
  const projection = projectCanonicalUnits(units);
  const { text: foldedText } = projection.view;
  const matches = findPatternMatches(foldedText, forms);
  const places = new Map<string, TextPlace[]>();
  return {
    foldedText,
    placesOf(form) {
      const known = places.get(form);
      if (known) return known;
      const found = (matches.get(form) ?? []).map(({ start, end }) => {
        const range = inputSpanOf(projection.view, { start, end });
        return { start, end, anchors: projectionRangeToAnchors(projection, range, resolution, sourceRanges) };
      });
      places.set(form, found);
      return found;
    },
  };
}
