import type { PageBox, PIIMatch, PIIMatchMeta, TextSpan } from '#shared/entities/pii-match.ts';

export interface PlacedBox {
  x: number;
  y: number;
  width: number;
  height: number;
  pageNumber: number;
}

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

/** A copy of `a` cut to what it shares with `b`. */
export function intersectBoxes<Box extends PageBox>(a: Box, b: PageBox): Box | undefined {
  const x = Math.max(a.x, b.x);
  const y = Math.max(a.y, b.y);
  const right = Math.min(a.x + a.width, b.x + b.width);
  const bottom = Math.min(a.y + a.height, b.y + b.height);
  if (![x, y, right, bottom].every(Number.isFinite) || right <= x || bottom <= y) return undefined;
  return { ...a, x, y, width: right - x, height: bottom - y };
}

export function getMatchPageNumber({ pageNumber, meta }: PIIMatch): number | undefined {
  const known = [pageNumber, meta?.pageNumber, meta?.bbox?.pageNumber].find(isPage);
  if (known) return known;
  const pages = new Set((meta?.bboxes ?? []).map((box) => box?.pageNumber).filter(isPage));
  return pages.size === 1 ? [...pages][0] : undefined;
}

export function getMatchBoxes(match: PIIMatch): PlacedBox[] {
  const { meta } = match;
  const single = meta?.bbox ?? match.bbox;
  const boxes = [meta?.bboxes, match.bboxes].find((list) => list?.length) ?? (single ? [single] : []);
  const page = getMatchPageNumber(match);
  return boxes.flatMap((box) => {
    if (!box) return [];
    const { x, y, width, height } = box;
    const pageNumber = isPage(box.pageNumber) ? box.pageNumber : page;
    const isUsable = [x, y, width, height].every(Number.isFinite) && width > 0 && height > 0;
    return pageNumber && isUsable ? [{ x, y, width, height, pageNumber }] : [];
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
  return (
    a.pageNumber === b.pageNumber &&
    Math.max(a.x, b.x) < Math.min(a.x + a.width, b.x + b.width) &&
    Math.max(a.y, b.y) < Math.min(a.y + a.height, b.y + b.height)
  );
}

/** Whether two findings whose offsets overlap can really be the same place of the document. */
export function matchesShareLocation(a: PIIMatch, b: PIIMatch): boolean {
  const pageOfA = getMatchPageNumber(a);
  const pageOfB = getMatchPageNumber(b);
  if (pageOfA && pageOfB && pageOfA !== pageOfB) return false;
  const boxesOfA = getMatchBoxes(a);
  const boxesOfB = getMatchBoxes(b);
  if (boxesOfA.length === 0 || boxesOfB.length === 0) return true;
  if (coordinateSpaceKey(a.meta) !== coordinateSpaceKey(b.meta)) return false;
  return boxesOfA.some((box) => boxesOfB.some((other) => boxesOverlap(box, other)));
}
