// A run over some pages counts its offsets in the text of those pages. The review counts in the whole document.
import { entityPageNumber } from '#renderer/review/model/entities/pages/unlocated.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { intersectionArea, scaleRect } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { matchBoxes } from '#shared/geometry/mask-geometry.ts';
import type { CanonicalDocumentSidecar, CanonicalSidecarUnit } from '#shared/pdf/canonical-sidecar.ts';
import { unitsOnPage } from '#shared/pdf/packed-units.ts';
import { locateSourceBlockSpan } from '#shared/pdf/span-location.ts';

/** Another finding's offsets would give it that one's role and context. */
const NOWHERE: TextSpan = { start: 0, end: 0 };

/** The places of a text in a unit that lie under the box, with how much of them does. */
function placesUnder(box: Rect, text: string, unit: CanonicalSidecarUnit) {
  const line = unit.anchors[0]?.rects?.[0];
  if (!line || intersectionArea(line, box) === 0) return [];
  const sourceCharBoxes = (unit.structure?.ocr ?? unit.structure?.pdf)?.charBoxes;
  const block = { ...line, text: unit.text, sourceCharBoxes };
  const places: (TextSpan & { area: number })[] = [];
  for (let at = unit.text.indexOf(text); at >= 0; at = unit.text.indexOf(text, at + text.length)) {
    const area = intersectionArea(locateSourceBlockSpan(block, at, at + text.length) ?? line, box);
    if (area > 0)
      places.push({ start: unit.globalStart + at, end: unit.globalStart + at + text.length, area });
  }
  return places;
}

/** Each page is opened once. */
export function placesInCanonical(
  document: CanonicalDocumentSidecar,
): (match: Pick<PIIMatch, 'type' | 'original' | 'pageNumber' | 'meta'>) => TextSpan {
  const unitsByPage = new Map<number, CanonicalSidecarUnit[]>();
  const pages = new Map(document.pages?.map((page) => [page.pageNumber, page]));
  const scaleOf = (page = 0, picture = 0) => (page > 0 && picture > 0 ? page / picture : 1);

  return (match) => {
    const { original, meta } = match;
    const [box] = matchBoxes(match);
    if (!box || !original) return NOWHERE;
    const pageNumber = box.pageNumber ?? entityPageNumber(match);
    const page = pages.get(pageNumber);
    const scaled = scaleRect(
      box,
      scaleOf(page?.width, meta.ocrImageWidth),
      scaleOf(page?.height, meta.ocrImageHeight),
    );
    const units = unitsByPage.get(pageNumber) ?? unitsOnPage(document, pageNumber);
    unitsByPage.set(pageNumber, units);
    const places = units.flatMap((unit) => placesUnder(scaled, original, unit));
    const [best] = places.sort((a, b) => b.area - a.area);
    return best ? { start: best.start, end: best.end } : NOWHERE;
  };
}

export function anchorPdfEntitiesToCanonical(
  matches: readonly PIIMatch[],
  document: CanonicalDocumentSidecar | null,
): PIIMatch[] {
  if (!document?.text) return [...matches];
  const placeOf = placesInCanonical(document);
  return matches.map((match) => ({ ...match, position: placeOf(match) }));
}
