import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isValidRect } from '#shared/geometry/box-math.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';

/** 0 for a match without a page. */
export function pageNumberOfMatch({ pageNumber, bbox, bboxes, meta }: PIIMatch): number {
  const page =
    pageNumber ??
    bbox?.pageNumber ??
    bboxes?.[0]?.pageNumber ??
    meta?.pageNumber ??
    meta?.bbox?.pageNumber ??
    0;
  return Number.isFinite(page) && page > 0 ? page : 0;
}

export function boxesOfMatch({ bbox, bboxes, meta }: PIIMatch): PageBox[] {
  const single = bbox ?? meta?.bbox;
  const lists = [bboxes, meta?.bboxes, single ? [single] : []];
  return lists.find((list) => list?.length)?.filter(isValidRect) ?? [];
}
