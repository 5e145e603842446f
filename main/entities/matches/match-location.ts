/*
 * Decides whether two findings can be the same place of a document, from offsets, pages and boxes.
 * matchSpan judges the offsets alone. matchesShareLocation compares pages first and boxes second,
 * and only evidence on both sides can separate two findings: where one lacks a page or a box, that
 * test is skipped.
 */
import type { PIIMatch, PIIMatchMeta, TextSpan } from '#shared/entities/pii-match.ts';
import { intersectionArea, isValidRect } from '#shared/geometry/box-math.ts';
import type { PlacedBox } from '#shared/geometry/boxes.ts';

function isPage(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) > 0;
}

/** A finding's span when its offsets are usable. */
export function matchSpan({ position }: PIIMatch): TextSpan | undefined {
  const { start, end } = position ?? {};
  return Number.isFinite(start) && Number.isFinite(end) && start >= 0 && start < end
    ? { start, end }
    : undefined;
}

function getMatchPageNumber({ pageNumber, meta }: PIIMatch): number | undefined {
  // The first valid page wins; boxes in a list decide only if they agree. Boxes on pages 3 and 4
  // give undefined.
  const known = [pageNumber, meta?.pageNumber, meta?.bbox?.pageNumber].find(isPage);
  if (known) return known;
  const pages = new Set((meta?.bboxes ?? []).map((box) => box?.pageNumber).filter(isPage));
  return pages.size === 1 ? [...pages][0] : undefined;
}

function getMatchBoxes(match: PIIMatch): PlacedBox[] {
  const { meta } = match;
  const single = meta?.bbox ?? match.bbox;
  // A list with entries goes before the single box, and meta before the match itself.
  const boxes = [meta?.bboxes, match.bboxes].find((list) => list?.length) ?? (single ? [single] : []);
  const page = getMatchPageNumber(match);
  return boxes.flatMap((box) => {
    if (!box) return [];
    const { x, y, width, height } = box;
    const pageNumber = isPage(box.pageNumber) ? box.pageNumber : page;
    // A box without a page takes that of the match, and is dropped if there is none.
    return pageNumber && isValidRect(box) ? [{ x, y, width, height, pageNumber }] : [];
  });
}

/** Boxes can be compared only when they were measured on the same picture of the page. */
function coordinateSpaceKey(meta: PIIMatchMeta | undefined): string {
  if (!((meta?.ocrImageWidth ?? 0) > 0 || (meta?.ocrImageHeight ?? 0) > 0)) return 'pdf';
  return [
    meta?.ocrImageWidth,
    meta?.ocrImageHeight,
    meta?.ocrCropBoxX,
    meta?.ocrCropBoxY,
    meta?.ocrCropWidthPts,
    meta?.ocrCropHeightPts,
  ]
    .map((value) => value ?? 0)
    .join(':');
}

function boxesOverlap(a: PlacedBox, b: PlacedBox): boolean {
  return a.pageNumber === b.pageNumber && intersectionArea(a, b) > 0;
}

/** Whether two findings whose offsets overlap can really be the same place of the document. */
export function matchesShareLocation(a: PIIMatch, b: PIIMatch): boolean {
  const pageOfA = getMatchPageNumber(a);
  const pageOfB = getMatchPageNumber(b);
  if (pageOfA && pageOfB && pageOfA !== pageOfB) return false;
  const boxesOfA = getMatchBoxes(a);
  const boxesOfB = getMatchBoxes(b);
  if (boxesOfA.length === 0 || boxesOfB.length === 0) return true;
  // Boxes from different pictures can't be compared, so both findings stay apart.
  if (coordinateSpaceKey(a.meta) !== coordinateSpaceKey(b.meta)) return false;
  return boxesOfA.some((box) => boxesOfB.some((other) => boxesOverlap(box, other)));
}
