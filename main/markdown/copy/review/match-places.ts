// An amount that was read from a selected region is written into the document's text, and moves what stands behind
// it. The findings of such a document are placed by their boxes, and without any by their offsets.

import { canonicalUnitPageNumber } from '#main/canonical/sidecar/canonical-pages.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import { matchOffsets, withMatchOffsets } from '#shared/geometry/mask-geometry.ts';
import { groupBy } from '#shared/group-by.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import {
  locateNormalizedAmount,
  normalizeRegionAmount,
  regionOverlap,
  regionRectsCoincide,
} from '#shared/pdf/region-amount-rules.ts';
import { textOf } from '#shared/unknown-values.ts';
import { rectOverlapRatio, unitSpanRect } from '../masking/unit-boxes.ts';
import { withoutCertainPlace } from './match-boxes.ts';

/** Of a box, on a line whose characters have no places of their own. */
const LINE_SHARE = 0.5;

interface Place extends TextSpan {
  fitsBox: boolean;
}

export function boxPlacer(document: CanonicalDocumentSidecar): (match: PIIMatch) => PIIMatch {
  const unitsByPage = groupBy(document.units, canonicalUnitPageNumber);
  let wholeText: string | undefined;
  const standsTwice = (text: string) => {
    wholeText ??= normalizeRegionAmount(document.text);
    const amount = normalizeRegionAmount(text);
    const first = amount ? wholeText.indexOf(amount) : -1;
    return first >= 0 && wholeText.includes(amount, first + amount.length);
  };

  return (match) => {
    const { meta } = match;
    if (meta.regionAmountBatchId !== undefined) return match;
    const text = textOf(meta.restoreOriginal) || match.original || textOf(match.text);
    const places = boxesOf(match).flatMap((box) =>
      (unitsByPage.get(box.pageNumber ?? match.pageNumber ?? 1) ?? []).flatMap((unit) =>
        placesUnder(box, text, unit),
      ),
    );
    const fitting = new Map(
      places.filter(({ fitsBox }) => fitsBox).map((place) => [`${place.start}:${place.end}`, place]),
    );
    if (fitting.size === 1) {
      const [{ start, end }] = fitting.values();
      const placed = withMatchOffsets(match, start, end);
      return { ...placed, meta: { ...meta, pdfRegionCoordinatesUnresolved: false } };
    }
    const own = matchOffsets(match);
    const isWhereItSays =
      boxesOf(match).length > 0
        ? places.some(({ start, end }) => start === own?.start && end === own.end)
        : own &&
          normalizeRegionAmount(document.text.slice(own.start, own.end)) === normalizeRegionAmount(text);
    return isWhereItSays || !standsTwice(text) ? match : withoutCertainPlace(match);
  };
}

function boxesOf({ meta, bbox, bboxes }: PIIMatch): PageBox[] {
  const lists = [meta.bboxes, bboxes].find((boxes) => boxes?.length);
  return lists ?? [meta.bbox ?? bbox ?? []].flat();
}

function placesUnder(box: PageBox, text: string, unit: CanonicalSidecarUnit): Place[] {
  const line = unit.anchors?.[0]?.rects?.[0];
  if (!line || regionOverlap(line, box) <= 0) return [];
  return locateNormalizedAmount(unit.text, text).map(({ start, end }) => {
    const rect = unitSpanRect(unit, { start, end });
    return {
      start: unit.globalStart + start,
      end: unit.globalStart + end,
      fitsBox: rect ? regionRectsCoincide(rect, box) : rectOverlapRatio(line, box) >= LINE_SHARE,
    };
  });
}
